// The pattern of a character number as the attributes that type trees keep, and back.
//
// Dates need nothing of the kind: their attributes hold what ParseDatePattern gives.

#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "formats/patterns.h"
#include "host/texts.h"

namespace weft {

/// How the attributes of a number name its signs and separators.
inline constexpr uint8_t kSignsByText = 4;                                                   ///< of bySign
inline constexpr uint8_t kPlusRequired = 0x01, kMinusRequired = 0x02, kZeroRequired = 0x04;  ///< of bySignFlags
inline constexpr uint8_t kSeparatorByText = 0x01, kSeparatorByItem = 0x02, kSeparatorByKind = 0x04,
                         kSeparatorRequired = 0x08;

/// Separators that trees of early versions name by a number from 1.
struct KnownSeparator {
    char text;
    bool required = false;
};
inline constexpr KnownSeparator kThousandsKinds[] = {{'.'}, {'.'}, {','}, {','}};
inline constexpr KnownSeparator kDecimalKinds[] = {{'.', true}, {','}, {'.'}, {','}, {','}};

/// Fills the signs, separators and digits of an attribute record that was cleared before. The record refers to texts
/// that live in `texts`, which must stay where it is as long as the record is used.
template <class Char>
class NumberFormatTexts {
  public:
    template <class Attributes>
    void Apply(const NumberPattern& pattern, Attributes& number) {
        number.bySign = kSignsByText;
        number.bySignFlags = static_cast<uint8_t>((pattern.plus.required ? kPlusRequired : 0) |
                                                  (pattern.minus.required ? kMinusRequired : 0) |
                                                  (pattern.zero.required ? kZeroRequired : 0));
        ApplySign(pattern.plus, number.ssSignPlus, 0);
        ApplySign(pattern.minus, number.ssSignMinus, 2);
        ApplySign(pattern.zero, number.ssSignZero, 4);
        ApplySeparator(pattern.thousands, number.lpbyNumSep, number.nNumSepLen, number.byNumSepFlags, 6);
        ApplySeparator(pattern.decimal, number.lpbyDecSep, number.nDecSepLen, number.byDecSepFlags, 7);
        number.wLeftMin = pattern.minIntDigits;
        number.wLeftMax = pattern.maxIntDigits;
        number.wRightMin = pattern.impliedPlaces ? pattern.impliedPlaces : pattern.minFracDigits;
        number.wRightMax = pattern.impliedPlaces ? pattern.impliedPlaces : pattern.maxFracDigits;
    }

  private:
    void Keep(size_t index, const std::string& text, Char*& pointer, int16_t& length) {
        if constexpr (std::is_same_v<Char, char>) {
            texts_[index] = text;
        } else {
            texts_[index] = ToUtf16(text);
        }
        pointer = texts_[index].data();
        length = static_cast<int16_t>(texts_[index].size());
    }

    template <class Sign>
    void ApplySign(const NumberSign& sign, Sign& target, size_t index) {
        Keep(index, sign.leading, target.lpbyLeading, target.nLeadingLen);
        Keep(index + 1, sign.trailing, target.lpbyTrailing, target.nTrailingLen);
    }

    void ApplySeparator(const NumberSeparator& separator, Char*& pointer, int16_t& length, uint8_t& flags,
                        size_t index) {
        if (separator.text.empty()) return;
        Keep(index, separator.text, pointer, length);
        flags = static_cast<uint8_t>(kSeparatorByText | (separator.required ? kSeparatorRequired : 0));
    }

    std::array<std::basic_string<Char>, 8> texts_;
};

/// The other way. Separators that are the value of an item have no place in a pattern and are left out.
template <class Attributes>
NumberPattern NumberPatternOf(const Attributes& number) {
    const auto text = [](const auto* units, int16_t length) -> std::string {
        if (!units || length <= 0) return {};
        const std::basic_string_view view(units, static_cast<size_t>(length));
        if constexpr (std::is_same_v<decltype(view), const std::string_view>) {
            return std::string(view);
        } else {
            return ToUtf8(view);
        }
    };
    const auto sign = [&](const auto& source, uint8_t required) -> NumberSign {
        return {text(source.lpbyLeading, source.nLeadingLen), text(source.lpbyTrailing, source.nTrailingLen),
                (number.bySignFlags & required) != 0};
    };
    const auto separator = [&](const auto* units, int16_t length, uint8_t flags, uint16_t kind,
                               std::span<const KnownSeparator> kinds) -> NumberSeparator {
        if (flags & kSeparatorByItem) return {};
        if (!(flags & kSeparatorByKind)) return {text(units, length), (flags & kSeparatorRequired) != 0};
        if (kind == 0 || kind > kinds.size()) return {};
        return {std::string(1, kinds[kind - 1].text), kinds[kind - 1].required};
    };

    const auto digits = [](uint16_t count) { return static_cast<uint8_t>(std::min<uint16_t>(count, UINT8_MAX)); };

    NumberPattern pattern;
    // Trees of early versions name their signs by a number: 0 and 2 in front, 1 and 3 behind.
    if (number.bySign < kSignsByText) {
        const bool trailing = number.bySign & 1;
        const auto known = [trailing](const char* text) { return trailing ? NumberSign{"", text} : NumberSign{text}; };
        pattern.plus = known("+");
        pattern.minus = known("-");
        pattern.zero = known("+");
        pattern.minus.required = true;
        pattern.plus.required = pattern.zero.required = number.bySign >= 2;
    } else {
        pattern.plus = sign(number.ssSignPlus, kPlusRequired);
        pattern.minus = sign(number.ssSignMinus, kMinusRequired);
        pattern.zero = sign(number.ssSignZero, kZeroRequired);
    }
    pattern.thousands =
        separator(number.lpbyNumSep, number.nNumSepLen, number.byNumSepFlags, number.wNumSepItem, kThousandsKinds);
    pattern.decimal =
        separator(number.lpbyDecSep, number.nDecSepLen, number.byDecSepFlags, number.wDecSepItem, kDecimalKinds);
    pattern.minIntDigits = digits(number.wLeftMin);
    pattern.maxIntDigits = digits(number.wLeftMax);
    const bool implied = pattern.decimal.text.empty() && !(number.byDecSepFlags & kSeparatorByItem);
    if (implied) {
        pattern.impliedPlaces = digits(number.wRightMin);
    } else {
        pattern.minFracDigits = digits(number.wRightMin);
        pattern.maxFracDigits = digits(number.wRightMax);
    }
    return pattern;
}

}  // namespace weft
