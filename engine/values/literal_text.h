// Coded literals (formats/literals.h) written out as text: what output cards and rule values hold of them.

#pragma once

#include <string>
#include <string_view>

#include "engine/values/charset.h"
#include "formats/literals.h"

namespace weft {

inline ByteView AsBytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view AsText(ByteView bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

/// The text that a literal stands for, in its own character set: white space is one blank, quotes are the remembered
/// opening quote or the double quote, ignored text is its written part.
void WriteLiteral(const TextState& state, const Charset& set, std::string_view coded, std::string& out);
std::string LiteralText(const TextState& state, const Charset& set, std::string_view coded);

/// Bytes of the written form where the literal itself fixes them (LiteralLength); 0 when white space or ignored text
/// leave the length open.
size_t FixedLiteralLength(std::string_view coded);

/// Data as a coded literal that matches exactly it.
std::string CodeLiteral(std::string_view text);

}  // namespace weft
