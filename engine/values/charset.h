// Character sets as the engine sees them: where characters begin and end, and what kind of character each is.
//
// Look a set up once an item, then work on whole texts:
//
//   const Charset& set = texts.Set(item.charset);
//   if (CountCharacters(set, data) > item.maxChars) ...
//
// Codes 0 to 11 are the engine's own sets: their classes and comparisons come from tables. Codes from 12 up name an ICU
// converter and follow Unicode. Single-byte sets, UTF-8, UTF-16 and UTF-32 are read without a converter either way.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/values/byte_set.h"
#include "formats/charsets.h"

namespace weft {

/// How bytes make characters.
enum class CharForm : uint8_t {
    Unknown,  // the code names no set that can be opened
    Byte,     // every byte is a character
    Utf8,
    Utf16Be,
    Utf16Le,
    Utf32Be,
    Utf32Le,
    MultiByte,  // the first byte tells how many belong to it
    Shifted,    // shift codes switch between one and two bytes a character
    Converter,  // only a converter can tell
};

/// Classes of a character; one character may have several.
enum CharClass : uint8_t {
    kLetter = 0x01,
    kUpper = 0x02,
    kLower = 0x04,
    kDigit = 0x08,
    kGraphic = 0x10,  // printable, the space included
    kWhite = 0x20,
    kWord = 0x40,  // letters, digits, "-", "." and "_"
};

struct Charset {
    static constexpr char16_t kNoCharacter = 0xFFFF;

    CharsetCode code = kCharsetNative;
    CharForm form = CharForm::Unknown;
    bool builtIn = false;     // codes 0 to 11
    bool ebcdic = false;      // letters, digits and blanks stand where EBCDIC has them
    bool plainAscii = false;  // a byte below 0x80 in a character's place is that ASCII character
    uint8_t unit = 1;         // bytes of which characters are made: 2 in UTF-16, 4 in UTF-32
    uint8_t width = 0;        // bytes of every character; 0 where they differ

    /// The set's own bytes for characters that syntax and numbers need. In UTF-16 and UTF-32 the unit's low byte.
    uint8_t zero = '0', space = ' ', quote = '"', apostrophe = '\'';

    std::array<uint8_t, 256> classes{};   // CharClass bits of characters of one byte
    std::array<uint8_t, 256> lengths{};   // length of the character that begins with this byte
    std::array<uint8_t, 256> folded{};    // the byte in lower case, also for comparisons that ignore case
    std::array<uint8_t, 256> raised{};    // in upper case; of the engine's own sets
    std::array<char16_t, 256> unicode{};  // characters of one byte; kNoCharacter for all other bytes
    bool longerBeforeDigits = false;      // a digit as second byte tells that four bytes belong together
    std::vector<std::pair<uint16_t, uint8_t>>
        narrow;  // full-width characters and the plain ones that equal them, sorted

    /// An ASCII character in this set; only for sets whose ASCII characters take one byte.
    uint8_t Byte(char ascii) const;
};

/// The set of a code, made at the first call; valid as long as the process. Codes without a converter give
/// CharForm::Unknown. Code 0 is ASCII here: a run's own meaning of 0 is TextState::Set.
const Charset& GetCharset(CharsetCode code);

/// What all texts of one run share, and what matching remembers from one literal to the next. A run owns one, and only
/// the run's thread uses it.
struct TextState {
    CharsetCode native = kCharsetAscii;  // 1, 2, 5 or 6: what code 0 means in this map
    bool substituteCharacters = false;   // characters that a set lacks become its substitute; else they are dropped

    char32_t openQuote = 0;   // the quote that the last opening quote matched, 0 for none
    bool doubleByte = false;  // in a set with shift codes: inside a run of two-byte characters

    /// 0, "mixed" and everything behind it mean the map's own set.
    CharsetCode Resolve(CharsetCode code) const;
    const Charset& Set(CharsetCode code) const { return GetCharset(Resolve(code)); }
};

/// Whether all characters are those of ASCII, in a set that has them at their places.
inline bool IsAscii(std::string_view text) {
    constexpr uint64_t kHighBits = 0x8080808080808080;
    uint64_t bits = 0, word = 0;
    size_t at = 0;
    for (; at + sizeof word <= text.size(); at += sizeof word) {
        std::memcpy(&word, text.data() + at, sizeof word);
        bits |= word;
    }
    for (; at < text.size(); ++at) bits |= static_cast<uint8_t>(text[at]);
    return (bits & kHighBits) == 0;
}

/// Bytes that one character has at the most, shift codes included.
inline constexpr size_t kLongestCharacter = 8;

/// Length of the first character of `text`, with the shift codes around it; 0 for an empty text, never more than the
/// text has. `doubleByte` is the shift state, kept up to date by the call.
size_t FirstCharacter(const Charset& set, std::string_view text, bool& doubleByte);

size_t CountCharacters(const Charset& set, std::string_view text);
/// Bytes of the first `count` characters. `count` becomes smaller when the text has fewer.
size_t BytesOfFirst(const Charset& set, std::string_view text, size_t& count);
/// Bytes of the last `count` characters, in the same way.
size_t BytesOfLast(const Charset& set, std::string_view text, size_t& count);
/// The byte length of each character in order, at most 255 each.
void CharacterLengths(const Charset& set, std::string_view text, std::string& lengths);

/// Whether what bytes mean hangs on those before them, so that a part of a text need not be a text.
inline bool NeedsTextBefore(const Charset& set) {
    return set.form == CharForm::Shifted || set.form == CharForm::Converter;
}
/// Whether a text can be looked at piece by piece: where characters begin shows without those before.
bool CanBeCut(const Charset& set);
/// The piece of such a text without a last character that may go on behind it.
std::string_view WholeCharacters(const Charset& set, std::string_view piece);

/// The first place at or behind `from` where a character begins whose key is in `keys`, or the text's size. The key of
/// a character is its first byte; in UTF-16 and UTF-32 the unit's low byte. `from` is the start of a character.
size_t FindCharacter(const Charset& set, std::string_view text, size_t from, const ByteSet& keys, bool& doubleByte);
/// The key of the character that begins at `at`.
uint8_t KeyOf(const Charset& set, std::string_view text, size_t at);

/// What tells a card's order of bytes at its beginning, in the sets that ask for it; else empty.
std::string_view ByteOrderMark(const Charset& set);

/// Value of the decimal digit that `text` begins with, or -1. `length` becomes the digit's bytes, 0 when there is none.
/// Full-width digits count where the set has them.
int FirstDigit(const Charset& set, std::string_view text, size_t& length, bool& doubleByte);

/// Whether the code is that of ASCII or Latin-1, whose items take every byte and hand it to each other as it is.
inline bool IsWestern(CharsetCode code) {
    return code == kCharsetAscii || code == kCharsetLatin1;
}
/// The set whose letters a text has. What is UTF-8 in a western set is that.
const Charset& SetOfLetters(const Charset& set, std::string_view text);

/// Joins two texts. Shift codes that cancel each other at the join are dropped, and what stands behind is ASCII.
void AppendText(const Charset& set, std::string& text, std::string_view more);

}  // namespace weft
