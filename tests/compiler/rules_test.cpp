// Rules of maps and components: names become cards and types, texts get their character set.

#include "tests/compiler/workshop.h"

namespace weft::test {
namespace {

/// File: Order { Id, Qty, Line { Qty, Note } }, Note. Types in the order of the compiled map:
/// 3 Order, 4 Note, 5 Id, 6 Qty, 7 Line.
void AddOrders(Workshop& shop) {
    // Types are added from the inside out, but numbered from File, which is 2, level by level.
    // Note is met directly under File before Line is opened, so it is 4 in both places.
    for (const char* item : {"Id", "Qty", "Note"}) shop.Item(item);
    shop.Group("Line", {{"Qty"}, {"Note", 0, 1}});
    shop.Group("Order", {{"Id"}, {"Qty", 0, 9}, {"Line", 0, 0}});
    shop.Group("File", {{"Order", 0, 0}, {"Note", 0, 1}});
}

TEST(CompiledRules, NamesBecomeTypes) {
    // A path is written innermost first and compiled outermost first, beginning with the card:
    // Id:Order:Source is 0 3 5. A dot stands for a level that the compiler fills in. $ is the
    // output card, 1, except inside INDEX, where it is a DOLLARNAME. Texts carry their character
    // set before the colon: é fits set 11 as E9, while 漢 does not and becomes the UTF-16 bytes 22
    // 6F under 15. A minus before a constant is folded into it, but COUNT(...) - 1 remains a
    // SUB_OP.
    const std::pair<const char*, const char*> cases[] = {
        {"=Source", "TYPE_NAME 0"},
        {"=Id:Order:Source", "TYPE_NAME 0 3 5"},
        {"=Qty[LAST]:Order[2]:Source", "TYPE_NAME 0 3[2] 6[LAST]"},
        {"=Note[1]:Line:Order:Source", "TYPE_NAME 0 3 7 4[1]"},
        {"=Line:.:Source", "TYPE_NAME 0 3 7"},
        {"=Id IN Source", "TYPE_NAME 0 5"},
        {"=Note[2] IN Source", "TYPE_NAME 0 0 4[2]"},
        {"=TEXT(COUNT(Qty:Order:Source) - 1)", "TEXT_OP, SUB_OP, COUNT, TYPE_NAME 0 3 6, FLOAT_CONSTANT \"1\""},
        {"=TEXT(INDEX($))", "TEXT_OP, DOLLARNAME \"\\x01\\x00\\x00\\x00\""},
        {"=TEXT($)", "TEXT_OP, TYPE_NAME 1"},
        {"=\"a\" + \"é\"", "ADD_OP, STRING_LITERAL 11:\"\\x01\\x01a\", STRING_LITERAL 11:\"\\x01\\x01\xE9\""},
        {"=\"漢\"", "STRING_LITERAL 15:\"\\x01\\x02\\x22o\""},
        {"=\"x<NL><WSP><<07>>\"", "STRING_LITERAL 11:\"\\x01\\x02x\\x0A\\x02\\x01\\x01\\x07\""},
        {"=IF(MEMBER(Id:Order:Source, {\"a\", \"b\"\"c\", NONE}), -1.5, NONE)",
         "IF, MEMBER_OP, TYPE_NAME 0 3 5, LITERAL_SERIES {11:\"\\x01\\x01a\", 11:\"\\x01\\x03b\\x22c\", 11:\"\"}, "
         "FLOAT_CONSTANT \"-1.5\", NONE"},
        {"=IF(MEMBER(Qty:Order:Source, {1, 22}), \"\", lib->call(Source))",
         "IF, MEMBER_OP, TYPE_NAME 0 3 6, LITERAL_SERIES {\"1\", \"22\"}, STRING_LITERAL 11:\"\", EXTERNAL_FUNC "
         "\"lib->call\", MAP_PARAMETER, TYPE_NAME 0"},
    };
    for (const auto& [rule, code] : cases) {
        SCOPED_TRACE(rule);
        // The maps of all cases are called Main, so each rule gets a shop of its own.
        Workshop shop;
        AddOrders(shop);
        shop.Map("Main", {{"Source", "File"}}, {{"Target", "Note"}}, {{"Target", rule}});
        EXPECT_EQ(FirstRuleText(shop.Compile("Main"), 1), code);
    }
}

TEST(CompiledRules, RulesOfComponentsFollowTheirTree) {
    // These paths have no card in front, since a component's rule applies wherever the type is
    // used. Row is 2, Id 3 and Qty 4, so $ becomes TYPE_NAME 4 and the neighbour Id becomes 3.
    // COUNT($) has a DOLLARNAME holding 0 instead.
    const std::pair<const char*, const char*> cases[] = {
        {"$ = \"a<CR>\"", "START_OF_RULE, EQ_OP, TYPE_NAME 4, STRING_LITERAL 11:\"\\x01\\x02a\\x0D\""},
        {"PRESENT(Id) & COUNT($) < 3",
         "START_OF_RULE, BOOL_AND_OP, PRESENT, TYPE_NAME 3, LT_OP, DOLLARNAME \"\\x00\\x00\\x00\\x00\", "
         "FLOAT_CONSTANT \"3\""},
        {"MEMBER($, {1, 2})", "START_OF_RULE, MEMBER_OP, TYPE_NAME 4, LITERAL_SERIES {\"1\", \"2\"}"},
    };
    for (const auto& [rule, code] : cases) {
        SCOPED_TRACE(rule);
        Workshop shop;
        shop.Item("Id");
        shop.Item("Qty");
        shop.Group("Row", {{"Id"}, {"Qty", 1, 1, rule}});
        shop.Map("Main", {{"Source", "Row"}}, {{"Target", "Id"}}, {{"Target", "=Id:Source"}});
        const CompiledMap map = shop.Compile("Main");
        // Component 1 is Qty, the second part of Row and the one with the rule.
        EXPECT_EQ(RuleText(map, map.Components()[1].rule), code);
    }
}

TEST(CompiledRules, TheApplianceChecksConstantsOnly) {
    Workshop shop;
    shop.Item("Id");
    shop.Item("Qty");
    // One rule compares the component with a constant, the other asks about a neighbour.
    shop.Group("Row", {{"Id", 1, 1, "$ = \"a\""}, {"Qty", 1, 1, "PRESENT(Id)"}});
    shop.Map("Main", {{"Source", "Row"}}, {{"Target", "Id"}}, {{"Target", "=Id:Source"}});
    const Workshop::Result result = shop.TryCompile("Main", kAppliance);
    // The map is built from the file's bytes next, so the test must not go on after a failed
    // compile.
    ASSERT_EQ(result.status, kCompiled);
    const CompiledMap map(result.file);
    EXPECT_TRUE(map.Header().flags.Has(MapFlag::StrictData));
    EXPECT_NE(map.Components()[0].rule, 0);
    // The second rule is dropped without an error: the compile succeeds, and 0 marks a component
    // without a rule.
    EXPECT_EQ(map.Components()[1].rule, 0);
}

}  // namespace
}  // namespace weft::test
