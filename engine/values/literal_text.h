// Coded literals (formats/literals.h) written out as text: what output cards and rule values hold of them.

#pragma once

#include <string>
#include <string_view>

#include "engine/values/charset.h"
#include "formats/literals.h"

namespace weft {

/// The text that a literal stands for, in its own character set: white space is one blank, quotes are the remembered
/// opening quote or the double quote, ignored text is its written part.
void WriteLiteral(const TextState& state, const Charset& set, std::string_view coded, std::string& out);
std::string LiteralText(const TextState& state, const Charset& set, std::string_view coded);

/// Data as a coded literal that matches exactly it.
std::string CodeLiteral(std::string_view text);

}  // namespace weft
