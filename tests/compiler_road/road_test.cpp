// Compiled and run: what the type tree and the rules say holds in the data.

#include "tests/engine_output/mill.h"

namespace weft::test {
namespace {

/// Lines of one kind of record each, told apart by their initiators.
void AddTaggedFile(Mill& mill) {
    // The items and the still empty group Record must be there before Partition looks the group up
    // and fills it. Each partition then ends with a line feed, so a record is one line such as
    // "Head:x".
    mill.Text("A");
    mill.Text("B");
    mill.Group("Record", {});
    mill.Partition("Record", {{"Head", {"A"}}, {"Line", {"B"}}});
    for (const char* part : {"Record:Head", "Record:Line"}) mill.Control(part, kControlTerminator, "<LF>");
    mill.Group("File", {{"Record", 0, 0}});
}

// Turn is called for each record and swaps the partitions: "Line:1" becomes "Head:1" by its first
// rule, and "Head:x" becomes "Line:was x" by its second.
TEST(Road, PartitionsAreReadAndWritten) {
    Mill mill;
    AddTaggedFile(mill);
    mill.Map("Main", {{"Source", "File"}}, {{"Target", "File"}}, {{"Record:Target", "=Turn(Record:Source)"}});
    mill.Map("Turn", {{"Given", "Record"}}, {{"Made", "Record"}},
             {{"A:Head<>Made", "=IF(PARTITION(Given, Line), B:Line<>Given)"},
              {"B:Line<>Made", "=\"was \" + A:Head<>Given"}});
    EXPECT_EQ(mill.Run({"Head:x\nLine:1\nLine:2\nHead:y\n"}), "Line:was x\nHead:1\nHead:2\nLine:was y\n");
}

// The B of both lines, 1 and 2, are gathered through the partitions to "12"; the last record is
// "Head:y", which gives the y behind the slash.
TEST(Road, ObjectsAreFoundAtEveryDepth) {
    Mill mill;
    AddTaggedFile(mill);
    mill.Map("Main", {{"Source", "File"}}, {{"Target", "A"}},
             {{"Target", "=SERIESTOTEXT(B IN Source) + \"/\" + A:Head<>Record[LAST]:Source"}});
    EXPECT_EQ(mill.Run({"Head:x\nLine:1\nLine:2\nHead:y\n"}), "12/y");
}

TEST(Road, RestrictionsAndComponentRulesDecideWhatIsValid) {
    Mill mill;
    mill.Text("Kind");
    mill.Allow("Kind", {"a", "ab", "<SP>"});
    mill.Text("Rest");
    mill.Row("Line", {{"Kind"}, {"Rest", 0, 1, "$ != Kind"}}, ";");
    mill.Group("File", {{"Line", 0, 0}});
    mill.Map("Main", {{"Source", "File"}}, {{"Target", "File"}}, {{"Line:Target", "=Line:Source"}});
    // "ab" has to be taken whole although "a" is allowed too, and the space in the second line
    // matches the value "<SP>".
    EXPECT_EQ(mill.Run({"ab;x\n ;y\n"}), "ab;x\n ;y\n");
    EXPECT_NE(mill.Run({"ac;x\n"}).code, kMapCompleted);
    // Here Kind is allowed, but Rest equals it and breaks the rule "$ != Kind".
    EXPECT_NE(mill.Run({"ab;ab\n"}).code, kMapCompleted);
}

TEST(Road, CharactersTakeEachOthersPlace) {
    Mill mill;
    const uint16_t type = mill.Text("Web");
    StructTypeInfo info{};
    ASSERT_TRUE(GetTypeInfo(mill.tree, type, &info));
    info.byRestrictionType = kRestrictCharacters;
    info.bRuleExclude = 1;
    ASSERT_TRUE(SetTypeInfo(mill.tree, type, &info));
    auto member = std::make_unique<StructMember>();
    *member = {};
    member->memberLen = static_cast<int16_t>(std::string_view("&").copy(member->member, 9));
    member->member2Len = static_cast<int16_t>(std::string_view("&amp;").copy(member->member2, 9));
    ASSERT_TRUE(AddMember(mill.tree, type, member.get()));
    mill.Text("Plain");
    mill.Map("Main", {{"Source", "Web"}, {"Source2", "Plain"}}, {{"Target", "Web"}}, {{"Target", "=Source + Source2"}});
    // Reading Web turns "a&amp;b" into "a&b", while Plain leaves "c&d" alone. Writing the joined
    // "a&bc&d" as Web replaces both ampersands.
    EXPECT_EQ(mill.Run({"a&amp;b", "c&d"}), "a&amp;bc&amp;d");
}

// The 9000 values have 30 to 33 characters each, almost 296,000 in all. The last one must still be
// found, and with a 0 added it must be refused.
TEST(Road, MoreTextsThanAPoolHoldsAtFirst) {
    constexpr int kValues = 9000;
    Mill mill;
    mill.Text("Word");
    std::vector<std::string> values;
    for (int i = 0; i < kValues; ++i) values.push_back("a value that needs some room " + std::to_string(i));
    mill.Allow("Word", values);
    mill.Map("Main", {{"Source", "Word"}}, {{"Target", "Word"}}, {{"Target", "=Source"}});
    EXPECT_EQ(mill.Run({values.back()}), values.back());
    EXPECT_NE(mill.Run({values.back() + "0"}).code, kMapCompleted);
}

}  // namespace
}  // namespace weft::test
