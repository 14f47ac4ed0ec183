// Whole maps: what rules give stands in the output as the type tree wants it.

#include "tests/engine_output/mill.h"

namespace weft::test {
namespace {

struct Case {
    std::string input, output;
    RunCode code = kMapCompleted;
};

void Check(Mill& mill, const std::vector<Case>& cases) {
    for (const Case& expected : cases) {
        SCOPED_TRACE(expected.input);
        const Mill::Outcome outcome = mill.Run({expected.input});
        EXPECT_EQ(outcome.output, expected.output);
        EXPECT_EQ(outcome.code, expected.code);
    }
}

TEST(OutputMaps, OneTextGoesFromOneCardToAnother) {
    Mill mill;
    mill.Text("Word");
    mill.Map("Main", {{"Source", "Word"}}, {{"Target", "Word"}}, {{"Target", "=Source"}});
    Check(mill, {{"hello", "hello"}, {"", ""}});
}

TEST(OutputMaps, RecordsGoThroughACalledMap) {
    Mill mill;
    mill.Text("Id", 1, 4);
    mill.Text("Name", 0, 20);
    mill.Date("Day");
    mill.Date("Shown", '-');
    mill.Number("Count", 5);
    mill.Number("Amount", 9, 2);
    mill.Row("Order", {{"Id"}, {"Name"}, {"Day"}, {"Count"}, {"Amount"}});
    mill.Row("Invoice", {{"Id"}, {"Name"}, {"Shown"}, {"Amount"}});
    mill.Group("Orders", {{"Order", 0, 0}});
    mill.Group("Invoices", {{"Invoice", 0, 0}});
    mill.Map("Main", {{"Source", "Orders"}}, {{"Target", "Invoices"}},
             {{"Invoice:Target", "=MakeInvoice(Order:Source)"}});
    mill.Map("MakeInvoice", {{"Bought", "Order"}}, {{"Billed", "Invoice"}},
             {{"Id:Billed", "=Id:Bought"},
              {"Name:Billed", "=UPPERCASE(Name:Bought)"},
              {"Shown:Billed", "=Day:Bought"},
              {"Amount:Billed", "=Count:Bought * Amount:Bought"}});
    Check(mill, {
                    {"A1,Smith & Sons,20240131,3,12.25\n", "A1,SMITH & SONS,2024-01-31,36.75\n"},
                    {"A1,x,20240131,3,1.00\nB,y,20230228,2,0.50\n", "A1,X,2024-01-31,3.00\nB,Y,2023-02-28,1.00\n"},
                    {"", ""},
                });
}

TEST(OutputMaps, MissingPartsLeaveNoDanglingDelimiters) {
    const std::vector<Workshop::Part> parts = {{"A", 0, 1}, {"B", 0, 1}, {"C", 0, 1}, {"D", 0, 1}};
    const std::vector<RuleOf> rules = {{"A:Target", "=IF(A:Source != \"-\", A:Source)"},
                                       {"B:Target", "=IF(B:Source != \"-\", B:Source)"},
                                       {"C:Target", "=IF(C:Source != \"-\", C:Source)"},
                                       {"D:Target", "=NONE"}};
    const auto make = [&](Mill& mill, uint8_t place, bool isExplicit) {
        for (const char* item : {"A", "B", "C", "D"}) mill.Text(item);
        mill.Row("From", parts);
        mill.Row("To", parts);
        mill.Delimit("To", ",", place, isExplicit);
        mill.Map("Main", {{"Source", "From"}}, {{"Target", "To"}}, rules);
    };
    enum Place : uint8_t { kPrefix, kInfix, kPostfix };
    struct Format {
        Place place;
        bool isExplicit;
        std::vector<std::string> outputs;
    };
    const std::vector<std::string> inputs = {"a,b,c\n", "a,-,c\n", "-,b,-\n", "-,-,c\n", "a,-,-\n", "-,-,-\n"};
    const Format formats[] = {
        {kInfix, true, {"a,b,c\n", "a,,c\n", ",b\n", ",,c\n", "a\n", ""}},
        {kInfix, false, {"a,b,c\n", "a,c\n", "b\n", "c\n", "a\n", ""}},
        {kPrefix, true, {",a,b,c\n", ",a,,c\n", ",,b\n", ",,,c\n", ",a\n", ""}},
        {kPrefix, false, {",a,b,c\n", ",a,c\n", ",b\n", ",c\n", ",a\n", ""}},
        {kPostfix, true, {"a,b,c,\n", "a,,c,\n", ",b,\n", ",,c,\n", "a,\n", ""}},
        {kPostfix, false, {"a,b,c,\n", "a,c,\n", "b,\n", "c,\n", "a,\n", ""}},
    };
    for (const Format& format : formats) {
        SCOPED_TRACE(std::to_string(format.place) + (format.isExplicit ? " explicit" : " implicit"));
        Mill mill;
        make(mill, format.place, format.isExplicit);
        for (size_t i = 0; i < inputs.size(); ++i) EXPECT_EQ(mill.Run({inputs[i]}), format.outputs[i]) << inputs[i];
    }
}

TEST(OutputMaps, RequiredPartsKeepTheirPlaces) {
    Mill mill;
    for (const char* item : {"A", "B", "C"}) mill.Text(item);
    mill.Text("Key", 1);
    mill.Row("From", {{"A"}, {"B"}, {"C"}});
    mill.Row("To", {{"A"}, {"B"}, {"C"}});
    mill.Row("Keyed", {{"A"}, {"Key"}});
    mill.Group("Both", {{"To", 0, 1}, {"Keyed", 0, 1}});
    mill.Map("Main", {{"Source", "From"}}, {{"Target", "Both"}},
             {{"A:To:Target", "=A:Source"},
              {"B:To:Target", "=B:Source"},
              {"C:To:Target", "=NONE"},
              {"A:Keyed:Target", "=B:Source"},
              {"Key:Keyed:Target", "=C:Source"}});
    Check(mill, {
                    {"a,b,c\n", "a,b,\nb,c\n"},
                    {"a,,c\n", "a,,\n,c\n"},
                    {"a,b,\n", "a,b,\nb,\n", kMapOutputInvalid},
                    {",,\n", ""},
                });
}

TEST(OutputMaps, FixedRecordsAreFilledUp) {
    Mill mill;
    mill.Text("Word");
    mill.Number("Digits");
    mill.Row("From", {{"Word"}, {"Digits", 0, 1}});
    mill.Text("Left", 0, 5, {" ", 5});
    mill.Text("Right", 0, 5, {"*", 5, true});
    mill.Text("Inside", 0, 3, {"_", 3, false, true});
    mill.Number("Padded", 4, 0, {"0", 4, true});
    mill.Group("To", {{"Left"}, {"Right"}, {"Inside", 0, 2}, {"Padded"}}, kFormatFixed);
    mill.Map("Main", {{"Source", "From"}}, {{"Target", "To"}},
             {{"Left:Target", "=Word:Source"},
              {"Right:Target", "=Word:Source"},
              {"Inside:Target", "=Word:Source"},
              {"Padded:Target", "=Digits:Source"}});
    Check(mill, {
                    {"ab,12\n", "ab   ***abab____0012"},
                    {"abcdefg,12\n", "abcdecdefgabc___0012"},
                    {",12\n", "     *****______0012"},
                });
}

TEST(OutputMaps, RepeatedPartsFollowTheCombinationsOfTheirRule) {
    Mill mill;
    mill.Text("Id");
    mill.Text("Note");
    mill.Row("Line", {{"Id"}, {"Note", 0, 0}});
    mill.Group("Lines", {{"Line", 0, 0}});
    mill.Row("Ids", {{"Id", 0, 3}, {"Note", 0, 0}});
    mill.Row("Firm", {{"Id", 2, 3}, {"Note", 0, 1}});
    mill.Group("All", {{"Ids", 0, 1}, {"Firm", 0, 1}});
    mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "All"}},
             {{"Id:Ids:Target", "=Id:Line:Source"},
              {"Note:Ids:Target", "=Id:Line:Source + Note:Line:Source"},
              {"Id[1]:Firm:Target", "=Id:Line[LAST]:Source"},
              {"Id:Firm:Target", "=Id:Line:Source"},
              {"Note:Firm:Target", "=\"end\""}});
    Check(mill, {
                    {"a,1,2\n", "a,,,a1,a2\na,a,,end\n"},
                    {"a,1\nb\nc,3,4\nd\n", "a,b,c,a1,b,c3,c4,d\nd,a,b,end\n"},
                });
}

