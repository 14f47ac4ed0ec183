/*
 * Checks decimal arithmetic, rounding and conversions against expected texts and values. Of builds
 * operands from digits and a scale without passing through a double, so they are exact, and
 * comparing through ToText also pins trailing zeros, the sign of zero and the look of an overflow.
 * The tables hold chosen edge cases. The last test takes random operands instead and works out
 * each result twice, once directly and once by way of a number too long for a machine word.
 */
#include "engine/values/decimal.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

namespace weft {
namespace {

/// "12.50" as written, trailing zeros kept.
Decimal Of(std::string_view text) {
    // The sign has to go before the loop, which turns whatever is not a point into a digit.
    const bool negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    std::vector<uint8_t> digits;
    int scale = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '.') {
            // Counts the characters after the point: in "12.50" the point is at 2 of 5, so the
            // scale is 5 - 2 - 1 = 2.
            scale = static_cast<int>(text.size() - at - 1);
        } else {
            digits.push_back(text[at] - '0');
        }
    }
    return Decimal::FromDigits(digits, scale, negative);
}

std::string Sevens(int count) {
    return std::string(count, '7');
}

TEST(Decimal, Arithmetic) {
    struct Case {
        std::string a;
        char operation;
        std::string b, result;
    };
    // 1 / 3 ends at ten places, yet 1.23456789012345 / 2 keeps fourteen and 1 / 10^20 keeps
    // twenty. A remainder takes the sign of its dividend. 99999999998 / 99999999999 would round to
    // 1 at ten places, and a remainder taken from that quotient would be -1. Two numbers of 255
    // sevens add up to 256 digits, which is an overflow and shows as # signs.
    const Case cases[] = {
        {"0.1", '+', "0.2", "0.3"},
        {"1.50", '+', "1.50", "3"},
        {"5", '-', "5", "0"},
        {"-5", '+', "5", "0"},
        {"3", '-', "5.25", "-2.25"},
        {"-3", '-', "-5.25", "2.25"},
        {"12.25", '*', "3", "36.75"},
        {"-0.5", '*', "0.5", "-0.25"},
        {"999999999999999999", '+', "1", "1000000000000000000"},
        {"1000000000000000000", '-', "1", "999999999999999999"},
        {"999999999999999999", '*', "999999999999999999", "999999999999999998000000000000000001"},
        {"123456789012345678901234567890", '+', "0.1", "123456789012345678901234567890.1"},
        {"100000000000000000000", '-', "99999999999999999999.5", "0.5"},
        {"1", '/', "3", "0.3333333333"},
        {"2", '/', "3", "0.6666666667"},
        {"-10", '/', "4", "-2.5"},
        {"1.23456789012345", '/', "2", "0.61728394506173"},
        {"1", '/', "100000000000000000000", "0.00000000000000000001"},
        {"123456789012345678901234567890", '/', "10", "12345678901234567890123456789"},
        {"7", '/', "0", "##########"},
        {"7", '%', "2", "1"},
        {"-7", '%', "2", "-1"},
        {"7.5", '%', "2", "1.5"},
        {"99999999998", '%', "99999999999", "99999999998"},
        {"123456789012345678901234567890", '%', "1000000007", "197434842"},
        {Sevens(255), '+', Sevens(255), "##########"},
        {Sevens(254), '-', "7", Sevens(253) + "0"},
        {Sevens(130), '*', Sevens(130), "##########"},
        {"1", '+', "0." + std::string(254, '0') + "1", "##########"},
    };
    for (const Case& c : cases) {
        const Decimal a = Of(c.a), b = Of(c.b);
        // Whatever is not one of the four tested signs falls through to Remainder, so a new
        // operation needs its own arm before the last.
        const Decimal result = c.operation == '+'   ? Add(a, b)
                               : c.operation == '-' ? Subtract(a, b)
                               : c.operation == '*' ? Multiply(a, b)
                               : c.operation == '/' ? Divide(a, b)
                                                    : Remainder(a, b);
        EXPECT_EQ(result.ToText(), c.result) << c.a << ' ' << c.operation << ' ' << c.b;
    }
}

