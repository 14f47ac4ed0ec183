// Coded literals (formats/literals.h) written out as text: what output cards and rule values hold of them.

#pragma once

#include <string>
#include <string_view>

#include "engine/values/charset.h"

namespace weft {

/// The text that a literal stands for, in its own character set: white space is one blank, quotes are the remembered
/// opening quote or the double quote, ignored text is its written part.
void WriteLiteral(const TextState& state, const Charset& set, std::string_view coded, std::string& out);
std::string LiteralText(const TextState& state, const Charset& set, std::string_view coded);

/// Bytes by which syntax is sized and stepped over: texts as long as they are, white space and quotes 1.
size_t LiteralLength(std::string_view coded);
/// The same for wrapping data in its syntax; 0 when white space or ignored text leave the length open.
size_t FixedLiteralLength(std::string_view coded);
/// The length by which an empty literal is measured: each kind of white space counts 512.
size_t LongestLiteralLength(std::string_view coded);

/// Data as a coded literal that matches exactly it.
std::string CodeLiteral(std::string_view text);

}  // namespace weft
