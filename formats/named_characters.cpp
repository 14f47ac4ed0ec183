/*
 * Recognises a character written by name or as a hexadecimal byte at the beginning of a text and
 * removes it from there. The byte form is tried first, then the names in table order.
 */
#include "formats/named_characters.h"

#include "host/texts.h"

namespace weft {
namespace {

int HexDigit(char c) {
    const char upper = UpperAscii(c);
    if (c >= '0' && c <= '9') return c - '0';
    return upper >= 'A' && upper <= 'F' ? upper - 'A' + 10 : -1;
}

// Counts both brackets but tests only the closing one; the caller has seen the "<". Case does not
// matter.
bool Take(std::string_view& text, std::string_view name) {
    const size_t size = name.size() + 2;
    if (text.size() < size || text[size - 1] != '>' || !EqualFolded(text.substr(1, name.size()), name)) return false;
    text.remove_prefix(size);
    return true;
}

}  // namespace

std::optional<std::string> TakeNamedCharacter(std::string_view& text, std::string_view lineEnd) {
    if (!text.starts_with('<')) return std::nullopt;
    constexpr size_t kByteSize = 6;  // <<41>>
    const std::string_view byte = text.substr(0, kByteSize);
    // <<41>> gives 4 * 16 + 1 = 65, "A".
    if (byte.size() == kByteSize && byte[1] == '<' && byte.ends_with(">>")) {
        const int high = HexDigit(byte[2]), low = HexDigit(byte[3]);
        if (high >= 0 && low >= 0) {
            text.remove_prefix(kByteSize);
            return std::string(1, static_cast<char>(high * 16 + low));
        }
    }
    // The names behind WSP stand for no single text and are left in place.
    for (size_t i = 0; i <= kWhiteSpaceSymbol; ++i) {
        if (!Take(text, kSymbolNames[i])) continue;
        if (i == kLineEndSymbol) return std::string(lineEnd);
        // Up to 32 the place is the character itself, so <NULL> gives a string of one zero byte,
        // not an empty one. KSP and WSP give a blank.
        return std::string(1, i < kLineEndSymbol ? static_cast<char>(i) : ' ');
    }
    return std::nullopt;
}

}  // namespace weft
