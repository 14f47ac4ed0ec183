// Texts in the records of callers: UTF-8 or UTF-16 there, UTF-8 in here. The getters and setters of a record are one
// template for both forms.

#pragma once

#include <algorithm>
#include <limits>
#include <string>
#include <string_view>
#include <type_traits>

#include "design/treestore/treestore.h"
#include "host/blocks.h"
#include "host/texts.h"

namespace weft::treestore {

template <class Char>
inline constexpr bool kIsWide = std::is_same_v<Char, char16_t>;

template <class Char>
std::basic_string<Char> ToCaller(std::string_view text) {
    if constexpr (kIsWide<Char>) {
        return ToUtf16(text);
    } else {
        return std::string(text);
    }
}

inline std::string FromCaller(std::u16string_view text) {
    return ToUtf8(text);
}
inline std::string FromCaller(std::string_view text) {
    return IsUtf8(text) ? std::string(text) : ToUtf8(ToUtf16(text));
}

/// A text of a record that a setter was given: up to its zero, and none when its length is 0.
template <class Char>
std::string GivenText(const Char* text, int32_t length) {
    return length == 0 ? std::string() : FromCaller(TextView(text));
}

// ---- Lengths are clamped to what their field can tell.

template <class Length>
void TellLength(Length& field, size_t length, bool isCut = false) {
    const auto told = static_cast<Length>(std::min<size_t>(length, std::numeric_limits<Length>::max()));
    field = isCut ? static_cast<Length>(-told) : told;
}

/// What a length counts in the wide form of a record; in the narrow form it is always bytes.
enum class Count : uint8_t { Characters, Bytes };

template <class Char>
size_t CountOf(const std::basic_string<Char>& text, Count count) {
    return text.size() * (count == Count::Bytes ? sizeof(Char) : 1);
}

// ---- Texts for getters

/// Cuts a text that does not fit `room` bytes with its zero, and tells its whole length then, negated. Without a text
/// the caller keeps what is in the buffer.
template <class Char, class Length>
void GiveText(Char* buffer, Length& length, std::string_view text, size_t room, Count count = Count::Characters) {
    length = 0;
    if (!buffer || text.empty()) return;
    const std::basic_string<Char> own = ToCaller<Char>(text);
    const size_t copied = CopyText(buffer, room / sizeof(Char), own);
    TellLength(length, CountOf(own, count), copied < own.size());
}

/// The length tells the size of the buffer in bytes; 0 or less: the text is not wanted.
template <class Char, class Length>
void GiveSizedText(Char* buffer, Length& length, std::string_view text) {
    const size_t room = length > 0 ? static_cast<size_t>(length) : 0;
    length = 0;
    if (!buffer || room < sizeof(Char)) return;
    *buffer = 0;
    GiveText(buffer, length, text, room, Count::Bytes);
}

/// A text that does not fit `room` bytes is not given at all; only then its length is negated. The zero may be missing.
template <class Char, class Length>
void GiveWholeText(Char* buffer, Length& length, std::string_view text, size_t room) {
    length = 0;
    if (!buffer || text.empty()) return;
    const std::basic_string<Char> own = ToCaller<Char>(text);
    const size_t capacity = room / sizeof(Char);
    if (own.size() <= capacity) std::copy_n(own.c_str(), std::min(own.size() + 1, capacity), buffer);
    TellLength(length, own.size(), own.size() > capacity);
}

/// What a buffer holds whose record does not tell: a block tells it, others hold what treestore.h asks for.
inline size_t RoomOf(const void* buffer, size_t atLeast) {
    const size_t size = BlockSize(buffer);
    return size != 0 ? size : atLeast;
}

/// In the narrow form, texts of some records come in a new block when the caller has no buffer.
template <class Char>
void ProvideBuffer(Char*& buffer, std::string_view text) {
    if constexpr (!kIsWide<Char>) {
        if (!buffer && !text.empty()) buffer = static_cast<char*>(BlockAlloc(text.size() + 1));
    }
}

}  // namespace weft::treestore
