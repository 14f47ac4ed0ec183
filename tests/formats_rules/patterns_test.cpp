#include "formats/patterns.h"

#include <gtest/gtest.h>

namespace weft {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint8_t kText = 0x80, kOptional = 0x40;

TEST(DatePatterns, TextAndPresentation) {
    const struct {
        std::string_view text;
        Bytes presentation;
        std::string_view written;  // where it differs from the text
    } cases[] = {
        {"", {}},
        {"{CCYYMMDD}", {2, 6, 9}},
        {"MM:SS", {15, kText + 1, ':', 17}, "{MM:SS}"},
        {"{M/DD}", {7, kText + 1, '/', 9}},
        {"hh24:mm", {13, kText + 1, ':', 15}, "{HH24:MM}"},
        {"[MM]", {70}, "{[MM]}"},
        {"{CCYYMMDD} {HH24MMSS}", {2, 6, 9, 29, kText + 1, ' ', 13, 15, 17}},
        {"{CCYY-MM-DD}T{HH24:MM:SS[.0-3][+/-ZZ:ZZ]}",
         {2,
          kText + 1,
          '-',
          6,
          kText + 1,
          '-',
          9,
          29,
          kText + 1,
          'T',
          13,
          kText + 1,
          ':',
          15,
          kText + 1,
          ':',
          17,
          kText + kOptional + 1,
          '.',
          19 + kOptional,
          0,
          3,
          32 + kOptional}},
        {"{DDMONCCYY}[ {H12:MM AM/PM}]",
         {9, 5, 2, 29 + kOptional, kText + kOptional + 1, ' ', 12 + kOptional, kText + 1, ':', 15, kText + 1, ' ', 20}},
        {"{YY}[T]{SS}", {3, 29 + kOptional, kText + kOptional + 1, 'T', 17 + kOptional}, "{YY}[T{SS}]"},
        {"{DAY, DY DDD D MONTH EEYY EY Q WW W YY}",
         {23,        kText + 2, ',', ' ',       24,        kText + 1, ' ',       8,         kText + 1, ' ',       10,
          kText + 1, ' ',       4,   kText + 1, ' ',       27,        kText + 1, ' ',       28,        kText + 1, ' ',
          25,        kText + 1, ' ', 31,        kText + 1, ' ',       26,        kText + 1, ' ',       3}},
        {"{CCYY\xE5\xB9\xB4MM}", {2, kText + 3, 0xE5, 0xB9, 0xB4, 6}},
        {"{YY<<41>><NL><XYZ>DD}", {}, "no pattern"},  // "<XYZ" is text up to the X, which no field begins with
        {"{YY<<41>><nl>DD}", {3, kText + 3, 'A', '\r', '\n', 9}, "{YY<<41>><<0D>><<0A>>DD}"},
    };
    for (const auto& c : cases) {
        const auto parsed = ParseDatePattern(c.text);
        if (c.written == "no pattern") {
            EXPECT_FALSE(parsed) << c.text;
            continue;
        }
        EXPECT_EQ(parsed, c.presentation) << c.text;
        EXPECT_EQ(DatePatternText(c.presentation), c.written.empty() ? c.text : c.written);
    }
}

TEST(DatePatterns, LongTextTakesTwoElements) {
    const auto pattern = [](size_t size) { return "{YY" + std::string(size, '-') + "DD}"; };
    const Bytes longest = ParseDatePattern(pattern(119)).value();
    EXPECT_EQ(longest.size(), 1u + 1 + 63 + 1 + 56 + 1);
    EXPECT_EQ(longest[1], kText + 63);
    EXPECT_EQ(DatePatternText(longest), pattern(119));
    EXPECT_FALSE(ParseDatePattern(pattern(120)));
}

TEST(DatePatterns, WrongTextsAreRefused) {
    for (std::string_view text : {"]", "MM]", "{MM", "{{MM}}", "{}", "/MM", "X", "HH24:HH24", "HH24:MM:MM", "DD0-3",
                                  "HH24:MM:SS.3", "SS.0-10", "SSS", "+DD", "CCY", "{YY} {-DD}"})
        EXPECT_FALSE(ParseDatePattern(text)) << text;
}

TEST(DatePatterns, DamagedPresentationsEnd) {
    for (const Bytes& damaged : {Bytes{2, kText + 5, 'x'}, Bytes{2, 19}, Bytes{2, 63}, Bytes{2, 0, 3}})
        EXPECT_EQ(DatePatternText(damaged), "{CCYY}");
}

TEST(NumberPatterns, TextAndPresentation) {
    const struct {
        std::string_view text;
        std::array<uint8_t, 4> digits;  // least and most of integer and fraction
        Bytes presentation;
        std::string_view written;
    } cases[] = {
        {"{####}", {0, 0, 0, 0}, {}},
        {"", {0, 0, 0, 0}, {}, "{####}"},
        {"{####'.'2##2}", {0, 0, 2, 2}, {15, 1, '.'}},
        {"{L-1#[',']###9['.'##4]}", {1, 9, 0, 4}, {3, 5, 1, '-', 7, 1, ',', 14, 1, '.'}},
        {"#'.'###','##", {0, 0, 0, 0}, {8, 1, '.', 15, 1, ','}, "{#'.'###','##}"},
        {"{####V2}", {0, 0, 0, 0}, {20, 2}},
        {"{L-'('[+]####T-')'}", {0, 0, 0, 0}, {3, 5, 1, '(', 6, 1, '+', 22, 26, 1, ')'}},
        {"{####T[-'CR'][+'DB'][Z'/'//']}", {0, 0, 0, 0}, {24, 2, 'C', 'R', 25, 2, 'D', 'B', 23, 2, '\'', '/'}},
    };
    for (const auto& c : cases) {
        const auto pattern = ParseNumberPattern(c.text);
        ASSERT_TRUE(pattern) << c.text;
        const std::array<uint8_t, 4> digits = {pattern->minIntDigits, pattern->maxIntDigits, pattern->minFracDigits,
                                               pattern->maxFracDigits};
        EXPECT_EQ(digits, c.digits) << c.text;
        EXPECT_EQ(NumberPresentation(*pattern), c.presentation) << c.text;
        EXPECT_EQ(NumberPatternText(*pattern), c.written.empty() ? c.text : c.written);
    }
}

TEST(NumberPatterns, WrongTextsAreRefused) {
    for (std::string_view text : {"{", "}", "{}", "##", "####'.'", "####'.", "-####", "#[','###", "[####", "####]",
                                  "####V", "300####", "LZ####", "# ###", "########"})
        EXPECT_FALSE(ParseNumberPattern(text)) << text;
}

}  // namespace
}  // namespace weft
