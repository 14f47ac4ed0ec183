// What is written is read as the same objects by the validator, with the same type tree.

#include "engine/input/validator.h"
#include "engine/output/builder.h"
#include "tests/engine_output/mill.h"

namespace weft::test {
namespace {

using namespace weft::engine;

std::string Show(const LoadedMap& map, Card& card) {
    std::string shown;
    Arena values;
    for (ObjectRef ref = card.objects.Latest(); ref; ref = card.objects.Before(ref)) {
        const Object object = card.objects.Get(ref);
        std::string line = std::to_string(object.level) + " " + std::string(map.file.TypeName(object.type)) + " " +
                           std::to_string(object.start) + "+" + std::to_string(object.length);
        if (object.IsInvalid()) line += "!";
        if (object.flags.Has(ObjectFlag::OwnValue)) line += "=" + std::string(card.objects.StoredValue(ref, values));
        shown = line + "\n" + shown;
    }
    return shown;
}

/// Builds "Target" of the type from a copy of the input "Source", and reads it as the input "Again".
void CheckCopy(Mill& mill, const std::string& from, const std::string& type, const std::vector<RuleOf>& rules,
               const std::string& input, const std::string& output) {
    SCOPED_TRACE(input);
    std::vector<RuleOf> all = rules;
    all.push_back({"Check", "=COUNT(Again) + COUNT(Target)"});
    if (mill.tree.Describe().find("Checked") == std::string::npos) {
        mill.Text("Checked");
        mill.Map("Main", {{"Source", from}, {"Again", type}}, {{"Target", type}, {"Check", "Checked"}}, all);
    }
    const LoadedMap map = [&] {
        LoadedMap loaded(mill.Compile("Main"));
        loaded.MakePlans();
        return loaded;
    }();
    MemoryEnvironment files;
    files["Source.txt"] = input;
    Run run(map, files.Slots());
    EXPECT_EQ(ValidateInput(run, run.Open(CardId{0})), kMapCompleted);
    run.BeginPhase(false);
    Card& target = run.Open(CardId{2});
    EXPECT_EQ(BuildOutput(run, target), kMapCompleted);
    target.data.Flush();
    EXPECT_EQ(files["Target.txt"], output);
    files["Again.txt"] = files["Target.txt"];
    run.BeginPhase(true);
    Card& again = run.Open(CardId{1});
    EXPECT_EQ(ValidateInput(run, again), kMapCompleted);
    EXPECT_EQ(Show(map, target), Show(map, again));
}

TEST(ReadBack, DelimitedRecords) {
    Mill mill;
    for (const char* item : {"A", "B", "C"}) mill.Text(item);
    mill.Number("N", 5, 2);
    mill.Row("Row", {{"A"}, {"B", 0, 3}, {"N", 0, 1}, {"C", 0, 0}});
    mill.Group("File", {{"Row", 0, 0}});
    for (const char* input : {"a,b1,b2,,1.50,c,c2\na\n", "a,,,,2.00\n", "a,,,,,c\n"})
        CheckCopy(mill, "File", "File", {{"Row:Target", "=Row:Source"}}, input, input);
}

TEST(ReadBack, EmptyPlacesThatAreTracked) {
    const std::vector<std::string> inputs[] = {
        {",a,,b,,c,d\n,,,,,,c\n", ",,b,,,,\n", ",a,,,,,\n"},
        {"a,,b,,c,d\n,,,,,c\n", ",b,,,,\n", "a,,,,,\n"},
        {"a,,b,,c,d,\n,,,,,c,\n", ",b,,,,,\n", "a,,,,,,\n"},
    };
    for (uint8_t place = 0; place < std::size(inputs); ++place) {
        Mill mill;
        for (const char* item : {"A", "B", "C"}) mill.Text(item);
        mill.Row("Row", {{"A"}, {"B", 0, 3}, {"C", 2, 3}});
        mill.Delimit("Row", ",", place);
        StructTypeInfo info{};
        ASSERT_TRUE(GetTypeInfo(mill.tree, mill.tree.At("Row"), &info));
        info.bAddTrack = 1;
        ASSERT_TRUE(SetTypeInfo(mill.tree, mill.tree.At("Row"), &info));
        mill.Group("File", {{"Row", 0, 0}});
        for (const std::string& input : inputs[place])
            CheckCopy(mill, "File", "File", {{"Row:Target", "=Row:Source"}}, input, input);
    }
}

TEST(ReadBack, NestedGroupsWithTheSameDelimiter) {
    Mill mill;
    for (const char* item : {"A", "B", "C"}) mill.Text(item);
    mill.Group("Inner", {{"A"}, {"B", 0, 2}}, kFormatDelimited);
    mill.Delimit("Inner", ",");
    mill.Row("Row", {{"Inner", 0, 2}, {"C"}});
    mill.Group("File", {{"Row", 0, 0}});
    for (const char* input : {"a,b,b,a,b,b,c\n", "a,,,,,,c\n", ",,,,,,c\n", "a,b,,,,,c\n"})
        CheckCopy(mill, "File", "File", {{"Row:Target", "=Row:Source"}}, input, input);
}

TEST(ReadBack, TaggedGroups) {
    Mill mill;
    mill.Text("A");
    mill.Text("B");
    mill.Control("B", kControlInitiator, "b=");
    mill.Control("B", kControlTerminator, ";");
    mill.Group("Tagged", {{"A", 0, 1}, {"B", 0, 0}}, kFormatDelimited);
    mill.Delimit("Tagged", "/", 1, false);
    mill.Control("Tagged", kControlInitiator, "<<3C>>");
    mill.Control("Tagged", kControlTerminator, ">");
    mill.Group("File", {{"Tagged", 0, 0}});
    for (const char* input : {"<a/b=x;/b=y;><a><b=;>"})
        CheckCopy(mill, "File", "File", {{"Tagged:Target", "=Tagged:Source"}}, input, input);
}

TEST(ReadBack, FixedRecords) {
    Mill mill;
    mill.Text("A", 0, 4, {" ", 4});
    mill.Number("N", 4, 0, {"0", 4, true});
    mill.Group("Fixed", {{"A"}, {"N"}, {"A", 0, 2}}, kFormatFixed);
    mill.Group("File", {{"Fixed", 0, 0}});
    for (const char* input : {"ab  0012cd  e   ", "abcd0000        "})
        CheckCopy(mill, "File", "File", {{"Fixed:Target", "=Fixed:Source"}}, input, input);
}

TEST(ReadBack, ReleasedText) {
    Mill mill;
    mill.Text("A");
    mill.Text("B");
    mill.Row("From", {{"A"}, {"B"}}, "|");
    mill.Row("To", {{"A"}, {"B"}});
    mill.Control("To", kControlRelease, "?");
    mill.Group("File", {{"To", 0, 0}});
    CheckCopy(mill, "From", "File", {{"A:To:Target", "=A:Source"}, {"B:To:Target", "=B:Source"}}, "a,b?c|,?,\n",
              "a?,b??c,?,???,\n");
}

}  // namespace
}  // namespace weft::test
