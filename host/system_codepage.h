// The system code page: how texts in map sources and compiled maps are stored. One setting for the whole system.
//
// The value "CodePage" of the key "System" in the settings store holds its number, read once; 65001 (UTF-8) without it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace weft {

inline constexpr uint32_t kCodePageUtf8 = 65001;
inline constexpr uint32_t kCodePageJapanese = 932;

uint32_t SystemCodePage();

/// Texts as stored. In UTF-8, what is not valid is read as windows-1252; what the code page lacks is written as its
/// substitute.
std::u16string SystemTextToUtf16(std::string_view text);
std::string Utf16ToSystemText(std::u16string_view text);

}  // namespace weft
