// What exported functions have in common: a refusal becomes the answer 0, and texts come and go in both forms.

#pragma once

#include <new>
#include <string>
#include <type_traits>

#include "design/sourcestore/source.h"
#include "design/sourcestore/sourcestore.h"
#include "host/system_codepage.h"
#include "host/texts.h"

namespace weft::sourcestore {

template <class Result = uint16_t, class Work>
Result Answer(Work&& work) {
    try {
        return static_cast<Result>(work());
    } catch (const Refused&) {
        return Result{};
    } catch (const std::bad_alloc&) {
        return Result{};
    }
}

/// A record whose texts go with it.
template <class Record>
struct Owned : Record {
    Owned() : Record{} {}
    Owned(const Owned&) = delete;
    ~Owned() { FreeTexts(*this); }

    /// The texts are the caller's from now on.
    Record Release() {
        Record record = *this;
        for (auto text : Record::kTexts) this->*text = nullptr;
        return record;
    }
};

// ---- Texts of callers

template <class Char>
std::u16string Wide(const Char* text) {
    if constexpr (std::is_same_v<Char, char>) {
        return ToUtf16(TextView(text));
    } else {
        return std::u16string(TextView(text));
    }
}

template <class Char>
std::string Narrow(const Char* text) {
    return ToUtf8(Wide(text));
}

template <class Char>
std::basic_string<Char> FromWide(std::u16string_view text) {
    if constexpr (std::is_same_v<Char, char>) {
        return ToUtf8(text);
    } else {
        return std::u16string(text);
    }
}

template <class Char>
std::basic_string<Char> FromUtf8(std::string_view text) {
    return FromWide<Char>(ToUtf16(text));
}

/// A block that the caller frees.
template <class Char>
Char* NewText(const std::basic_string<Char>& text) {
    return static_cast<Char*>(Block::CopyOf(text.c_str(), (text.size() + 1) * sizeof(Char)).Release());
}

/// Into a buffer of the caller, of which only the size of a block is known.
template <class Char>
void FillText(Char* buffer, const std::basic_string<Char>& text) {
    const size_t size = BlockSize(buffer);
    CopyText(buffer, size == 0 ? text.size() + 1 : size / sizeof(Char), text);
}

// ---- Texts in pools

inline std::string_view UpToZero(std::string_view text) {
    return text.substr(0, text.find('\0'));
}

}  // namespace weft::sourcestore
