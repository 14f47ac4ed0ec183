// Texts of files from before everything was UTF-8.

#pragma once

#include <string>
#include <string_view>

#include "host/system_codepage.h"
#include "host/texts.h"
#include "textcodec/textcodec.h"

namespace weft {

inline std::string SystemToUtf8(std::string_view text) {
    return ToUtf8(SystemTextToUtf16(text));
}

inline std::string JapaneseToUtf8(std::string_view text) {
    // A byte of Shift-JIS needs at most three bytes of UTF-8, as a one-byte katakana does, so this
    // buffer holds any result.
    std::string converted(text.size() * 3, '\0');
    const int32_t length =
        textcodec_convertSJIS_ToUTF8(text.data(), converted.data(), static_cast<int32_t>(text.size()));
    // Empty text comes here too, as does text the converter rejects.
    if (length <= 0) return SystemToUtf8(text);
    converted.resize(static_cast<size_t>(length));
    return converted;
}

}  // namespace weft
