// Maps that rules call: where their output goes, and what their rules see.

#include "tests/engine_output/mill.h"

namespace weft::test {
namespace {

/// Lines "id,kind" become lines of another form.
class CalledMaps : public testing::Test {
  protected:
    CalledMaps() {
        for (const char* item : {"Id", "Kind", "Word"}) mill.Text(item);
        // The two numbers are the least and greatest count: 0, 1 is optional, and 0, 0 sets no
        // upper limit.
        mill.Row("Line", {{"Id"}, {"Kind", 0, 1}});
        mill.Group("Lines", {{"Line", 0, 0}});
        mill.Row("Shown", {{"Word"}, {"Kind", 0, 1}}, ";");
        mill.Control("Shown", kControlInitiator, "#");
        mill.Group("Report", {{"Shown", 0, 0}, {"Word", 0, 1}});
        // For a line of kind "skip" the IF has no other branch, so Word stays empty. If Extra is
        // NONE too, nothing is built, not even the "#".
        mill.Map("Show", {{"Given", "Line"}, {"Extra", "Word"}}, {{"Made", "Shown"}},
                 {{"Word:Made", "=IF(Kind:Given != \"skip\", Id:Given)"}, {"Kind:Made", "=Extra"}});
        mill.Map("Other", {{"Given", "Line"}}, {{"Made", "Shown"}}, {{"Word:Made", "=\"other \" + Id:Given"}});
        mill.Map("Name", {{"Given", "Line"}}, {{"Made", "Word"}}, {{"Made", "=\"<\" + Id:Given + \">\""}});
    }

    // Defines Main around the given rule for Shown; Word in the report gets no rule and stays out
    // of the output.
    std::string Run(const std::string& rule, const std::string& input) {
        mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "Report"}}, {{"Shown:Target", rule}});
        const Mill::Outcome outcome = mill.Run({input});
        EXPECT_EQ(outcome.code, kMapCompleted);
        return outcome.output;
    }

    Mill mill;
};

TEST_F(CalledMaps, EachCombinationMakesOneCall) {
    // Three lines make three calls. NONE as the second argument does not prevent them, and the
    // call for b builds nothing.
    EXPECT_EQ(Run("=Show(Line:Source, NONE)", "a\nb,skip\nc,x\n"), "#a\n#c\n");
}
TEST_F(CalledMaps, ASecondArgumentCombines) {
    // The id of the last line is a single value, so it is paired with each line in turn.
    EXPECT_EQ(Run("=Show(Line:Source, Id:Line[LAST]:Source)", "a\nb\n"), "#a;b\n#b;b\n");
}
TEST_F(CalledMaps, WhatIsSelectedIsGivenOneByOne) {
    EXPECT_EQ(Run("=Show(EXTRACT(Line:Source, Kind:Line:Source = \"x\"), NONE)", "a\nb,x\nc,x\n"), "#b\n#c\n");
}
TEST_F(CalledMaps, WithoutArgumentsNothingRuns) {
    // Had Other run, its fixed text "other " would show in the output.
    EXPECT_EQ(Run("=Other(NONE)", "a\n"), "");
}
TEST_F(CalledMaps, EitherTakesTheOneThatBuildsSomething) {
    // The choice is made for each line: Show builds nothing for b, so Other takes over for that
    // one.
    EXPECT_EQ(Run("=EITHER(Show(Line:Source, NONE), Other(Line:Source))", "a\nb,skip\n"), "#a\n#other b\n");
}
TEST_F(CalledMaps, BranchesAreCalledInPlace) {
    EXPECT_EQ(Run("=IF(Kind:Line:Source = \"x\", Other(Line:Source), Show(Line:Source, NONE))", "a\nb,x\n"),
              "#a\n#other b\n");
}
TEST_F(CalledMaps, ACallInsideAnExpressionIsAValue) {
    EXPECT_EQ(Run("=Show(Line:Source, Name(Line:Source))", "a\nb\n"), "#a;<a>\n#b;<b>\n");
    // The argument is the object that the inner call has built.
}
TEST_F(CalledMaps, AValueMayBeBuiltByAnotherMap) {
    // The results are joined in the order of the expression, not of the input, so b comes before
    // a.
    mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "Report"}},
             {{"Word:Target", "=\"all: \" + Name(Line[LAST]:Source) + Name(Line[1]:Source)"}});
    EXPECT_EQ(mill.Run({"a\nb\n"}), "all: <b><a>");
}

TEST(NestedCalls, EndBeforeTheStackDoes) {
    Mill mill;
    mill.Text("Word");
    mill.Group("Nest", {{"Word", 0, 1}, {"Nest", 0, 1}});
    mill.Control("Nest", kControlInitiator, "(");
    mill.Control("Nest", kControlTerminator, ")");
    // Down keeps the first character and calls itself with the rest. After the last character the
    // rest is empty, and a call without an argument does not run, which ends the nesting.
    mill.Map("Main", {{"Source", "Word"}}, {{"Target", "Nest"}}, {{"Target", "=Down(Source)"}});
    mill.Map("Down", {{"Given", "Word"}}, {{"Made", "Nest"}},
             {{"Word:Made", "=LEFT(Given, 1)"}, {"Nest:Made", "=Down(RIGHT(Given, SIZE(Given) - 1))"}});
    EXPECT_EQ(mill.Run({"abc"}), "(a(b(c)))");
    EXPECT_EQ(mill.Run({std::string(250, 'x')}).code, kMapCompleted);
    // Too deep a nesting must end the map with an error code instead of using up the stack; the
    // limit lies between 250 and 300 levels.
    EXPECT_EQ(mill.Run({std::string(300, 'x')}).code, kMapInternalError);
}

TEST(OutputObjects, LaterRulesReadWhatIsBuilt) {
    Mill mill;
    mill.Text("Id");
    mill.Text("Total");
    mill.Row("Line", {{"Id"}, {"Total", 0, 1}});
    mill.Group("Lines", {{"Line", 0, 0}});
    mill.Group("File", {{"Line", 0, 0}, {"Total", 0, 1}});
    // The rule for Line is given the very lines it is building, and must run for a even while
    // there are none. COUNT comes after them and sees both.
    mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "File"}},
             {{"Line:Target", "=Number(Line:Source, Line:Target)"}, {"Total:Target", "=COUNT(Line:Target)"}});
    // Total reads the Id that the rule before it has just built, so a gives "aa".
    mill.Map("Number", {{"Given", "Line"}, {"Done", "Line"}}, {{"Made", "Line"}},
             {{"Id:Made", "=Id:Given"}, {"Total:Made", "=Id:Made + Id:Made"}});
    EXPECT_EQ(mill.Run({"a\nb\n"}), "a,aa\nb,bb\n2");
}

}  // namespace
}  // namespace weft::test