TEST(OutputMaps, RulesForPartsGoOnFromGroupToGroup) {
    Mill mill;
    for (const char* item : {"Id", "Kind", "Note"}) mill.Text(item);
    mill.Row("Line", {{"Id"}, {"Note", 0, 1}});
    mill.Group("Lines", {{"Line", 0, 0}});
    mill.Row("Made", {{"Id"}, {"Kind"}, {"Note", 0, 1}});
    mill.Group("File", {{"Made", 0, 0}});
    mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "File"}},
             {{"Id:Made:Target", "=Id:Line:Source"},
              {"Kind:Made:Target", "=\"k\""},
              {"Note:Made:Target", "=Note:Line:Source"}});
    Check(mill, {{"a,1\nb\nc,3\n", "a,k,1\nb,k\nc,k,3\n"}});
}

TEST(OutputMaps, MapsMayGetTheSameRowsTwice) {
    Mill mill;
    mill.Text("Id");
    mill.Text("Name");
    mill.Row("Line", {{"Id"}, {"Name"}});
    mill.Group("Lines", {{"Line", 0, 0}});
    mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "Lines"}},
             {{"Line:Target", "=Join(Line:Source, Line:Source)"}});
    mill.Map("Join", {{"One", "Line"}, {"Other", "Line"}}, {{"Target", "Line"}},
             {{"Id:Target", "=Id:One"}, {"Name:Target", "=Name:Other"}});
    Check(mill, {{"1,Ann\n2,Bob\n3,Cid\n4,Dora\n", "1,Ann\n2,Bob\n3,Cid\n4,Dora\n"}});
}

TEST(OutputMaps, RulesForPartsGoOnFromTheFirstThatIsSorted) {
    Mill mill;
    mill.Text("Id");
    mill.Text("Note");
    mill.Row("Line", {{"Id"}, {"Note", 0, 1}});
    mill.Group("Lines", {{"Line", 0, 0}});
    mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "Lines"}},
             {{"Id:Line:Target", "=Id:Line:Source + SORTUP(Note:Line:Source)"}});
    Check(mill, {{"a,3\nb\nc,1\n", "b\nc1\na3\n"}});  // b has no note
}

TEST(OutputMaps, GroupsAreCopiedWithTheSyntaxOfTheirNewPlace) {
    Mill mill;
    mill.Text("Id");
    mill.Text("Note");
    mill.Row("Line", {{"Id"}, {"Note", 0, 2}});
    mill.Row("Order", {{"Id"}, {"Line", 0, 0}}, "/");
    mill.Group("Orders", {{"Order", 0, 0}});
    mill.Map("Main", {{"Source", "Orders"}}, {{"Target", "Orders"}}, {{"Order:Target", "=Order:Source"}});
    Check(mill, {
                    {"1/a,b\n/c\n\n2\n", "1/a,b\n/c\n\n2\n"},
                });
}

}  // namespace
}  // namespace weft::test
