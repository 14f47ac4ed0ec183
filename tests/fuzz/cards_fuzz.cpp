/*
 * Reads damaged cards with several type trees and checks that reading ends and finds the same
 * objects both ways. Read takes each input twice, once plainly and once with a trace of the input
 * switched on, and compares the results; the tests that use it differ in their trees and samples.
 * DamagedTrees turns this round: there the compiled map is mutated, and the two texts stay as they
 * are.
 */
#include <gtest/gtest.h>

#include "engine/input/validator.h"
#include "tests/engine_input/tree.h"
#include "tests/fuzz/driver.h"

namespace weft::engine::test {
namespace {

fuzz::Bytes Sample(std::string_view text) {
    return {text.begin(), text.end()};
}

/// Whatever the data are, reading ends, and the straight way finds what the general one does, which traces take.
void Read(const Tree& tree, TypeId root, std::initializer_list<std::string_view> samples) {
    std::vector<fuzz::Bytes> seeds;
    for (const std::string_view sample : samples) seeds.push_back(Sample(sample));
    RunSettings traced;
    traced.trace.file = "trace";
    traced.trace.input = true;
    fuzz::Run(seeds, [&](ByteView data) {
        const std::string_view text = AsText(data);
        const Reading reading = tree.Read(root, text), again = tree.Read(root, text, traced);
        ASSERT_EQ(reading.objects, again.objects) << ::testing::PrintToString(std::string(text));
        ASSERT_EQ(reading.code, again.code);
        ASSERT_LE(reading.consumed, text.size());
    });
}

TEST(Fuzz, DelimitedCards) {
    Tree tree;
    const TypeId kind = tree.Item("Kind", {.values = {"A", "BB"}});
    const TypeId count = tree.Number("Count", {}, 2);
    const TypeId day = tree.Date("Day", {.min = 8, .max = 8});
    const TypeId name = tree.Item("Name", {.min = 1, .max = 6});
    const TypeId comment = tree.Item("Comment", {}, {.initiator = "#", .terminator = "\n"});
    const std::vector<Part> parts = {{kind, 1, 1, {ComponentFlag::Identifier}}, {count}, {day, 0}, {name, 0}};
    const TypeId line = tree.Delimited("Line", ",", parts, {.terminator = "\n"});
    const TypeId places =
        tree.Delimited("Places", ",", parts, {.terminator = ";"}, {.isExplicit = true, .flag = GroupFlag::Track});
    const TypeId file =
        tree.Plain("File", {{line, 1, 0, {ComponentFlag::Restart}}, {places, 0, 3}}, {}, {.comment = comment});
    // The date 20230229 in the last sample has the eight characters that Day asks for but is no
    // day of the calendar.
    Read(tree, file, {"A,1.5,20240131,Ann\nBB,,,\n", "#x\nA,2\nA,,,Bob;BB,7;", "BB,3,20230229,Eve\n"});
}

TEST(Fuzz, FixedCards) {
    Tree tree;
    const TypeId key = tree.Item("Key", {.min = 2, .max = 2});
    const TypeId name = tree.Item("Name", {.max = 5, .pad = " ", .padded = 5, .padInFixedGroups = true});
    const TypeId count = tree.Number("Count", {.min = 1, .max = 3, .pad = "0", .padded = 3, .padLeft = true});
    const TypeId record = tree.Fixed("Record", {{key}, {name, 0}, {count}}, {.terminator = "\n"});
    const TypeId places = tree.Fixed("Places", {{name, 0}, {count}}, {.terminator = ";"}, {.flag = GroupFlag::Track});
    // Widths alone part the fields here: K1Ann  007 is K1, Ann with two blanks, and 007. K2 has
    // nothing but padding in Name and Count, K4 ends two characters early, and K5 pads its number
    // with blanks on the right, where zeros on the left are expected.
    Read(tree, tree.Plain("File", {{record, 0, 0}, {places, 0, 0}}),
         {"K1Ann  007\nK2     000\n", "K3\nK4Bob  1\n", "K5Eve  1  \n     001;Joe  007;"});
}

TEST(Fuzz, TaggedCards) {
    Tree tree;
    const TypeId name = tree.Item("Name", {.min = 1, .max = 6}), note = tree.Item("Note", {}, {.release = "?"});
    // With the delimiter as a prefix, each part starts with it: HD*a*b?*c*1~ gives a, b*c and 1,
    // since the release character ? turns the star behind it into text.
    const GroupIs prefix{.place = DelimiterPlace::Prefix, .isExplicit = true};
    const TypeId head = tree.Delimited("Head", "*", {{name}, {note}, {tree.Number("Count"), 0}},
                                       {.initiator = "HD", .terminator = "~", .release = "?"}, prefix);
    const TypeId line = tree.Delimited("Line", "*", {{note}, {name, 0}}, {.terminator = "~"}, prefix);
    Read(tree, tree.Plain("File", {{head, 1, 0, {ComponentFlag::Restart}}, {line, 0, 0}}),
         {"HD*a*b?*c*1~HD*a*~*x*y~", "HD*Ann*?~*12~*?x~*b*c~"});
}

/// Nearly everything that a type tree can say.
TypeId NestedFormat(Tree& tree) {
    const TypeId mark = tree.SyntaxItem("Mark", {.min = 1, .max = 1});
    const TypeId value = tree.Item("Value", {.min = 1}), size = tree.Number("Size", {.min = 1, .max = 1});
    // Size tells how long the value behind it is: $3abc is the digit 3 and then three characters.
    const TypeId sized = tree.Plain("Sized", {{size, 1, 1, {ComponentFlag::Sized}}, {value}}, {.initiator = "$"});
    const TypeId head = tree.Plain("Head", {{mark}}, {.initiator = "H"});
    // The delimiter is not fixed but is whatever Mark held: after H+ the line La+b?+c' has the
    // values a and b+c.
    const TypeId line = tree.Delimited("Line", "", {{value, 1, 0}},
                                       {.initiator = "L", .terminator = "'", .release = "?"}, {.delimiterItem = mark});
    const TypeId list = tree.Plain("List", {{value, 0}, {kNoType, 0, 0}}, {.initiator = "(", .terminator = ")"});
    // A list may contain lists, as in (x(y)). Its own number is known only once Plain has
    // returned, so the second component starts as kNoType and gets its type here.
    tree.SetComponent(list, 1, list);
    const TypeId any =
        tree.Plain("Any", {{line, 0, 0}, {sized, 0, 1}, {list, 0, 0}}, {}, {.flag = GroupFlag::Unordered});
    const TypeId part = tree.Partitioned("Part", Tree::kByContent, {sized, line, list});
    const TypeId choice = tree.Plain("Choice", {{part}, {head}}, {}, {.flag = GroupFlag::Choice});
    return tree.Plain("File", {{head}, {any}, {choice, 0, 0, {ComponentFlag::Restart}}});
}
constexpr std::string_view kNested = "H+La+b?+c'$3abc(x(y))L?''Hz$1aLa+'";

TEST(Fuzz, NestedCards) {
    Tree tree;
    Read(tree, NestedFormat(tree), {kNested, "H*$2ab((((a))))", "H:La:b'()"});
}

/// Damaged trees ask for strange things, but reading ends, if only when the caller stops it.
TEST(Fuzz, DamagedTrees) {
    Tree nested, records;
    nested.Map().cards[0].type = NestedFormat(nested);
    const TypeId comment = records.Item("Comment", {}, {.initiator = "#", .terminator = "\n"});
    const TypeId name = records.Item("Name", {.max = 5, .pad = " ", .padded = 5, .values = {"Ann", "Bob"}});
    const TypeId count = records.Number("Count", {.ranges = {{"1", "9"}}}, 1);
    const TypeId line = records.Delimited("Line", ",", {{name}, {count, 0, 3}, {records.Date("Day"), 0}},
                                          {.terminator = "\n"}, {.isExplicit = true, .comment = comment});
    const TypeId fixed = records.Fixed("Fixed", {{name}, {name, 0}}, {.terminator = ";"});
    records.Map().cards[0].type = records.Plain("File", {{line, 1, 0, {ComponentFlag::Restart}}, {fixed, 0, 3}});
    const auto stopSoon = [](void*, const char*, MAPSTATUS* status) -> int32_t {
        // Keeps the interval between calls short and ends the run by returning 0 once 10,000
        // objects are found. Damaged limits could otherwise keep it busy for very long.
        status->nCallInterval = 100;
        return status->dwObjectsFound < 10'000;
    };
    fuzz::Run({nested.Map().Build(), records.Map().Build()}, [&](ByteView data) {
        try {
            LoadedMap map(CompiledMap({data.begin(), data.end()}));
            // A damaged map may load and still have no source, and sources[0] below needs one.
            if (map.sources.empty()) return;
            map.input = PlanInput(map);
            map.rules = PlanRules(map);
            map.callback = stopSoon;
            for (const std::string_view text :
                 {kNested, std::string_view("Ann  ,1,,3,20240131\n#x\nBob,5\nAnn  Bob  ;")}) {
                weft::test::MemoryEnvironment files;
                files["in"] = text;
                // Whatever name the damaged map gives its source, the run gets the text held in
                // memory.
                map.sources[0].resource = "in";
                engine::Run run(map, files.Slots());
                // stopSoon sets the interval only when it is called, so the wait for its first
                // call must be kept short here.
                run.status.nCallInterval = 100;
                // A RunAbort leaves the loop as well, so the second text is read only if the first
                // one gets through.
                ValidateInput(run, run.Open(CardId{0}));
            }
        } catch (const MapLoadError&) {
        } catch (const RunAbort&) {
        }
    });
}

}  // namespace
}  // namespace weft::engine::test
