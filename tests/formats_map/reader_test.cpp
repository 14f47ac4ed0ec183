// Whole compiled maps: what a good one tells, and what is said about bad ones.

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "formats/compiled_map_reader.h"
#include "tests/support/rich_map.h"

namespace weft {
namespace {

using test::MapBuilder;

TEST(CompiledMap, TellsWhatTheFileHolds) {
    const std::vector<uint8_t> file = test::RichMap().Build();
    // The head alone is enough to learn the size of the whole file.
    EXPECT_EQ(CompiledMap::FileSize(ByteView(file).first(kMapHeadSize)), file.size());
    const CompiledMap map(file);

    EXPECT_EQ(map.MapName(MapId{0}), "Small");
    EXPECT_EQ(map.CardName(CardId{1}), "Out");
    EXPECT_STREQ(map.Options().szAuditDir, "/var/log/audit");
    EXPECT_EQ(map.Options().wPageCount, 8);

    const TypeRecord& order = map.Types()[2];
    EXPECT_EQ(map.TypeName(TypeId{2}), "Order");
    ASSERT_EQ(map.ComponentsOf(order).size(), 3u);
    // A component holds the number of its type, not a name, so the name takes a second lookup.
    EXPECT_EQ(map.TypeName(map.ComponentsOf(order)[1].type), "Day");
    EXPECT_FALSE(map.Entry(Pool::Rules, map.ComponentsOf(order)[0].rule).empty());
    EXPECT_TRUE(map.ComponentsOf(map.Types()[1]).empty());

    // Types 3, 4 and 5 use the same field, item.restriction, in three ways: as one restriction, as
    // a list of them, and as a character class. A type with a class therefore has no restrictions,
    // and one with restrictions has no class.
    EXPECT_EQ(map.RestrictionsOf(map.Types()[3]).size(), 1u);
    ASSERT_EQ(map.RestrictionsOf(map.Types()[4]).size(), 2u);
    const uint16_t second = map.RestrictionsOf(map.Types()[4])[1];
    // The number from the list is an entry of the restrictions pool, and its bytes are a literal:
    // code 1, length 4, "2025". The string is in two parts because \x04 would otherwise take the
    // digits behind it into the escape.
    EXPECT_EQ(map.Text(Pool::Restrictions, second),
              "\x01\x04"
              "2025");
    EXPECT_TRUE(map.RestrictionsOf(map.Types()[5]).empty());
    ASSERT_NE(map.CharacterClassOf(map.Types()[5]), nullptr);
    EXPECT_EQ(map.CharacterClassOf(map.Types()[3]), nullptr);

    const AuditPath path = map.PathOf(map.Audits()[0]);
    EXPECT_EQ(path.name, "Order");
    EXPECT_EQ(path.steps, (std::vector<ObjectStep>{{0}, {2}}));

    // TypeProgram() gives an offset into the common bytes of all item programs, not a program of
    // its own.
    EXPECT_EQ(ReadItemInstruction(map.ItemPrograms(), map.TypeProgram(TypeId{2}))->code, ItemCode::ComponentsStart);
    EXPECT_EQ(map.TypeProgram(TypeId{5}), kTrivialTypeProgram);
}

TEST(CompiledMap, UnknownEntriesAreEmpty) {
    const CompiledMap map(test::SmallMap().Build());
    // 0 stands for "no entry", and the largest number catches index arithmetic that wraps around.
    // The check is on data() because an empty view could still point somewhere.
    for (uint32_t id : {0u, 1000u, 65535u, 0xFFFFFFFFu}) {
        EXPECT_EQ(map.Entry(Pool::TypeNames, id).data(), nullptr);
        EXPECT_EQ(map.Entry(Pool::Database, id).data(), nullptr);
    }
}

TEST(CompiledMap, DamagedFilesAreRefused) {
    struct Case {
        // Part of the expected error text, not all of it.
        const char* message;
        std::function<void(std::vector<uint8_t>&)> damage;
        // Holds for the cases that name no other code.
        RunCode code = kMapReadMapFailed;
    };
    // The offsets are those of the header: 12 is the format, 13 the version, where one below and
    // one above 7 are both refused. Byte 67 is the top byte of the little-endian number at 64, so
    // 0xFF moves it far past the end of the file. 0xD8 alone is only the first byte of the EBCDIC
    // signature and makes the file no map at all; the whole signature makes it one for another
    // machine.
    const Case cases[] = {
        {"shorter than its header", [](auto& file) { file.resize(kMapHeadSize - 1); }},
        {"shorter than its header says", [](auto& file) { file.pop_back(); }},
        {"no compiled map", [](auto& file) { file[0] = 0xD8; }},
        {"for another machine", [](auto& file) { std::ranges::copy(kMapMagicEbcdic, file.begin()); },
         kMapWrongCompiler},
        {"format is 3", [](auto& file) { file[12] = 3; }},
        {"version 6", [](auto& file) { file[13] = 6; }, kMapWrongCompiler},
        {"version 8", [](auto& file) { file[13] = 8; }, kMapWrongCompiler},
        {"impossible size", [](auto& file) { file[112] = 16; }},
        {"character class 2", [](auto& file) { file[50] = 2; }},
        {"shorter than its header says", [](auto& file) { file[67] = 0xFF; }},
    };
    for (const Case& c : cases) {
        // Built anew for each case, so that no damage carries over to the next.
        std::vector<uint8_t> file = test::RichMap().Build();
        c.damage(file);
        try {
            const CompiledMap map(file);
            // Reached only if the constructor did not throw. An exception of another type leaves
            // the test and fails it too.
            ADD_FAILURE() << "loaded in spite of: " << c.message;
        } catch (const MapLoadError& error) {
            EXPECT_NE(std::string(error.what()).find(c.message), std::string::npos) << error.what();
            EXPECT_EQ(error.Code(), c.code) << c.message;
        }
    }
}

TEST(CompiledMap, WrongReferencesAreRefused) {
    struct Case {
        const char* message;
        // Works on the builder and not on the bytes, so the header and the pools still fit
        // together and only the reference is wrong.
        std::function<void(MapBuilder&)> damage;
    };
    // 900 is a pool entry that does not exist, and 9 is one past the last type, 8. The circles
    // need two links each: 7 leads to its sibling 8, which now leads back to 7, and 6 becomes the
    // child of its own child 7. Code that follows such links would not come to an end, so loading
    // has to find them.
    const Case cases[] = {
        {"type 1 has a wrong name", [](MapBuilder& m) { m.types[1].name = 900; }},
        {"type 2 has a wrong initiator", [](MapBuilder& m) { m.types[2].initiator = 9; }},
        {"type 2 has too many components", [](MapBuilder& m) { m.types[2].group.componentCount = 4; }},
        {"type 3 has a wrong restriction", [](MapBuilder& m) { m.types[3].item.restriction = 900; }},
        {"type 4 has a wrong restriction list", [](MapBuilder& m) { m.types[4].item.restriction = 9; }},
        {"type 5 has a wrong character class", [](MapBuilder& m) { m.types[5].item.restriction = 2; }},
        {"type 6 has a subtype with another parent", [](MapBuilder& m) { m.types[7].parent = TypeId{0}; }},
        {"siblings in a circle", [](MapBuilder& m) { m.types[8].nextSibling = TypeId{7}; }},
        {"their own ancestors", [](MapBuilder& m) { m.types[6].parent = TypeId{7}; }},
        {"one name in a circle", [](MapBuilder& m) { m.types[6].nextOfName = 7; }},
        {"component 0 has a negative count", [](MapBuilder& m) { m.components[0].minimum = -1; }},
        {"component 1 has no rule", [](MapBuilder& m) { m.components[1].rule = 900; }},
        {"card 0 has no name", [](MapBuilder& m) { m.cards[0].name = 0; }},
        {"card 1 has a wrong type", [](MapBuilder& m) { m.cards[1].type = TypeId{9}; }},
        {"map 0 has too many outputs", [](MapBuilder& m) { m.maps[0].outputCount = 2; }},
        {"audit 0 has no path", [](MapBuilder& m) { m.audits[0].path = 900; }},
        {"card 1 has a wrong item program", [](MapBuilder& m) { m.cards[1].program = 1; }},
        {"has no instruction", [](MapBuilder& m) { m.itemPrograms[0] = 45; }},
        {"an instruction with a wrong type", [](MapBuilder& m) { m.itemPrograms[2] = 9; }},
        {"no end behind it", [](MapBuilder& m) { m.itemPrograms.push_back(1); }},
        {"the end of another repetition",
         [](MapBuilder& m) {
             // Appended by itself, this Repeat has no RepeatStart in its own part of the programs.
             AppendItemInstruction(m.itemPrograms, {ItemCode::Repeat, 1});
         }},
        {"an end inside a repetition",
         [](MapBuilder& m) {
             // The repetition is opened, but End comes before any Repeat has closed it.
             AppendItemInstruction(m.itemPrograms, {ItemCode::RepeatStart, 1});
             AppendItemInstruction(m.itemPrograms, {ItemCode::End});
         }},
        {"a jump into another part",
         [](MapBuilder& m) {
             // The distance of 1 leads to the byte before this instruction, which belongs to the
             // program in front. The End is there so that the jump is the only fault.
             AppendItemInstruction(m.itemPrograms, {ItemCode::RepeatWhilePresent, 1});
             AppendItemInstruction(m.itemPrograms, {ItemCode::End});
         }},
    };
    for (const Case& c : cases) {
        MapBuilder builder = test::RichMap();
        c.damage(builder);
        try {
            const CompiledMap map(builder.Build());
            ADD_FAILURE() << "loaded in spite of: " << c.message;
        } catch (const MapLoadError& error) {
            EXPECT_NE(std::string(error.what()).find(c.message), std::string::npos) << error.what();
        }
    }
}

TEST(CompiledMap, WrongRulesAreRefused) {
    // Rules are 16-bit little-endian words: a code, the number of bytes that belong to it, then
    // those bytes.
    const auto rule = [](std::initializer_list<uint16_t> words) {
        std::vector<uint8_t> bytes;
        for (uint16_t word : words) AppendLe(bytes, word);
        return bytes;
    };
    // The byte counts show the nesting: in 258, 6, 261, 2, 9 the 6 covers the three words 261, 2,
    // 9, and the 2 covers the 9. In 261, 8, 0 eight bytes are claimed and two are there.
    const struct {
        const char* message;
        std::vector<uint8_t> code;
    } cases[] = {
        {"a damaged rule", rule({278, 0, 287, 0})},             // an addition with one operand
        {"a damaged rule", rule({261, 8, 0})},                  // longer than its entry
        {"a reference to nothing", rule({261, 4, 2, 1})},       // card 2 of 2
        {"a reference to nothing", rule({258, 6, 261, 2, 9})},  // type 9 of 9
        {"a call of no map", rule({327, 2, 1, 328, 0, 287, 0})},
    };
    for (const auto& c : cases) {
        MapBuilder builder = test::RichMap();
        // Add() returns the number of the new entry, so the component's reference is good and only
        // the code of the rule can be refused.
        builder.components[1].rule = builder.Add(Pool::Rules, c.code);
        try {
            const CompiledMap map(builder.Build());
            ADD_FAILURE() << "loaded in spite of: " << c.message;
        } catch (const MapLoadError& error) {
            EXPECT_NE(std::string(error.what()).find(c.message), std::string::npos) << error.what();
        }
    }
}

}  // namespace
}  // namespace weft
