// Reads a text character by character, in any set. For the loops of this module; whole texts of one-byte characters and
// of UTF-8 have faster ways.

#pragma once

#include <optional>
#include <string_view>

#include "engine/values/charset.h"
#include "engine/values/converter.h"

namespace weft {

/// Shift codes at a place in a text of a Shifted set: their length (0 when there are none) and the state behind them.
struct ShiftCodes {
    size_t length = 0;
    bool doubleByte = false;
};
ShiftCodes ShiftCodesAt(const Charset& set, std::string_view text, size_t at, bool doubleByte);
std::string_view ShiftOut(const Charset& set);  // into two-byte characters
std::string_view ShiftIn(const Charset& set);   // and back

class CharacterReader {
  public:
    CharacterReader(const Charset& set, std::string_view text, bool doubleByte = false)
        : set_(set), text_(text), doubleByte_(doubleByte) {
        if (set.form == CharForm::Converter) loan_.emplace(set.code);
    }

    bool AtEnd() const { return at_ >= text_.size(); }
    size_t Position() const { return at_; }
    bool DoubleByte() const { return doubleByte_; }

    /// Steps over one character with its shift codes.
    void Next();

    // The character stepped over:
    /// its bytes without shift codes
    std::string_view Bytes() const { return text_.substr(begin_, end_ - begin_); }
    bool IsOneByte() const { return end_ - begin_ == 1; }
    /// its code in Unicode; U+FFFF when it has none
    char32_t CodePoint() const;
    /// CharClass bits: by table for one byte of the engine's own sets, else Unicode's
    uint8_t Classes() const;

  private:
    void NextShifted();
    char32_t WholeCodePoint() const;

    const Charset& set_;
    std::string_view text_;
    size_t at_ = 0, begin_ = 0, end_ = 0;
    bool doubleByte_;
    char32_t code_ = 0;
    std::optional<ConverterLoan> loan_;
};

inline constexpr char32_t kNoCodePoint = 0xFFFF;

/// From a printable ASCII character, the space aside, to its full-width form.
inline constexpr char16_t kFullWidthDistance = 0xFEE0;

/// CharClass bits of a character by Unicode's properties.
uint8_t UnicodeClasses(char32_t character);

/// A full-width character of the double-byte sets as the plain one that it equals, or `wide` itself. Both are in the
/// set's own code: the bytes as a number, or the UTF-16 unit.
uint32_t Narrowed(const Charset& set, uint32_t wide);

}  // namespace weft
