// Records that callers get: every text and list is a block of its own.

#pragma once

#include <algorithm>
#include <new>
#include <string>
#include <string_view>
#include <vector>

#include "host/blocks.h"
#include "host/texts.h"

namespace weft::mapcheck {

/// A text of its own for the caller.
template <class Char>
Char* KeepText(std::basic_string_view<Char> text) {
    Block block((text.size() + 1) * sizeof(Char));
    std::copy(text.begin(), text.end(), block.As<Char>());
    return static_cast<Char*>(block.Release());
}
inline char16_t* KeepText(const std::u16string& text) {
    return KeepText(std::u16string_view(text));
}
/// The same in UTF-8; null stays null.
inline char* KeepUtf8(const char16_t* text) {
    return text ? KeepText(std::string_view(ToUtf8(TextView(text)))) : nullptr;
}

template <class Element>
Element* KeepAll(const std::vector<Element>& elements) {
    return static_cast<Element*>(Block::CopyOf(elements.data(), elements.size() * sizeof(Element)).Release());
}

/// What an entry answers; null without memory.
template <class Result, class Function>
Result* Answer(Function&& function) {
    try {
        return function();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

}  // namespace weft::mapcheck