TEST(Decimal, OperandsThatAreNone) {
    // A null pointer stands for NONE as an operand, which is not the same as this zero.
    const Decimal four = Of("4"), zero;
    const auto text = [](const std::optional<Decimal>& value) { return value ? value->ToText() : "NONE"; };
    EXPECT_EQ(text(Calculate(Arithmetic::Add, nullptr, &four)), "4");
    EXPECT_EQ(text(Calculate(Arithmetic::Add, &four, nullptr)), "4");
    // NONE plus 4 is 4, but NONE plus zero stays NONE instead of becoming 0.
    EXPECT_EQ(text(Calculate(Arithmetic::Add, nullptr, &zero)), "NONE");
    EXPECT_EQ(text(Calculate(Arithmetic::Subtract, nullptr, &four)), "-4");
    EXPECT_EQ(text(Calculate(Arithmetic::Subtract, nullptr, nullptr)), "NONE");
    // One NONE factor makes the product 0; two make it NONE.
    EXPECT_EQ(text(Calculate(Arithmetic::Multiply, &four, nullptr)), "0");
    EXPECT_EQ(text(Calculate(Arithmetic::Multiply, nullptr, nullptr)), "NONE");
    EXPECT_EQ(text(Calculate(Arithmetic::Divide, nullptr, &four)), "0");
    EXPECT_EQ(text(Calculate(Arithmetic::Negate, &zero)), "0");
    EXPECT_EQ(text(Calculate(Arithmetic::Absolute, &four)), "4");

    // Divided by NONE a value counts as zero in later sums; divided by zero it stays an overflow.
    const std::optional<Decimal> byNone = Calculate(Arithmetic::Divide, &four, nullptr);
    // Both divisions report an overflow, so the sums below are what tells them apart.
    EXPECT_TRUE(byNone->IsOverflow());
    EXPECT_EQ(Add(Of("5"), *byNone).ToText(), "5");
    EXPECT_TRUE(Add(Of("5"), Divide(four, zero)).IsOverflow());
}

TEST(Decimal, Rounding) {
    struct Case {
        std::string value;
        int places;
        std::string rounded, truncated;
    };
    // Round goes by the first dropped digit alone, so 0.45 gives 0 and is not first raised to 0.5.
    // Halves go away from zero (-12.345 to -12.35), while Truncate goes towards it. A result of
    // zero loses its minus sign, and asking for more places than there are adds no zeros.
    const Case cases[] = {
        {"-0.3", 0, "0", "0"},
        {"0.5", 0, "1", "0"},
        {"0.45", 0, "0", "0"},
        {"9.96", 1, "10", "9.9"},
        {"-12.345", 2, "-12.35", "-12.34"},
        {"1.5", 4, "1.5", "1.5"},
        {"0.000000000000000000009", 2, "0", "0"},
        {"99999999999999999999.95", 1, "100000000000000000000", "99999999999999999999.9"},
        {"12345678901234567890.44", 1, "12345678901234567890.4", "12345678901234567890.4"},
    };
    for (const Case& c : cases) {
        // Round and Truncate change the object in place, so each needs its own copy.
        Decimal rounded = Of(c.value), truncated = rounded;
        rounded.Round(c.places);
        truncated.Truncate(c.places);
        EXPECT_EQ(rounded.ToText(), c.rounded) << c.value;
        EXPECT_EQ(truncated.ToText(), c.truncated) << c.value;
    }
    Decimal padded = Of("7.5");
    padded.PadFraction(3);
    EXPECT_EQ(padded.ToText(), "7.500");
    // 300 places would take 301 digits, so the padding stops at the digit limit.
    padded.PadFraction(300);
    EXPECT_EQ(padded.DigitCount(), Decimal::kMaxDigits);
    Decimal zero;
    zero.PadFraction(2);
    EXPECT_EQ(zero.ToText(), "0.00");
    EXPECT_TRUE(zero.IsZero());
}

