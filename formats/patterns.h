// The text patterns in which people write how dates and numbers look:
//
//   {CCYY-MM-DD} {HH24:MM[:SS]}        a date, a blank, a time whose seconds may be missing
//   {L-+1#[',']###'.'2##2}             a leading sign, groups of three that may be parted by commas, two decimals
//
// Rules, type-tree scripts and designers use them; type trees and compiled maps keep what they say as presentations
// (presentations.h). Texts are UTF-8.
//
// Dates. CCYY YY, MONTH MON MM M, DDD DD D, DAY DY, Q, WW W, EEYY EY (Japanese eras), HH24 H24 HH12 H12, MM M behind an
// hour, SS S, 0-3 behind seconds (a fraction of 0 to 3 digits), AM/PM, ZZZ, +/-ZZZZ, +/-ZZ:ZZ. "[" makes the next field
// optional, with the text before it. What is no letter and no digit stands for itself; <NL> and its like and <<41>> (a
// byte) for the rest. Braces part date and time; the text between them may hold letters.
//
// Numbers. Least integer digits, "#", thousands separator, "###", most integer digits, decimal separator, least
// fraction digits, "##", most fraction digits; or "V" and the number of implied decimal places in place of the
// fraction. Separators stand in apostrophes. Brackets around the thousands separator, or around the whole fraction,
// make it optional. L and T choose leading or trailing signs: + and - and, for zero, Z, each with a text in apostrophes
// where it is not the sign itself.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/bytes.h"

namespace weft {

/// The presentation without its closing zero, as type trees keep it. Null for a text that is no pattern.
std::optional<std::vector<uint8_t>> ParseDatePattern(std::string_view text);
/// The text forms of absent and zero values have no place in a pattern and are left out.
std::string DatePatternText(ByteView presentation);

struct NumberSign {
    std::string leading;  ///< empty: none
    std::string trailing;
    bool required = false;  ///< a value without it is no number of this kind
};

struct NumberSeparator {
    std::string text;  ///< empty: none
    bool required = false;
};

/// Counts of digits are 0 where there is no limit.
struct NumberPattern {
    NumberSign plus, minus, zero;
    NumberSeparator thousands, decimal;
    uint8_t impliedPlaces = 0;
    uint8_t minIntDigits = 0, maxIntDigits = 0;
    uint8_t minFracDigits = 0, maxFracDigits = 0;
};

/// Null for a text that is no pattern. An empty text is one without signs and separators.
std::optional<NumberPattern> ParseNumberPattern(std::string_view text);
std::string NumberPatternText(const NumberPattern& pattern);

/// The signs and separators as a presentation without its closing zero. Their texts are taken as they are: convert them
/// to the character set of the values first.
std::vector<uint8_t> NumberPresentation(const NumberPattern& pattern);

}  // namespace weft
