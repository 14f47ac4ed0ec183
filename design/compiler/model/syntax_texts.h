// Texts of type trees and rules, in which "<CR>", "<<0D>>", "<WSP>" and other symbols stand among the characters, as
// the compiled map has them: coded literals (formats/literals.h) or plain bytes.

#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "formats/charsets.h"
#include "host/bytes.h"

namespace weft::compiler {

struct TextTarget {
    CharsetCode charset;  ///< never the native one
    std::string_view lineEnd;
    /// Bytes that the text names by their numbers are units of UTF-16LE texts, not single bytes.
    bool widensBytes = false;
};

/// A coded literal, without an ending zero. Throws UnknownCharset, like all here.
std::vector<uint8_t> CodeLiteral(const TextTarget& target, std::u16string_view text);

/// One run of bytes. Symbols that have no character are single bytes from 250 up.
std::vector<uint8_t> FlatText(const TextTarget& target, std::u16string_view text);

// What stands between "<" and ">" in such texts; -1 for anything else.
int ControlCharacter(std::u16string_view name);  ///< "CR": the characters 0 to 32
int NumberedByte(std::u16string_view text);      ///< "<0D>"

/// The coded literal as output cards have it: white space is one blank, a quote a quotation mark, of ignored text its
/// second part.
std::vector<uint8_t> WrittenForm(CharsetCode charset, ByteView literal);

}  // namespace weft::compiler
