// Functions about objects of cards, values with a type of their own, and many runs of one map.

#include "engine/rules/conditions.h"
#include "engine/rules/functions.h"
#include "tests/engine_functions/value_table.h"

namespace weft::test {
namespace {

/// Each rule about the object "Source" fills an item; the values stand between "|".
std::string Describe(Mill& mill, const std::string& type, const std::vector<std::string>& rules,
                     const std::string& input) {
    std::vector<Workshop::Part> items;
    std::vector<RuleOf> fill;
    for (size_t i = 0; i < rules.size(); ++i) {
        const std::string name = "Value" + std::to_string(i);
        mill.Item(name, kConverterUtf8);
        items.push_back({name});
        fill.push_back({name + ":Target", "=" + rules[i]});
    }
    mill.Group("Values", items, kFormatDelimited);
    mill.Delimit("Values", "|", 1, true);
    mill.Map("Main", {{"Source", type}}, {{"Target", "Values"}}, fill);
    return RunTenTimes(mill, input);
}

TEST(Objects, WithTheirSyntax) {
    Mill mill;
    mill.Item("Id", kConverterUtf8);
    mill.Item("Note", kConverterUtf8);
    mill.Control("Note", kControlInitiator, "<<");
    mill.Control("Note", kControlTerminator, ">>");
    mill.Group("Record", {{"Id"}, {"Note"}}, kFormatDelimited);
    mill.Delimit("Record", ",");
    mill.Control("Record", kControlInitiator, "R:");
    mill.Control("Record", kControlTerminator, ";");
    mill.Group("File", {{"Record", 0, 0}});
    EXPECT_EQ(Describe(mill, "File",
                       {"TEXT(Record[2]:Source)", "PACKAGE(Record[2]:Source)", "PACKAGE(Note:Record:Source)",
                        "CPACKAGE(Record:Source, \"UTF-8\")", "CTEXT(Record:Source, \"UTF-8\")",
                        "NUMBERTOTEXT(SIZE(Record:Source))", "NUMBERTOTEXT(CSIZE(Id:Record:Source))",
                        "NUMBERTOTEXT(SIZE(Id:Record:Source))", "NUMBERTOTEXT(OFFSET(Note:Record[2]:Source))",
                        "PACKAGE(Record[3]:Source)"},
                       "R:ä,<<x>>;R:b,<<yy>>;"),
              "b,<<yy>>|R:b,<<yy>>;|<<x>>|R:ä,<<x>>;|ä,<<x>>|8|1|2|17|");
}

TEST(Objects, MarkupWithoutBlanksBetweenTags) {
    Mill mill;
    mill.Text("Markup");
    EXPECT_EQ(Describe(mill, "Markup", {"TEXT(NORMXML(Source))"}, "<a>\n  <b>x</b>\n  <c> x </c>\n</a>\n"),
              "<a><b>x</b><c> x </c></a>");
}

TEST(Objects, Partitions) {
    Mill mill;
    mill.Text("Id");
    mill.Text("Amount");
    mill.Group("Record", {});
    mill.Partition("Record", {{"Head", {"Id"}}, {"Line", {"Amount"}}});
    mill.Group("File", {{"Record", 0, 0}});
    EXPECT_EQ(
        Describe(mill, "Record",
                 {"GETPARTITIONNAME(Source)", "PACKAGE(Source)", "IF(PARTITION(Source, Line), \"line\")"}, "Line:12"),
        "Line|Line:12|line");
}

TEST(Objects, NumbersAndDatesKeepTheirPresentation) {
    Mill mill;
    mill.Number("Amount", 9, 2);
    mill.Date("Day", '-');
    mill.Row("Order", {{"Amount"}, {"Day"}});
    EXPECT_EQ(Describe(mill, "Order",
                       {"NUMBERTOTEXT(Amount:Source)", "NUMBERTOTEXT(Amount:Source * 2)", "DATETOTEXT(Day:Source)",
                        "DATETOTEXT(ADDDAYS(Day:Source, 1))", "FROMDATETIME(Day:Source)",
                        "FROMDATETIME(Day:Source, \"{DD.MM.}\")", "NUMBERTOTEXT(DATETONUMBER(Day:Source))",
                        "TEXT(Day:Source)", "LEFT(TEXT(Amount:Source), 2)"},
                       "12.50,2024-02-29\n"),
              "12.50|25|2024-02-29|2024-03-01|2024-02-29|29.02.|58133|2024-02-29|12");
}

/// Whatever the parser can write has an evaluation, or is answered with nothing on purpose.
TEST(Opcodes, AreAllEvaluated) {
    engine::FunctionTable functions;
    engine::AddRuleFunctions(functions);
    engine::AddFunctions(functions);
    // These are parts of the rule itself, not calls; the last has no value anywhere.
    constexpr Opcode kOther[] = {Opcode::If, Opcode::Either, Opcode::SizeNextComponent};
    for (const OpcodeInfo& opcode : kOpcodes) {
        const auto number = static_cast<uint16_t>(opcode.code);
        const bool isEvaluated = functions.Find(number) || engine::FindCondition(opcode.code);
        switch (opcode.family) {
            case OpcodeFamily::Token:
            case OpcodeFamily::Literal:
            case OpcodeFamily::Reference:
            case OpcodeFamily::MapCall:
                break;
            default:
                EXPECT_NE(isEvaluated, std::ranges::find(kOther, opcode.code) != std::end(kOther)) << opcode.name;
        }
    }
}

}  // namespace
}  // namespace weft::test
