/*
 * Checks how numbers are read from and written to text, packed digits and binary items. Patterns
 * are parsed, turned into a presentation and decoded into a style, which then drives both scanning
 * and writing. Value makes the operands with the default style, so a broken scanner also upsets
 * the tests of writing and of items. The item tests write a value and read the same bytes back
 * with the same format, which shows both the stored form and what is left of a value that did not
 * fit.
 */
#include <gtest/gtest.h>

#include <string>

#include "engine/values/item_number.h"
#include "engine/values/number_text.h"
#include "engine/values/packed_numbers.h"
#include "engine/values/text_convert.h"
#include "formats/charsets.h"
#include "formats/literals.h"
#include "formats/patterns.h"
#include "tests/support/hex.h"

namespace weft {
namespace {

// Scanning uses the style alone; the digit limits matter when a number is written.
struct Style {
    NumberStyle style;
    DigitLimits limits;
};

// The limits are copied from the pattern because the decoded style is passed on without them.
Style FromPattern(std::string_view text) {
    const std::optional<NumberPattern> pattern = ParseNumberPattern(text);
    EXPECT_TRUE(pattern) << text;
    const TextState state;
    return {DecodeNumberStyle(state, GetCharset(kCharsetAscii), NumberPresentation(*pattern)),
            {.minInteger = pattern->minIntDigits,
             .maxInteger = pattern->maxIntDigits,
             .minFraction = pattern->minFracDigits,
             .maxFraction = pattern->maxFracDigits}};
}

// Takes the value without looking at valid or used, so a mistyped operand does not fail here:
// "12x" would count as 12 and "abc" as 0.
Decimal Value(std::string_view text) {
    return ScanNumber(DefaultNumberStyle(), text).value;
}

// An invalid text can still have a value: "1,23.50" gives 123.5, but used stops at 4, before the
// point, because the last group is short. With V2 the point is implied two digits from the right,
// so "5" is 0.05. A sign that the pattern requires makes "15" invalid, while one in brackets may
// be left out.
TEST(NumberText, Scans) {
    struct Case {
        std::string_view pattern, text, value;
        bool valid;
        size_t used;
    };
    // An empty pattern stands for numbers that no presentation describes.
    const Case cases[] = {
        {"", "-12.50", "-12.5", true, 6},
        {"", "0007", "7", true, 4},
        {"", "", "0", false, 0},
        {"", "abc", "0", false, 0},
        {"", "12x", "12", false, 2},
        {"", "123456789012345678901234567890.5", "123456789012345678901234567890.5", true, 32},
        {"#','###'.'2##2", "1,234.50", "1234.5", true, 8},
        {"#','###'.'2##2", "1234.50", "1234.5", false, 4},
        {"#','###'.'2##2", "1,23.50", "123.5", false, 4},
        {"#','###'.'2##2", "123", "123", false, 3},
        {"#[',']###['.'##]", "1234", "1234", true, 4},
        {"#[',']###['.'##]", "1,234,567", "1234567", true, 9},
        {"#[',']###['.'##]", "-5", "0", false, 0},
        {"####V2", "12345", "123.45", true, 5},
        {"####V2", "5", "0.05", true, 1},
        {"T-####", "15-", "-15", true, 3},
        {"T-####", "-15", "0", false, 0},
        {"L+-####", "+15", "15", true, 3},
        {"L+-####", "15", "15", false, 2},
        {"L[+]-####", "15", "15", true, 2},
    };
    for (const Case& c : cases) {
        const NumberScan scan =
            ScanNumber(c.pattern.empty() ? DefaultNumberStyle() : FromPattern(c.pattern).style, c.text);
        EXPECT_EQ(scan.value.ToText(), c.value) << c.pattern << ' ' << c.text;
        EXPECT_EQ(scan.valid, c.valid) << c.pattern << ' ' << c.text;
        EXPECT_EQ(scan.used, c.used) << c.pattern << ' ' << c.text;
    }

    // The texts for NONE and zero stay set for the scans below, which must go on reading ordinary
    // digits.
    NumberStyle style = DefaultNumberStyle();
    style.noneText = "N/A";
    style.zeroText = "NIL";
    EXPECT_TRUE(ScanNumber(style, "N/A").isNone);
    EXPECT_TRUE(ScanNumber(style, "NIL").valid);
    EXPECT_TRUE(ScanNumber(style, "NIL").value.IsZero());

    // Padding may stand between the sign and the digits. The sign, two blanks and "7.5" make 6
    // characters; the asterisks are left unread.
    const NumberScan padded = ScanNumber(style, "-  7.5**", {.pad = " "});
    EXPECT_EQ(padded.value.ToText(), "-7.5");
    EXPECT_EQ(padded.used, 6u);
    // With "0" as padding the two leading zeros do not count as digits, which leaves 3 of 5.
    const NumberScan zeros = ScanNumber(style, "00120", {.pad = "0"});
    EXPECT_EQ(zeros.integerDigits, 3);
    // The last character of a zoned number holds both a digit and the sign: J is 1 with a minus, {
    // is 0 with a plus.
    EXPECT_EQ(ScanNumber(style, "12J", {.zoned = true}).value.ToText(), "-121");
    EXPECT_EQ(ScanNumber(style, "12{", {.zoned = true}).value.ToText(), "120");
    // 256 nines are too many digits, but 300 leading zeros before a 9 do not count.
    EXPECT_TRUE(ScanNumber(style, std::string(256, '9')).value.IsOverflow());
    EXPECT_EQ(ScanNumber(style, std::string(300, '0') + "9").value.ToText(), "9");
}

TEST(NumberText, Writes) {
    struct Case {
        std::string_view pattern, value, text;
    };
    // Digits beyond the largest fraction are rounded: 1234.5 becomes 1235 and, with at least six
    // digits, "001,235". V2 writes -12.345 as "-1235", without a point. A fraction in brackets is
    // left out for 12, but has its full two digits once there is one, as in "0.50".
    const Case cases[] = {
        {"L-#','###'.'2##2", "1234567.891", "1,234,567.89"},
        {"L-#','###'.'2##2", "-12", "-12.00"},
        {"L-#','###['.'2##2]", "12", "12"},
        {"L-#','###['.'2##2]", ".5", "0.50"},
        {"L-6#','###", "1234.5", "001,235"},
        {"L-####V2", "-12.345", "-1235"},
        {"L+-####", "5", "+5"},
        {"L[+]-####", "5", "5"},
        {"T-'CR'####", "-5", "5CR"},
        {"L-####3", "1234", "TOO LONG"},
        {"####'.'##", "-5.5", "5.5 WITHOUT SIGN"},
    };
    for (const Case& c : cases) {
        const Style style = FromPattern(c.pattern);
        std::string text;
        const NumberFit fit = AppendNumber(style.style, style.limits, Value(c.value), text);
        // The fit replaces the text when the number is too long, but is added to it when the sign
        // is lost, since the digits are still written and worth checking.
        if (fit == NumberFit::TooLong) text = "TOO LONG";
        if (fit == NumberFit::SignLost) text += " WITHOUT SIGN";
        EXPECT_EQ(text, c.text) << c.pattern << ' ' << c.value;
    }
}

// Built from a range and not from a C string, so zero bytes inside are kept.
std::string Bytes(std::string_view hex) {
    const test::Bytes bytes = test::Hex(hex);
    return {bytes.begin(), bytes.end()};
}

// The last half byte of a packed number is its sign, C for plus and D for minus. A letter among
// the digits, or A as the sign, makes the whole value NONE.
TEST(PackedNumbers, Reads) {
    const auto text = [](const std::optional<Decimal>& value) { return value ? value->ToText() : "NONE"; };
    EXPECT_EQ(text(ReadPacked(Bytes("123D"))), "-123");
    EXPECT_EQ(text(ReadPacked(Bytes("000C"))), "0");
    EXPECT_EQ(text(ReadPacked(Bytes("1A2C"))), "NONE");
    EXPECT_EQ(text(ReadPacked(Bytes("123A"))), "NONE");
    EXPECT_EQ(text(ReadPacked("")), "NONE");
    // Well formed but with 400 nines, so this is an overflow and not NONE.
    EXPECT_EQ(text(ReadPacked(std::string(200, '\x99') + "\x0C")), "##########");
    // The F fills the byte that an odd count of digits leaves half empty. It may stand in front
    // or, as in 123F below, at the end.
    EXPECT_EQ(text(ReadBinaryCoded(Bytes("F123"))), "123");
    EXPECT_EQ(text(ReadBinaryCoded(Bytes("1C"))), "NONE");
    EXPECT_EQ(text(ReadZoned("12}", true)), "-120");
    // Lower case passes for the sign character, but only when the second argument allows signs in
    // the last digit.
    EXPECT_EQ(text(ReadZoned("12a", true)), "121");
    EXPECT_EQ(text(ReadZoned("12a", false)), "NONE");
    EXPECT_EQ(text(ReadZoned("1x2", true)), "NONE");
    EXPECT_EQ(BinaryCodedToText(Bytes("123F")), "123");
    EXPECT_EQ(BinaryCodedToText(Bytes("1C")), std::nullopt);
    EXPECT_EQ(TextToBinaryCoded("123"), Bytes("F123"));
    EXPECT_EQ(PackedToText(Bytes("123D")), "123-");
    // A float in text has a point even when it is whole, drops the zero before the point and does
    // not use an exponent.
    EXPECT_EQ(FloatToText(5), "5.0");
    EXPECT_EQ(FloatToText(-0.25), "-.25");
    EXPECT_EQ(FloatToText(0.001), ".001");
    EXPECT_EQ(FloatToText(1e20), "100000000000000000000.0");
}

TEST(PackedNumbers, Bases) {
    EXPECT_EQ(WriteInBase(Value("255"), 16), "FF");
    EXPECT_EQ(WriteInBase(Value("0"), 2), "0");
    // The value is far beyond 64 bits, so the digits cannot come from a machine word.
    EXPECT_EQ(WriteInBase(Value("123456789012345678901234567890"), 36), "BYW97UM9S91DLZ68TSI");
    EXPECT_EQ(WriteInBase(Value("5"), 1), std::nullopt);
    EXPECT_EQ(ReadInBase("ff", 16)->ToText(), "255");
    // G would be 16, one more than the highest digit of base 16. Bases 1 and 37 are refused
    // outright.
    EXPECT_FALSE(ReadInBase("1G", 16));
    EXPECT_FALSE(ReadInBase("11", 37));
}

TypeRecord NumberType(bool binary = false) {
    TypeRecord type;
    type.classes.Set(TypeClass::Item);
    type.classes.Set(TypeClass::Binary, binary);
    type.item.format.Set(ItemFormat::Number);
    type.item.charset = kCharsetAscii;
    return type;
}

struct ItemResult {
    std::string bytes;
    bool fits;
    std::string readBack;
};

// Reads the bytes back even when writing reports that the value did not fit, so the tables can
// show what was stored. A failed read becomes the text "NONE".
ItemResult WriteItem(const TypeRecord& type, const Number& value, ByteView presentation = {}, ByteView pad = {}) {
    const TextState state;
    const NumberFormat format = DecodeNumberFormat(state, type, presentation, pad, false);
    ItemResult result;
    result.fits = IsRight(AppendItemNumber(state, format, value, result.bytes));
    const std::optional<Number> back = ReadItemNumber(state, format, result.bytes);
    result.readBack = back ? back->ToDecimal().ToText() : "NONE";
    return result;
}

TEST(ItemNumber, BinaryIntegers) {
    struct Case {
        std::string_view value;
        uint16_t width;
        bool isSigned, big;
        std::string_view bytes;
        bool fits;
        std::string_view readBack;
    };
    // Too large a value keeps its low bytes: 300 - 256 = 44 in one byte, and -200 + 256 = 56. An
    // unsigned item stores the magnitude of -2 and still counts as fitting. 200 in a signed byte
    // also fits, because its eight bits are enough, yet it reads back as 200 - 256 = -56.
    // Fractions are rounded, 2.5 to 3.
    const Case cases[] = {
        {"300", 1, false, false, "2C", false, "44"},
        {"1234", 2, false, true, "04D2", true, "1234"},
        {"1234", 2, false, false, "D204", true, "1234"},
        {"4294967297", 4, false, false, "01000000", false, "1"},
        {"3000000000", 4, false, false, "005ED0B2", true, "3000000000"},
        {"-2", 2, true, true, "FFFE", true, "-2"},
        {"-2", 2, false, true, "0002", true, "2"},
        {"-200", 1, true, false, "38", false, "56"},
        {"200", 1, true, false, "C8", true, "-56"},
        {"2.5", 1, false, false, "03", true, "3"},
    };
    for (const Case& c : cases) {
        TypeRecord type = NumberType(true);
        type.item.maxSize = c.width;
        type.item.flags.Set(ItemFlag::Signed, c.isSigned);
        type.item.flags.Set(ItemFlag::BigEndian, c.big);
        const ItemResult result = WriteItem(type, Value(c.value));
        EXPECT_EQ(result.bytes, Bytes(c.bytes)) << c.value;
        EXPECT_EQ(result.fits, c.fits) << c.value;
        EXPECT_EQ(result.readBack, c.readBack) << c.value;
    }
}

TEST(ItemNumber, FloatsAndDigits) {
    TypeRecord type = NumberType(true);
    // Assigns the whole set of bits, so flags set earlier do not survive a change of kind.
    type.item.flags.bits = static_cast<uint8_t>(BinaryKind::Float);
    for (const auto& [width, bytes] :
         {std::pair<int, std::string_view>{4, "0000C03F"}, {8, "000000000000F83F"}, {10, "00000000000000C0FF3F"}}) {
        type.item.maxSize = width;
        const ItemResult result = WriteItem(type, Value("1.5"));
        EXPECT_EQ(result.bytes, Bytes(bytes));
        EXPECT_EQ(result.readBack, "1.5");
        EXPECT_EQ(WriteItem(type, Value("-0.25")).readBack, "-0.25");
        // 11.7 has no exact binary form; it must still come back as the short decimal at each
        // width.
        EXPECT_EQ(WriteItem(type, Value("11.7")).readBack, "11.7");
        EXPECT_EQ(WriteItem(type, Value("0")).readBack, "0");
        EXPECT_FALSE(WriteItem(type, Divide(Value("1"), Value("0"))).fits);
        // 10^50 is beyond a four-byte float, whose largest value is about 3.4 x 10^38.
        EXPECT_EQ(WriteItem(type, Value("1" + std::string(50, '0'))).fits, width != 4);
    }

    type.item.flags.bits = static_cast<uint8_t>(BinaryKind::Packed);
    type.item.format.Set(ItemFormat::PlusC);
    type.item.format.Set(ItemFormat::MinusD);
    // Three bytes have six half bytes: five digits and the sign. With two implied places -12.345
    // is rounded to -12.35 and stored as 01235D.
    type.item.maxSize = 3;
    type.item.minFracDigits = type.item.maxFracDigits = 2;
    ItemResult result = WriteItem(type, Value("-12.345"));
    EXPECT_EQ(result.bytes, Bytes("01235D"));
    EXPECT_EQ(result.readBack, "-12.35");
    // Without a minus sign to write, -12.34 does not fit, but -0.001 does: it is rounded to zero
    // and needs no sign.
    type.item.format.Clear(ItemFormat::MinusD);
    EXPECT_FALSE(WriteItem(type, Value("-12.34")).fits);
    EXPECT_TRUE(WriteItem(type, Value("-0.001")).fits);
    // Two bytes leave room for three digits, so five do not fit and the item is filled with # to
    // its size.
    type.item.maxSize = 2;
    type.item.minFracDigits = type.item.maxFracDigits = 0;
    result = WriteItem(type, Value("12345"));
    EXPECT_EQ(result.bytes, "##");
    EXPECT_FALSE(result.fits);

    // The size is still two bytes, but there is no sign half byte now, so they hold four digits
    // and no negative number.
    type.item.flags.bits = static_cast<uint8_t>(BinaryKind::BinaryCoded);
    result = WriteItem(type, Value("7"));
    EXPECT_EQ(result.bytes, Bytes("0007"));
    EXPECT_EQ(result.readBack, "7");
    EXPECT_FALSE(WriteItem(type, Value("-7")).fits);
}

TEST(ItemNumber, TextsWithPadding) {
    TypeRecord type = NumberType();
    type.item.padFlags.Set(PadFlag::Padded);
    type.item.padFlags.Set(PadFlag::OnTheLeft);
    type.item.paddedSize = 6;
    const auto pad = [](char c) { return WritePadText(AsBytes({&c, 1})); };

    // Zeros go between the sign and the digits, which keeps the text a number.
    ItemResult result = WriteItem(type, Value("-12"), {}, pad('0'));
    EXPECT_EQ(result.bytes, "-00012");
    EXPECT_EQ(result.readBack, "-12");
    result = WriteItem(type, Value("1234567"), {}, pad(' '));
    EXPECT_EQ(result.bytes, "######");
    EXPECT_FALSE(result.fits);
    // With Fill the blanks go outside the sign.
    type.item.padFlags.Set(PadFlag::Fill);
    EXPECT_EQ(WriteItem(type, Value("-12"), {}, pad(' ')).bytes, "   -12");
    type.item.padFlags.Clear(PadFlag::OnTheLeft);
    EXPECT_EQ(WriteItem(type, Value("-12"), {}, pad(' ')).bytes, "-12   ");

    type = NumberType();
    type.item.flags.Set(ItemFlag::Zoned);
    // A zoned item has no place for a minus unless it is also signed.
    EXPECT_FALSE(WriteItem(type, Value("-5")).fits);
    type.item.flags.Set(ItemFlag::Signed);
    // N is 5 and a minus in one character; a signed 120 ends in { for 0 and a plus.
    EXPECT_EQ(WriteItem(type, Value("-5")).bytes, "N");
    EXPECT_EQ(WriteItem(type, Value("120")).bytes, "12{");
    EXPECT_EQ(WriteItem(type, Value("120")).readBack, "120");
}

TEST(ItemNumber, OtherCharacterSets) {
    const TextState state;
    TypeRecord latin = NumberType();
    latin.item.charset = kCharsetLatin1;
    const ItemResult blanks = WriteItem(latin, Value("1234567"), NumberPresentation(*ParseNumberPattern("#'\xA0'###")));
    // The literal is split because a hex escape takes in the digits that follow it.
    EXPECT_EQ(blanks.bytes,
              "1\xA0"
              "234\xA0"
              "567");
    EXPECT_EQ(blanks.readBack, "1234567");
    for (const CharsetCode charset : {kCharsetEbcdic, kCharsetUtf16Be, kCharsetUtf16Le, kCharsetShiftJis,
                                      kCharsetKorvaneKanji, kCharsetCiiKanji, kCharsetJis, kConverterUtf16Le}) {
        TypeRecord type = NumberType();
        type.item.charset = charset;
        NumberPattern pattern = *ParseNumberPattern("L-#','###'.'2##2");
        const Charset& set = GetCharset(charset);
        // The presentation holds bytes in the item's own character set, so the sign and separators
        // are encoded before it is made.
        for (std::string* text : {&pattern.minus.leading, &pattern.thousands.text, &pattern.decimal.text}) {
            *text = EncodeAscii(set, *text);
        }
        const ItemResult result = WriteItem(type, Value("-1234.5"), NumberPresentation(pattern));
        // One digit after the point although the pattern asks for two: WriteItem takes its digit
        // limits from the type, which sets none here.
        EXPECT_EQ(result.bytes, EncodeAscii(set, "-1,234.5")) << int{charset};
        EXPECT_EQ(result.readBack, "-1234.5") << int{charset};
    }
}

TEST(ItemNumber, Comparison) {
    struct Case {
        Number a, b;
        int order;
    };
    // 3.4 as a decimal equals 3.4 as a double, though the double is not exact. 1e300 and -1e-300
    // are outside the range of a decimal and must still be ordered correctly.
    const Case cases[] = {
        {Value("3"), Number(3.4), -1},   {Value("3.4"), Number(3.4), 0},   {Number(3.4), Number(3.4000001), -1},
        {Value("5"), Number(1e300), -1}, {Value("0"), Number(-1e-300), 1},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(CompareNumbers(c.a, c.b), c.order) << c.a.ToDouble() << ' ' << c.b.ToDouble();
        // Swapping the sides must turn the order round, whichever side holds the double.
        EXPECT_EQ(CompareNumbers(c.b, c.a), -c.order) << c.b.ToDouble() << ' ' << c.a.ToDouble();
    }
}

}  // namespace
}  // namespace weft
