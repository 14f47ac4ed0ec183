/*
 * Measures and builds coded literals, and reads and writes the entries of pad texts. LiteralWidth
 * walks a literal with LiteralReader, while the Append functions add elements at the end of the
 * caller's bytes and write no closing zero.
 */
#include "formats/literals.h"

#include <algorithm>

namespace weft {

// Text "ab" followed by white space gives 2 + 512 = 514. An element that is cut off ends the sum
// without an error.
size_t LiteralWidth(ByteView literal) {
    constexpr size_t kWidthOfWhiteSpace = 512;
    size_t width = 0;
    for (LiteralReader reader(literal); auto element = reader.Next();) {
        switch (element->code) {
            case LiteralCode::Text:
                width += element->text.size();
                break;
            case LiteralCode::WhiteSpace:
            case LiteralCode::OptionalWhiteSpace:
                width += kWidthOfWhiteSpace;
                break;
            case LiteralCode::Ignored:
                width += element->Written().size();
                break;
            default:
                // A quote, or a byte that stands for itself, counts as one.
                width += 1;
                break;
        }
    }
    return width;
}

void AppendLiteralText(std::vector<uint8_t>& literal, ByteView text) {
    while (!text.empty()) {
        // The size has to fit into one byte: 600 bytes become elements of 255, 255 and 90.
        const ByteView piece = text.first(std::min(text.size(), kLiteralPieceSize));
        literal.push_back(static_cast<uint8_t>(LiteralCode::Text));
        literal.push_back(static_cast<uint8_t>(piece.size()));
        literal.insert(literal.end(), piece.begin(), piece.end());
        text = text.subspan(piece.size());
    }
}

void AppendLiteralSymbol(std::vector<uint8_t>& literal, LiteralCode symbol) {
    literal.push_back(static_cast<uint8_t>(symbol));
}

bool AppendIgnoredText(std::vector<uint8_t>& literal, ByteView before, ByteView written, ByteView after) {
    const ByteView parts[] = {before, written, after};
    // Tested before the first byte is added, so that a refusal leaves the literal as it was.
    if (std::ranges::any_of(parts, [](ByteView part) { return part.size() > kLiteralPieceSize; })) return false;
    literal.push_back(static_cast<uint8_t>(LiteralCode::Ignored));
    for (ByteView part : parts) {
        literal.push_back(static_cast<uint8_t>(part.size()));
        literal.insert(literal.end(), part.begin(), part.end());
    }
    return true;
}

ByteView ReadPadText(ByteView entry) {
    ByteReader in(entry);
    // The length is read as little-endian, so an entry written in the other order does not fit
    // here.
    return in.Take(in.Le16());
}

std::vector<uint8_t> WritePadText(ByteView text, ByteOrder order) {
    // Longer texts are cut, as the length has two bytes.
    text = text.first(std::min<size_t>(text.size(), UINT16_MAX));
    std::vector<uint8_t> entry;
    entry.reserve(sizeof(uint16_t) + text.size());
    AppendOrdered(entry, static_cast<uint16_t>(text.size()), order);
    entry.insert(entry.end(), text.begin(), text.end());
    return entry;
}

}  // namespace weft