TEST(Decimal, Doubles) {
    EXPECT_EQ(Decimal::FromDouble(0.001).ToText(), "0.001");
    EXPECT_EQ(Decimal::FromDouble(-1234.5).ToText(), "-1234.5");
    // 1e122 is a 1 with 122 zeros. Further out both ends overflow: 1e-300 does not become zero.
    EXPECT_EQ(Decimal::FromDouble(1e122).DigitCount(), 123);
    EXPECT_TRUE(Decimal::FromDouble(1e128).IsOverflow());
    EXPECT_TRUE(Decimal::FromDouble(1e-300).IsOverflow());
    EXPECT_EQ(Of("-12.25").ToDouble(), -12.25);
    EXPECT_EQ(Of("0.1").ToDouble(), 0.1);
    EXPECT_EQ(Of("123456789012345678901234.5").ToDouble(), 123456789012345678901234.5);
    // The result is above 2^32, so it needs the full 64 bits.
    EXPECT_EQ(Of("4294967297.5").RoundedMagnitude().magnitude, 4294967298u);
    EXPECT_EQ(Of("-12.00").ToInteger(), -12);
    EXPECT_EQ(Of("1.5").ToInteger(), std::nullopt);
    // This is 2^63, one more than a signed 64-bit integer can hold.
    EXPECT_EQ(Of("9223372036854775808").ToInteger(), std::nullopt);
    // 2^64 + 1 wraps round to 1, and exact is what tells that from a real 1.
    EXPECT_FALSE(Of("18446744073709551617").RoundedMagnitude().exact);
    EXPECT_EQ(Of("18446744073709551617").RoundedMagnitude().magnitude, 1u);
}

/// What words compute must be what digits compute: adding a large number and taking it away again forces the latter.
TEST(Decimal, ShortAndLongFormsAgree) {
    // The fixed seed gives the same sequence on each run, so a failure can be repeated.
    std::mt19937_64 random(7);
    const Decimal large = Of("1" + std::string(60, '0'));
    const auto next = [&] {
        // The shift of 5 to 44 bits varies the length and leaves at most 59 bits, so the cast
        // cannot turn a value negative. The remainder checks below rely on that.
        return Decimal::FromInteger(static_cast<int64_t>(random() >> (random() % 40 + 5)), random() % 9);
    };
    for (int round = 0; round < 20'000; ++round) {
        const Decimal a = next(), b = next();
        // (large + a) + b - large must equal a + b.
        ASSERT_EQ(Add(a, b).ToText(), Subtract(Add(Add(large, a), b), large).ToText());
        const Decimal difference = Subtract(a, b);
        ASSERT_EQ(difference.ToText(), Subtract(Subtract(Add(large, a), b), large).ToText());
        ASSERT_EQ(Compare(a, b), difference.IsZero() ? 0 : difference.IsNegative() ? -1 : 1);
        ASSERT_EQ(Compare(Add(large, a), Add(large, b)), Compare(a, b));
        // (large + a) x b - large x b leaves a x b.
        ASSERT_EQ(Multiply(a, b).ToText(), Subtract(Multiply(Add(large, a), b), Multiply(large, b)).ToText());
        if (b.IsZero()) continue;
        // a = quotient x b + remainder, with the quotient from digits.
        const Decimal rest = Remainder(a, b);
        // Neither operand is negative, so the remainder has to be smaller than b.
        ASSERT_EQ(Compare(rest, b), -1);
        ASSERT_TRUE(Remainder(Subtract(a, rest), b).IsZero());
        // Adding large x b keeps the dividend a multiple of b but makes it too long for a word.
        ASSERT_TRUE(Remainder(Add(Multiply(large, b), Subtract(a, rest)), b).IsZero());
    }
}

}  // namespace
}  // namespace weft
