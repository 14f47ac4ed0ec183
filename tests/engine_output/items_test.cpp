// Items: size, pads, faults, characters with a substitute, values that serve as syntax.

#include "tests/engine_output/mill.h"

namespace weft::test {
namespace {

/// What one rule writes into an item between "<" and ">".
class Items : public testing::Test {
  protected:
    Mill::Outcome Write(const std::string& item, const std::string& rule, const std::string& input = "") {
        mill.Text("Given");
        mill.Control(item, kControlInitiator, "<<3C>>");
        mill.Control(item, kControlTerminator, ">");
        mill.Map("Main", {{"Source", "Given"}}, {{"Target", item}}, {{"Target", rule}});
        return mill.Run({input}, true);
    }
    Mill mill;
};

TEST_F(Items, TextsAreCutAtTheSideOfTheirPads) {
    mill.Text("Short", 0, 3);
    EXPECT_EQ(Write("Short", "=Source", "abcd"), "<abc>");
}
TEST_F(Items, RightTextsLoseTheirBeginning) {
    mill.Text("Short", 0, 3, {" ", 3, true});
    EXPECT_EQ(Write("Short", "=Source", "abcd"), "<bcd>");
}
TEST_F(Items, CharactersAreNeverCutInTwo) {
    mill.Item("Short", kCharsetUtf8, 0, 3);
    EXPECT_EQ(Write("Short", "=\"a\xC3\xA9\xC3\xA9\""), "<a\xC3\xA9>");
}
TEST_F(Items, ANumberThatDoesNotFitIsMarked) {
    mill.Number("Small", 3);
    const Mill::Outcome outcome = Write("Small", "=12345");
    EXPECT_EQ(outcome.output, "<###>");
    EXPECT_EQ(outcome.code, kMapOutputInvalid);
    EXPECT_NE(outcome.trace.find("has been built, but is invalid"), std::string::npos);
    EXPECT_NE(outcome.trace.find("OUTPUT 1 contains invalid objects"), std::string::npos);
}
TEST_F(Items, NumbersAreRoundedToTheirFraction) {
    mill.Number("Money", 9, 2);
    EXPECT_EQ(Write("Money", "=2 / 3"), "<0.67>");
}
TEST_F(Items, TheTraceTellsWhatWasBuilt) {
    mill.Text("Word");
    const Mill::Outcome outcome = Write("Word", "=Source", "hello");
    EXPECT_EQ(outcome, "<hello>");
    EXPECT_NE(outcome.trace.find("(Word Trade) has been built. ('hello')"), std::string::npos);
    EXPECT_NE(outcome.trace.find("OUTPUT 1 was built successfully"), std::string::npos);
}

TEST(SyntaxItems, AValueThatWasWrittenServesAsDelimiter) {
    Mill mill;
    mill.Text("A");
    const uint16_t mark = mill.tree.Add("", "Mark", kClassItem);
    StructTypeInfo info{};
    ASSERT_TRUE(GetTypeInfo(mill.tree, mark, &info));
    info.byItemType = 3;
    ASSERT_TRUE(SetTypeInfo(mill.tree, mark, &info));
    StructSyntaxAttributes syntax{};
    syntax.wMaxBytes = 1;
    ASSERT_TRUE(SetSyntaxAttributes(mill.tree, mark, &syntax));
    mill.Group("Row", {{"A", 0, 2}}, kFormatDelimited);
    mill.Group("Last", {{"A", 0, 2}}, kFormatDelimited);
    mill.DelimitBy("Row", "Mark", ",");
    mill.DelimitBy("Last", "Mark", ",");
    mill.Group("File", {{"Row"}, {"Mark"}, {"Last"}});
    mill.Map("Main", {{"Source", "A"}, {"Source2", "Row"}}, {{"Target", "File"}},
             {{"Row:Target", "=Source2"}, {"Mark:Target", "=Source"}, {"A:Last:Target", "=A:Source2"}});
    EXPECT_EQ(mill.Run({"*", "a,b"}), "a,b*a*b");
}

TEST(Choices, TheFirstPartitionWhoseRuleGivesSomethingIsBuilt) {
    Mill mill;
    for (const char* item : {"Id", "Kind"}) mill.Text(item);
    mill.Row("Line", {{"Id"}, {"Kind", 0, 1}});
    mill.Group("Lines", {{"Line", 0, 0}});
    mill.Group("Part", {});
    mill.Partition("Part", {{"Big", {"Id"}}, {"Small", {"Id"}}});
    mill.Group("File", {{"Part", 0, 0}});
    mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "File"}},
             {{"Big<>Part:Target", "=MakeBig(Line:Source)"}, {"Small<>Part:Target", "=MakeSmall(Line:Source)"}});
    mill.Map("MakeBig", {{"Given", "Line"}}, {{"Made", "Big Part"}},
             {{"Id:Made", "=IF(Kind:Given = \"b\", Id:Given)"}});
    mill.Map("MakeSmall", {{"Given", "Line"}}, {{"Made", "Small Part"}}, {{"Id:Made", "=Id:Given"}});
    EXPECT_EQ(mill.Run({"1,b\n2\n3,b\n"}), "Big:1Big:3Small:1Small:2Small:3");
}

}  // namespace
}  // namespace weft::test
