// Texts in the character sets of the data that a map reads and writes.

#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

#include "formats/charsets.h"

namespace weft::compiler {

/// The conversion library has no converter for a type's character set.
struct UnknownCharset : std::runtime_error {
    UnknownCharset() : std::runtime_error("unknown character set") {}
};

/// Characters that the set lacks become its substitute. The set is never the native one. Throws UnknownCharset.
std::string ToCharset(CharsetCode charset, std::u16string_view text);

/// Whether the set has every character of the text.
bool HoldsText(CharsetCode charset, std::u16string_view text);

/// A name or path of the compiled map itself.
std::string NameToCharset(CharsetCode charset, std::u16string_view text);

/// Bytes of a digit, where the set has one width for all characters.
unsigned CharacterWidth(CharsetCode charset);

}  // namespace weft::compiler
