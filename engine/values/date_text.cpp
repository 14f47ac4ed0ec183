#include "engine/values/date_text.h"

#include <algorithm>

#include "engine/values/date_codes.h"
#include "engine/values/date_names.h"
#include "engine/values/plain_text.h"

namespace weft {

using date_codes::InfoOf;
using date_codes::Part;

DateFormat DecodeDateFormat(const TextState& state, const Charset& set, uint8_t language, ByteView presentation) {
    DateFormat format;
    format.names = &GetDateNames(set, language);
    const auto plain = [&](ByteView bytes) {
        return std::string(PlainText(state, set, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}).View());
    };
    DatePresentationReader reader(presentation);
    while (const std::optional<DateElement> element = reader.Next()) {
        if (element->code == DateCode::None) {
            format.noneText = plain(element->text);
            continue;
        }
        if (element->code == DateCode::Zero) {
            format.zeroText = plain(element->text);
            continue;
        }
        DateFormat::Element item{element->code, element->optional};
        item.minDigits = element->minDigits;
        item.maxDigits = element->maxDigits;
        if (element->code == DateCode::Literal) {
            const std::string text = plain(element->text);
            item.textAt = static_cast<uint32_t>(format.texts.size());
            item.textSize = static_cast<uint8_t>(text.size());
            item.beforeOptional = element->optional;
            format.texts += text;
        } else if (element->optional && element->code != DateCode::Separator && !format.elements.empty()) {
            format.elements.back().beforeOptional |= format.elements.back().code == DateCode::Literal;
        }
        const Part part = InfoOf(element->code).part;
        format.hasDate |= part == Part::Date;
        format.hasTime |= part == Part::Time;
        format.elements.push_back(item);
    }
    format.ok = reader.Ok();
    format.fixed = FixedDate(format);
    return format;
}

bool PackDateDigits(std::string_view text, BinaryKind kind, std::string& out) {
    constexpr uint8_t kFiller = 0x0F;
    if (!std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '9'; })) {
        out.append(text.size() / 2 + 1, '#');
        return false;
    }
    std::string halves;
    const bool packed = kind == BinaryKind::Packed;
    if ((text.size() + packed) % 2 != 0) halves += static_cast<char>(packed ? 0 : kFiller);
    for (char c : text) halves += static_cast<char>(c - '0');
    if (packed) halves += static_cast<char>(kFiller);
    for (size_t at = 0; at < halves.size(); at += 2) out += static_cast<char>(halves[at] << 4 | halves[at + 1]);
    return true;
}

std::optional<std::string> UnpackDateDigits(std::string_view bytes, BinaryKind kind, size_t maxDigits) {
    constexpr int kPlus = 0x0C, kFillerD = 0x0D, kFiller = 0x0F;
    std::string digits;
    for (size_t half = 0; half < 2 * bytes.size(); ++half) {
        const auto byte = static_cast<uint8_t>(bytes[half / 2]);
        const int value = half % 2 == 0 ? byte >> 4 : byte & 0x0F;
        if (kind == BinaryKind::Packed && half + 1 == 2 * bytes.size()) {
            if (value != kPlus && value != kFiller) return std::nullopt;
        } else if (value <= 9) {
            digits += static_cast<char>('0' + value);
        } else if (kind == BinaryKind::Packed || (value != kFiller && value != kFillerD)) {
            return std::nullopt;
        }
    }
    if (maxDigits != 0 && digits.size() > maxDigits) digits.erase(0, digits.size() - maxDigits);
    return digits;
}

}  // namespace weft
