#include "engine/values/field_padding.h"

#include <algorithm>

#include "engine/values/plain_text.h"
#include "engine/values/text_convert.h"
#include "formats/literals.h"

namespace weft {
namespace {

size_t CountUtf8(std::string_view text) {
    return std::count_if(text.begin(), text.end(), [](char c) { return (c & 0xC0) != 0x80; });
}

}  // namespace

size_t DigitWidth(const Charset& set) {
    return std::max<size_t>(EncodeAscii(set, "0").size(), 1);
}

size_t PaddedLength(const Charset& set, const ItemFields& item) {
    return item.padUsing.Has(PadUsing::Characters) ? item.paddedSize : item.paddedSize / DigitWidth(set);
}

FieldPadding DecodePadding(const TextState& state, const Charset& set, const ItemFields& item, ByteView pad,
                           bool padsInFixedGroups) {
    FieldPadding padding;
    const bool inForce =
        item.padFlags.Has(PadFlag::Padded) && (padsInFixedGroups || !item.padFlags.Has(PadFlag::InFixedGroup));
    if (!inForce) return padding;
    padding.text = PlainText(state, set, AsText(ReadPadText(pad))).View();
    padding.length =
        item.padFlags.Has(PadFlag::InCharacters) ? item.minSize / DigitWidth(set) : PaddedLength(set, item);
    padding.left = item.padFlags.Has(PadFlag::OnTheLeft);
    // Zeros in front of a sign would be no number.
    padding.afterSign = !item.padFlags.Has(PadFlag::Fill) || padding.text == "0";
    return padding;
}

void PadField(const FieldPadding& padding, size_t start, std::string& out, size_t sign) {
    if (padding.text.empty()) return;
    const size_t length = CountUtf8(std::string_view(out).substr(start));
    if (length >= padding.length) return;
    std::string fill;
    for (size_t pads = (padding.length - length) / std::max<size_t>(CountUtf8(padding.text), 1); pads > 0; --pads) {
        fill += padding.text;
    }
    out.insert(!padding.left ? out.size() : start + (padding.afterSign ? sign : 0), fill);
}

}  // namespace weft
