// Which characters a database can hold in texts that are not Unicode.

#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

namespace weft::db {

/// Letters without accents, digits: every code page has them.
inline bool IsAscii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80; });
}
/// `text`: UTF-8. True also for code pages that nobody here knows.
bool HasCharacters(int codePage, std::string_view text);

}  // namespace weft::db
