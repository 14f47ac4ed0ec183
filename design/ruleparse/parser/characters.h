// How the rule language sees a text: full-width forms of ASCII characters count as these, and every other character
// above 128 is one more letter for names.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace weft::ruleparse {

inline constexpr char16_t kOtherLetter = 128;

/// One character class a unit; the texts of tokens are cut out of the text itself.
std::u16string ClassesOf(std::u16string_view text);

constexpr bool IsDigit(char16_t c) {
    return c >= '0' && c <= '9';
}
constexpr bool IsLetter(char16_t c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}
constexpr bool IsNameCharacter(char16_t c) {
    return IsLetter(c) || IsDigit(c) || c == kOtherLetter ||
           (c != 0 && std::u16string_view(u".#%';?\\_~`").find(c) != std::u16string_view::npos);
}

enum class WordKind : uint8_t { None, Name, Integer, Float, Hexadecimal };

struct Word {
    WordKind kind = WordKind::None;
    size_t length = 0;
};

/// The name or number that begins at this place.
Word ReadWord(std::u16string_view classes, size_t at);

/// A number as the text has it, in ASCII characters.
std::u16string PlainNumber(std::u16string_view number);

/// The token number of a keyword, without regard to case; 0 when it is none.
uint16_t FindKeyword(std::u16string_view word);

/// ANY, NONE, WHERE, TRUE, FALSE, IN and COMPONENT are no names.
bool IsReservedToken(int token);

}  // namespace weft::ruleparse
