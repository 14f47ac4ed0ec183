// Texts in memory: narrow ones are UTF-8, wide ones UTF-16 in char16_t. Nothing here depends on the locale.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

namespace weft {

// ---------------------------------------------------------------------------------------------------- UTF-8 and UTF-16

bool IsUtf8(std::string_view text);
/// Null when the text is not valid; an empty text gives an empty text.
std::optional<std::u16string> Utf8ToUtf16(std::string_view text);

/// These never fail: a narrow text that is not valid UTF-8 is read as windows-1252, a lone surrogate becomes U+FFFD.
std::u16string ToUtf16(std::string_view text);
std::string ToUtf8(std::u16string_view text);

// ----------------------------------------------------------------------------------------- Length, copy, find, compare

/// Units before the terminator, at most `limit`; 0 for null.
size_t TextLength(const char16_t* text, size_t limit = SIZE_MAX);

/// The text up to its terminator, at most `limit` units; empty for null.
std::u16string_view TextView(const char16_t* text, size_t limit = SIZE_MAX);
std::string_view TextView(const char* text, size_t limit = SIZE_MAX);

/// Copies what fits into `capacity` units, terminator included, never cutting a character. Returns the units copied
/// without the terminator; capacity 0 writes nothing.
size_t CopyText(char16_t* target, size_t capacity, std::u16string_view text);
size_t CopyText(char* target, size_t capacity, std::string_view text);

/// The longest beginning of at most `limit` units that ends between two characters.
std::u16string_view CutText(std::u16string_view text, size_t limit);
std::string_view CutText(std::string_view text, size_t limit);

template <std::integral Char>
constexpr Char UpperAscii(Char c) {
    return c >= 'a' && c <= 'z' ? Char(c - 'a' + 'A') : c;
}
template <std::integral Char>
constexpr Char LowerAscii(Char c) {
    return c >= 'A' && c <= 'Z' ? Char(c - 'A' + 'a') : c;
}
std::string UpperAscii(std::string_view text);
std::string LowerAscii(std::string_view text);
std::u16string UpperAscii(std::u16string_view text);
std::u16string LowerAscii(std::u16string_view text);

/// Below 0, 0 or above 0, by units after folding A to Z; other letters count as they are.
int CompareFolded(std::u16string_view a, std::u16string_view b);
int CompareFolded(std::string_view a, std::string_view b);
bool EqualFolded(std::u16string_view a, std::u16string_view b);
bool EqualFolded(std::string_view a, std::string_view b);

/// First place of `part` when A to Z are folded, or npos.
size_t FindFolded(std::u16string_view text, std::u16string_view part, size_t from = 0);
size_t FindFolded(std::string_view text, std::string_view part, size_t from = 0);

/// Orders and finds keys of a map without regard to A to Z: std::map<std::string, V, FoldedLess>.
struct FoldedLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return CompareFolded(a, b) < 0; }
};

// ---------------------------------------------------------------------------------- The system's own message templates

/// One value of a template: a text, a number or an address. Refers to texts, does not copy them.
class TemplateValue {
  public:
    TemplateValue(std::string_view text) : kind_(Kind::Narrow), narrow_(text) {}
    TemplateValue(const std::string& text) : TemplateValue(std::string_view(text)) {}
    TemplateValue(const char* text) : TemplateValue(text ? std::string_view(text) : std::string_view()) {}
    TemplateValue(std::u16string_view text) : kind_(Kind::Wide), wide_(text) {}
    TemplateValue(const std::u16string& text) : TemplateValue(std::u16string_view(text)) {}
    TemplateValue(const char16_t* text) : TemplateValue(text ? std::u16string_view(text) : std::u16string_view()) {}
    template <std::integral Number>
    TemplateValue(Number number)
        : kind_(Kind::Number),
          bits_(static_cast<uint64_t>(number)),
          isWide_(sizeof(Number) > sizeof(int32_t)),
          isSigned_(std::is_signed_v<Number>) {}
    template <class Enum>
    requires std::is_enum_v<Enum> TemplateValue(Enum value) : TemplateValue(std::underlying_type_t<Enum>(value)) {}
    TemplateValue(const void* address) : TemplateValue(reinterpret_cast<uintptr_t>(address)) {}

    enum class Kind { Narrow, Wide, Number };
    Kind GetKind() const { return kind_; }
    std::string_view Narrow() const { return narrow_; }
    std::u16string_view Wide() const { return wide_; }
    bool IsSigned() const { return isSigned_; }
    /// The number's bits read with or without a sign, in its own width of 32 or 64 bits.
    int64_t Signed() const { return isWide_ ? static_cast<int64_t>(bits_) : static_cast<int32_t>(bits_); }
    uint64_t Unsigned() const { return isWide_ ? bits_ : static_cast<uint32_t>(bits_); }

  private:
    Kind kind_;
    std::string_view narrow_;
    std::u16string_view wide_;
    uint64_t bits_ = 0;
    bool isWide_ = false;
    bool isSigned_ = false;
};

/// Fills a template of the system's own. Places in order: %s (also %S), %d %i %u %x %X %c, %p (16 upper-case digits),
/// with "-", "0", width, precision and the length letters h, l, z as usual; places by number: %1 to %9 when no such
/// letter follows the digit. %% is a percent sign. A missing value is an empty text, a value fits any place. Values are
/// never looked at for places themselves; a text from outside is always a value, never the template.
std::string FillTemplate(std::string_view text, std::initializer_list<TemplateValue> values);
std::u16string FillTemplate(std::u16string_view text, std::initializer_list<TemplateValue> values);

/// Knows only %1 to %9 and %%, for message tables whose texts may have a letter right behind an insert.
std::string FillInserts(std::string_view text, std::initializer_list<TemplateValue> values);
std::u16string FillInserts(std::u16string_view text, std::initializer_list<TemplateValue> values);

template <class... Values>
std::string FormatTemplate(std::string_view text, const Values&... values) {
    return FillTemplate(text, {TemplateValue(values)...});
}
template <class... Values>
std::u16string FormatTemplate(std::u16string_view text, const Values&... values) {
    return FillTemplate(text, {TemplateValue(values)...});
}

}  // namespace weft
