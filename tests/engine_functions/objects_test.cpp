// Functions about objects of cards, values with a type of their own, and many runs of one map.

#include "engine/rules/conditions.h"
#include "engine/rules/functions.h"
#include "formats/calls/service_table.h"
#include "tests/engine_functions/value_table.h"
#include "tests/support/hex.h"

namespace weft::test {
namespace {

/// Each rule about the object "Source" fills an item; the values stand between "|".
std::string Describe(Mill& mill, const std::string& type, const std::vector<std::string>& rules,
                     const std::string& input, ExitHook hook = nullptr) {
    std::vector<Workshop::Part> items;
    std::vector<RuleOf> fill;
    for (size_t i = 0; i < rules.size(); ++i) {
        const std::string name = "Value" + std::to_string(i);
        mill.Item(name, kConverterUtf8);
        items.push_back({name});
        // Rule and item share a position, so the order of the rules is the order of the values in
        // the result.
        fill.push_back({name + ":Target", "=" + rules[i]});
    }
    mill.Group("Values", items, kFormatDelimited);
    // An empty value still keeps its place: when the last rule gives nothing, the result ends with
    // "|".
    mill.Delimit("Values", "|", 1, true);
    // The caller must have defined the source type in the same mill.
    mill.Map("Main", {{"Source", type}}, {{"Target", "Values"}}, fill);
    return RunTenTimes(mill, input, hook);
}

TEST(Objects, WithTheirSyntax) {
    Mill mill;
    mill.Item("Id", kConverterUtf8);
    mill.Item("Note", kConverterUtf8);
    // Both levels get marks of their own, so that the rules below can show which marks belong to
    // which object.
    mill.Control("Note", kControlInitiator, "<<");
    mill.Control("Note", kControlTerminator, ">>");
    mill.Group("Record", {{"Id"}, {"Note"}}, kFormatDelimited);
    mill.Delimit("Record", ",");
    mill.Control("Record", kControlInitiator, "R:");
    mill.Control("Record", kControlTerminator, ";");
    mill.Group("File", {{"Record", 0, 0}});
    // TEXT drops the marks of the object it names but keeps those of its parts; PACKAGE keeps
    // both. SIZE counts bytes and CSIZE characters: "ä,<<x>>" has 7 characters but 8 bytes. OFFSET
    // counts from zero and skips the opening mark: the first record takes 11 bytes, then "R:b,<<"
    // takes 6, which gives 17. There is no third record, so the last value is empty.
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
    // Only the blanks between tags go; those around the x in the second element are content and
    // stay.
    EXPECT_EQ(Describe(mill, "Markup", {"TEXT(NORMXML(Source))"}, "<a>\n  <b>x</b>\n  <c> x </c>\n</a>\n"),
              "<a><b>x</b><c> x </c></a>");
}

/// A parser of its own for "<Name>": one item between two tags.
int32_t ParseMarkup(void*, uint16_t, const char*, const char*, EXITPARAM* parameters) {
    ServiceTable* services = parameters->lpInternal;
    if (!services) return 1;  // the map goes
    // The first 16 bits behind lpv tell the two uses apart: a question about the marks of one
    // type, or the parsing of the whole input.
    if (*static_cast<const uint16_t*>(parameters->lpv) == XML_EXIT_SYNTAX) {
        XmlExitCallBlock& call = services->xml;
        char name[32] = {};
        // The tags are built from the short name of the type asked for, and sprintf returns their
        // lengths without the closing zero.
        services->typeShortName(services, call.wType, name, sizeof name);
        *call.lpdwStartLength = static_cast<uint32_t>(std::sprintf(call.lpStart, "<%s>", name));
        *call.lpdwEndLength = static_cast<uint32_t>(std::sprintf(call.lpEnd, "</%s>", name));
        return 1;
    }
    // The input must fit into 100 bytes; the buffer then shrinks to the count that was read.
    std::string data(100, '\0');
    data.resize(static_cast<size_t>(services->read(services, data.data(), 100)));
    // In "<Name>Ann</Name>" begin is 6 and end is 9, which leaves "Ann".
    const auto begin = static_cast<uint32_t>(data.find('>') + 1), end = static_cast<uint32_t>(data.rfind('<'));
    uint16_t type = 1;
    // Looks up the type number by name, starting at 1. The map must hold a type called "Name",
    // since nothing else ends the loop. The step runs once more after the match, so the number is
    // one too high until beginObject takes it back.
    for (char name[32] = {}; std::strcmp(name, "Name") != 0; ++type)
        services->typeShortName(services, type, name, sizeof name);
    services->beginObject(services, --type, 0, 0);
    const auto size = static_cast<uint32_t>(data.size());
    // Besides the data go its offset, its length and the bytes that follow it, here 6, 3 and 7.
    services->itemData(services, data.data() + begin, begin, end - begin, 0, size - end);
    services->endObject(services, type, size, 1);
    return 1;
}

TEST(Objects, WithTheSyntaxOfAnotherParser) {
    Mill mill;
    const uint16_t type = mill.Text("Name");
    StructTypeInfo info{};
    // Reading the whole record first keeps its other fields when it is written back with one of
    // them changed.
    ASSERT_TRUE(GetTypeInfo(mill.tree, type, &info));
    info.wDocumentType = 3;
    ASSERT_TRUE(SetTypeInfo(mill.tree, type, &info));
    // TEXT gives just the range that the hook reported as item data, while PACKAGE includes the
    // tags around it.
    EXPECT_EQ(Describe(mill, "Name", {"TEXT(Source)", "PACKAGE(Source)"}, "<Name>Ann</Name>", ParseMarkup),
              "Ann|<Name>Ann</Name>");
}

TEST(Objects, PackedNumbersFillTheirFields) {
    Mill mill;
    mill.Text("Fixed", 4, 4, {" ", 4});
    mill.Text("Short", 0, 3);
    mill.Group("Fields", {{"Fixed", 0, 2}, {"Short"}}, kFormatFixed);
    mill.Map(
        "Main", {}, {{"Target", "Fields"}},
        {{"Fixed[1]:Target", "=PACK(-12)"}, {"Fixed[2]:Target", "=TEXTTOBCD(\"345\")"}, {"Short:Target", "=PACK(7)"}});
    const std::string output = RunTenTimes(mill);
    // Packed numbers grow on the left with zero bytes, so the sign stays in the last half byte:
    // 012D becomes 0000012D and 7C becomes 00007C. BCD digits stay on the left and are filled up
    // with FF. The fields take 4, 4 and 3 bytes.
    EXPECT_EQ(Bytes(output.begin(), output.end()), Hex("0000012D F345FFFF 00007C"));
}

TEST(Objects, Partitions) {
    // Describe adds the types "Values" and "Main" to the mill it gets, so two calls need two mills
    // with the same types.
    Mill record, file;
    for (Mill* mill : {&record, &file}) {
        mill->Text("Id", 1, 1);
        mill->Text("Amount", 2, 2);
        mill->Group("Record", {});
        mill->Partition("Record", {{"Head", {"Id"}}, {"Line", {"Amount"}}});
        mill->Group("File", {{"Record", 0, 0}});
    }
    EXPECT_EQ(Describe(record, "Record", {"GETPARTITIONNAME(Source)", "PACKAGE(Source)"}, "Line:12"), "Line|Line:12");
    // No separator stands between the records: Id has exactly one character, so the next record
    // begins right after "a".
    EXPECT_EQ(Describe(file, "File",
                       {"GETPARTITIONNAME(Record:Source)", "PACKAGE(Record:Source)", "PACKAGE(Record[2]:Source)",
                        "IF(PARTITION(Record:Source, Head), \"head\")"},
                       "Head:aLine:12"),
              "Head|Head:a|Line:12|head");
}

TEST(Objects, NumbersAndDatesKeepTheirPresentation) {
    Mill mill;
    mill.Number("Amount", 9, 2);
    mill.Date("Day", '-');
    mill.Row("Order", {{"Amount"}, {"Day"}});
    // A value taken straight from the input keeps its form, and so does a date after ADDDAYS or
    // FROMDATETIME without a format. Calculation gives up the trailing zeros: 12.50 * 2 is written
    // as 25.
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
        // An opcode may be evaluated as a function, found by its number, or as a condition.
        const bool isEvaluated = functions.Find(number) || engine::FindCondition(opcode.code);
        // The first four families are no calls and need no evaluation. For the others, the two
        // sides must differ: an opcode is either evaluated or listed in kOther. A new opcode that
        // is neither fails, and so does a listed one that gains an evaluation.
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
