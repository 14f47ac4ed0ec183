/*
 * Checks the code of rules from both sides: what RuleWriter puts out is compared byte by byte and
 * then read again by RuleReader, OpenRule, DumpRule and the readers of single records. A record is
 * a two-byte opcode, a two-byte length and that many bytes of data, low byte first; a container's
 * data are further records. The remaining tests feed both sides what they must turn down, such as
 * code cut short or values too large for their field.
 */
#include "formats/rule_code.h"

#include <gtest/gtest.h>

#include <functional>

namespace weft {
namespace {

using Bytes = std::vector<uint8_t>;

// "= 1" as the parser hands it over.
const Bytes kEqualsOne = {0x02, 0x01, 24,   0,    0x0B, 0x01, 0,    0,    0x4E, 0x01, 8,    0,    0x05, 0x01,
                          4,    0,    0x24, 0x00, 0,    0,    0x0A, 0x01, 4,    0,    0x31, 0x00, 0,    0};

TEST(RuleCode, ParsedRule) {
    RuleWriter writer;
    // Begin returns a handle with which End fills in the length once the contents are known. Type
    // holds one record of 4 + 4 bytes and gets 8; the frame holds 4 + 12 + 8 and gets 24.
    const size_t rule = writer.Begin(Opcode::StartOfRule);
    writer.Add(Opcode::EqOp);
    const size_t path = writer.Begin(Opcode::Type);
    writer.AddText(Opcode::TypeName, u"$");
    writer.End(path);
    writer.AddText(Opcode::FloatConstant, u"1");
    writer.End(rule);
    EXPECT_EQ(writer.Take(), kEqualsOne);

    EXPECT_EQ(DumpRule(kEqualsOne, RuleForm::Parsed),
              "START_OF_RULE\n"
              "  EQ_OP\n"
              "    TYPE\n"
              "      TYPE_NAME \"$\"\n"
              "    FLOAT_CONSTANT \"1\"\n");
    const auto body = OpenRule(kEqualsOne);
    ASSERT_TRUE(body && body->framed);
    EXPECT_EQ(DumpRule(MapRuleValue(body->code), RuleForm::Parsed), "FLOAT_CONSTANT \"1\"\n");
}

TEST(RuleCode, RecordsOfCompiledRules) {
    const Bytes segments = {1, 2, 'A', 'B'}, odd = {'1', '2', '3'}, text = {1, 1, 'x', 0};
    // Type numbers and index marks share one stream of words: 0xFFFF marks the last, 0xFFFE the
    // first, and 0xFFFD says that the number follows in the next word. So 0xFFFC is the highest
    // type number that can be written.
    const std::vector<ObjectStep> steps = {{2}, {7, Pick::Last}, {8, Pick::First}, {9, Pick::Numbered, 5}, {0xFFFC}};
    // A series has its count and lengths high byte first. The flagged member has 0x8000 added to
    // its length and no number byte, so 3 becomes 0x80, 3.
    const std::vector<SeriesMember> series = {{false, 1, text}, {true, 0, odd}};

    const struct {
        std::function<void(RuleWriter&)> write;
        Bytes data;
        std::string dump;
    } cases[] = {
        {[&](RuleWriter& out) { out.AddObject(steps); },
         {2, 0, 7, 0, 0xFF, 0xFF, 8, 0, 0xFE, 0xFF, 9, 0, 0xFD, 0xFF, 5, 0, 0xFC, 0xFF},
         "TYPE_NAME 2 7[LAST] 8[1] 9[5] 65532\n"},
        {[&](RuleWriter& out) {
             out.AddString({15, segments});
         },
         {15, 1, 2, 'A', 'B', 0},
         "STRING_LITERAL 15:\"\\x01\\x02AB\"\n"},
        {[&](RuleWriter& out) { out.AddSeries(series); },
         {0, 2, 0, 4, 1, 1, 1, 'x', 0, 0x80, 3, '1', '2', '3', 0},
         "LITERAL_SERIES {1:\"\\x01\\x01x\\x00\", \"123\"}\n"},
        {[&](RuleWriter& out) { out.AddComponentQuestion(ComponentQuestion::Index); },
         {1, 0, 0, 0},
         "DOLLARNAME \"\\x01\\x00\\x00\\x00\"\n"},
        {[&](RuleWriter& out) { out.AddText(Opcode::FloatConstant, "-1.50"); },
         {'-', '1', '.', '5', '0', 0},
         "FLOAT_CONSTANT \"-1.50\"\n"},
    };
    for (const auto& c : cases) {
        RuleWriter writer;
        c.write(writer);
        const Bytes code = writer.Take().value();
        const ByteView data = RuleReader(code).Next().value().data;
        EXPECT_EQ(Bytes(data.begin(), data.end()), c.data) << c.dump;
        EXPECT_EQ(DumpRule(code, RuleForm::Compiled), c.dump);
    }
    EXPECT_EQ(ReadObjectSteps(cases[0].data), steps);
}

Bytes Code(std::initializer_list<Opcode> opcodes) {
    RuleWriter writer;
    for (Opcode opcode : opcodes) writer.Add(opcode, opcode == Opcode::MapName ? Bytes{0, 0} : Bytes{});
    return writer.Take().value();
}

TEST(RuleCode, SkipsWholeExpressions) {
    using enum Opcode;
    // Operators come before their operands. If is followed by a condition, here EqOp with two
    // TypeName, then by None and by AddOp with its two operands. Lists of arguments nest to the
    // left, so three arguments need two MapParameterList in front.
    const Bytes cases[] = {
        Code({None}),
        Code({If, EqOp, TypeName, TypeName, None, AddOp, None, None}),
        Code({JExit, None, None, None, None}),
        Code({GetXmlErrorMsg, FloatConstant}),
        // Three arguments; the second is a call of its own.
        Code({MapName, MapParameterList, MapParameterList, MapParameter, None, MapParameter, MapName, MapParameter, Abs,
              TypeName, MapParameter, None}),
        Code({ExternalFunc, FloatConstant}),
    };
    for (Bytes code : cases) {
        const size_t size = code.size();
        code.insert(code.end(), {0x1F, 0x01, 0, 0});
        RuleReader reader(code);
        EXPECT_TRUE(reader.SkipExpression());
        EXPECT_EQ(reader.Position(), size);

        // Each case ends in an empty record, so one byte less cuts the length field of its header.
        RuleReader cut(ByteView(code).first(size - 1));
        EXPECT_FALSE(cut.SkipExpression());
        EXPECT_TRUE(cut.Damaged());
    }
}

TEST(RuleCode, WriterRefusesWhatDoesNotFit) {
    RuleWriter longText;
    // 0x8000 UTF-16 units are 0x10000 bytes, one more than a two-byte length can express.
    longText.AddText(Opcode::StringLiteral, std::u16string(0x8000, u'x'));
    EXPECT_EQ(longText.Take(), std::nullopt);

    RuleWriter longRule;
    const size_t rule = longRule.Begin(Opcode::StartOfRule);
    // An empty record takes four bytes. Rounding down leaves at most three bytes of kMaxSize
    // unused, so the frame's own header takes the code over the limit.
    for (size_t i = 0; i < RuleWriter::kMaxSize / 4; ++i) longRule.Add(Opcode::AddOp);
    longRule.End(rule);
    EXPECT_FALSE(longRule.Ok());

    RuleWriter noType;
    noType.AddObject(std::vector<ObjectStep>{{0xFFFD}});
    EXPECT_FALSE(noType.Ok());
}

TEST(RuleCode, OtherMachinesHaveTheNumbersReversed) {
    RuleWriter writer;
    const size_t frame = writer.Begin(Opcode::StartOfRule);
    const std::vector<ObjectStep> steps = {{0x0102, Pick::Last}, {3}};
    const uint16_t map = 0x0405;
    writer.AddObject(steps);
    writer.AddWords(Opcode::MapName, {&map, 1});
    writer.AddComponentQuestion(ComponentQuestion::Index);
    writer.AddText(Opcode::FloatConstant, "12");
    writer.End(frame);
    Bytes code = writer.Take().value();
    ASSERT_TRUE(ReverseRuleCode(code));
    // Opcodes, lengths, type and map numbers swap two bytes and the component question four, while
    // text stays as it is. The frame's 31 is the sum of 10, 6, 8 and 7 bytes.
    EXPECT_EQ(code, (Bytes{1, 2, 0, 31,   1, 5, 0, 6, 1, 2, 0xFF, 0xFF, 0, 3, 1,   0x47, 0, 2,
                           4, 5, 1, 0x46, 0, 4, 0, 0, 0, 1, 1,    10,   0, 3, '1', '2',  0}));
    EXPECT_FALSE(ReverseRuleCode(std::span(code).first(7)));
}

TEST(RuleCode, DamagedCodeIsNoticed) {
    for (size_t size = 1; size < kEqualsOne.size(); ++size) {
        const ByteView cut = ByteView(kEqualsOne).first(size);
        EXPECT_EQ(OpenRule(cut), std::nullopt) << size;
        EXPECT_TRUE(DumpRule(cut, RuleForm::Compiled).ends_with("(the rest is damaged)\n"));
    }
    EXPECT_EQ(ReadObjectSteps(Bytes{0xFF, 0xFF}), std::nullopt);        // an index of nothing
    EXPECT_EQ(ReadObjectSteps(Bytes{1, 0, 0xFD, 0xFF}), std::nullopt);  // its number is missing
    EXPECT_EQ(ReadObjectSteps(Bytes{1, 0, 2}), std::nullopt);
    EXPECT_FALSE(ReadStringLiteral(Bytes{1, 1, 1, 'x'}));  // no zero at the end
    EXPECT_FALSE(ReadStringLiteral(Bytes{0}));
    EXPECT_FALSE(ReadLiteralSeries(Bytes{0xFF, 0xFF, 0, 1, 1, 'x', 0}));  // fewer members than counted
    EXPECT_FALSE(ReadLiteralSeries(Bytes{0, 1, 0x7F, 0xFF, 1, 'x'}));

    // Records that hold each other deeper than anyone would write.
    Bytes nested;
    // Every header announces what remains up to 0xFFFC, so all records end at the same byte and
    // each holds the next, 16,381 levels deep.
    for (uint16_t length = 0xFFF8; length > 4; length = static_cast<uint16_t>(length - 4)) {
        AppendLe(nested, uint16_t{258});
        AppendLe(nested, static_cast<uint16_t>(length));
    }
    nested.resize(0xFFFC);
    // Two spaces of indent a level would add up to some 268 million characters, so this holds only
    // if the dump limits its depth.
    EXPECT_LT(DumpRule(nested, RuleForm::Parsed).size(), size_t{100'000});
}

}  // namespace
}  // namespace weft
