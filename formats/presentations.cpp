/*
 * Turns number and date presentations into elements and back. A reader's Next takes one code byte,
 * splits the flags from it and reads what that code calls for; the Append functions write the same
 * layouts onto the end of a vector. Element texts are views into the bytes being read, which have
 * to outlive them. Next gives null both at the end and at damage, so a loop over it has to ask Ok
 * afterwards to tell the two apart.
 */
#include "formats/presentations.h"

#include <algorithm>

namespace weft {
namespace {

// An item's separator has these added to its code; so has a text separator the second one, as 1.
constexpr uint8_t kAtCursor = 1;
constexpr uint8_t kRequired = 2;

constexpr size_t kShortTextSize = 255;

bool IsTextSeparator(NumberCode code) {
    return code == NumberCode::Thousands || code == NumberCode::Decimal;
}
bool IsItemSeparator(NumberCode code) {
    return code == NumberCode::ItemThousands || code == NumberCode::ItemDecimal;
}

/// The code without what is added to it; the element takes that apart.
NumberCode SplitCode(uint8_t code, NumberElement& element) {
    // A text separator takes two neighbouring codes: 7 is an optional thousands separator, 8 a
    // required one.
    for (NumberCode base : {NumberCode::Thousands, NumberCode::Decimal}) {
        const int added = code - static_cast<int>(base);
        if (added < 0 || added > 1) continue;
        element.required = added == 1;
        return base;
    }
    // An item's separator takes four codes, as the two flags combine: 12 is 9 + 3, a thousands
    // separator both required and at the cursor; 18 is 16 + 2, a decimal one that is only
    // required.
    for (NumberCode base : {NumberCode::ItemThousands, NumberCode::ItemDecimal}) {
        const int added = code - static_cast<int>(base);
        if (added < 0 || added > (kAtCursor | kRequired)) continue;
        element.required = (added & kRequired) != 0;
        element.atCursor = (added & kAtCursor) != 0;
        return base;
    }
    // Unknown numbers pass through here too; the default case of Next turns them down.
    return static_cast<NumberCode>(code);
}

// The inverse of SplitCode. Flags count for separators only: added to another code they would name
// a different element, as 4 + 1 turns LeadingZero into LeadingMinus.
uint8_t JoinCode(const NumberElement& element) {
    int code = static_cast<int>(element.code);
    if (IsTextSeparator(element.code)) code += element.required ? 1 : 0;
    if (IsItemSeparator(element.code)) code += (element.required ? kRequired : 0) + (element.atCursor ? kAtCursor : 0);
    return static_cast<uint8_t>(code);
}

void AppendShortText(std::vector<uint8_t>& out, ByteView text) {
    text = text.first(std::min(text.size(), kShortTextSize));
    // Taken after the cut, so that the length byte agrees with the bytes behind it: a text of 300
    // bytes is written as 255 and its first 255 bytes.
    out.push_back(static_cast<uint8_t>(text.size()));
    out.insert(out.end(), text.begin(), text.end());
}

/// The none values of texts and numbers, whatever the target: low byte first.
void AppendLongText(std::vector<uint8_t>& out, ByteView text) {
    text = text.first(std::min<size_t>(text.size(), UINT16_MAX));
    AppendLe(out, static_cast<uint16_t>(text.size()));
    out.insert(out.end(), text.begin(), text.end());
}

}  // namespace

// -------------------------------------------------------------------------------------------------------- numbers

std::optional<NumberElement> NumberPresentationReader::Next() {
    uint8_t code = 0;
    // A skipped code has nothing behind it, so the next byte is a code again. The test for
    // remaining bytes is repeated because such a code may come last. Running out here is an
    // ordinary end, even without the closing zero.
    do {
        if (!Ok() || in_.Remaining() == 0) return std::nullopt;
        code = in_.U8();
    } while (code == kBeforeDecimal || code == kAfterDecimal);
    if (code == static_cast<uint8_t>(NumberCode::End)) return std::nullopt;

    NumberElement element;
    element.code = SplitCode(code, element);
    switch (element.code) {
        case NumberCode::None:
            element.text = in_.Take(in_.Le16());
            break;
        case NumberCode::LeadingSign:
        case NumberCode::TrailingSign:
            break;
        case NumberCode::ImpliedPlaces:
            element.places = in_.U8();
            break;
        case NumberCode::ItemThousands:
        case NumberCode::ItemDecimal:
            element.type = in_.Le16();
            element.text = in_.Take(in_.U8());
            break;
        default:
            // Up to 27 each number is a code, a code with flags or a skipped one, so a single
            // comparison finds the unknown. What is read behind an unknown code is dropped, since
            // Ok is false by then.
            ok_ = code <= static_cast<uint8_t>(NumberCode::TrailingPlusToo);
            element.text = in_.Take(in_.U8());
            break;
    }
    return Ok() ? std::optional(element) : std::nullopt;
}

void AppendNumberElement(std::vector<uint8_t>& presentation, const NumberElement& element, ByteOrder order) {
    presentation.push_back(JoinCode(element));
    switch (element.code) {
        // Nothing follows these codes. Appending End therefore writes just the zero that closes a
        // presentation.
        case NumberCode::End:
        case NumberCode::LeadingSign:
        case NumberCode::TrailingSign:
            return;
        case NumberCode::None:
            return AppendLongText(presentation, element.text);
        case NumberCode::ImpliedPlaces:
            return presentation.push_back(element.places);
        case NumberCode::ItemThousands:
        case NumberCode::ItemDecimal:
            // The only field that heeds the order; lengths do not depend on it.
            AppendOrdered(presentation, element.type, order);
            return AppendShortText(presentation, element.text);
        default:
            return AppendShortText(presentation, element.text);
    }
}

// ---------------------------------------------------------------------------------------------------------- dates

std::optional<DateElement> DatePresentationReader::Next() {
    constexpr auto kLiteral = static_cast<uint8_t>(DateCode::Literal);
    constexpr uint8_t kLowBits = 0x3F;
    // Older writers keep the digits of a fraction as characters.
    const auto digits = [](uint8_t byte) { return static_cast<uint8_t>(byte >= '0' ? byte - '0' : byte); };

    if (!Ok() || in_.Remaining() == 0) return std::nullopt;
    const uint8_t code = in_.U8();
    if (code == static_cast<uint8_t>(DateCode::End)) return std::nullopt;

    DateElement element;
    element.optional = (code & kDateOptional) != 0;
    // Bit 0x80 marks a literal, 0x40 an optional element; the low six bits are the length of a
    // literal or else the code. So 0xC2 is an optional literal of two bytes and 0x46 an optional
    // Month2.
    if ((code & kLiteral) != 0) {
        element.code = DateCode::Literal;
        element.text = in_.Take(code & kLowBits);
        return Ok() ? std::optional(element) : std::nullopt;
    }
    element.code = static_cast<DateCode>(code & kLowBits);
    if (element.code == DateCode::None || element.code == DateCode::Zero) {
        element.text = in_.Take(in_.U8());
    } else if (element.code == DateCode::Fraction) {
        element.minDigits = digits(in_.U8());
        element.maxDigits = digits(in_.U8());
    } else if (element.code == DateCode::End || element.code > DateCode::ZoneShort) {
        ok_ = false;
    }
    return Ok() ? std::optional(element) : std::nullopt;
}

void AppendDateElement(std::vector<uint8_t>& presentation, const DateElement& element) {
    const auto code = static_cast<uint8_t>(static_cast<uint8_t>(element.code) | (element.optional ? kDateOptional : 0));
    if (element.code == DateCode::Literal) {
        // 130 bytes become pieces of 63, 63 and 4, each with the optional bit if the element has
        // it. An empty literal writes nothing, not even a code.
        for (ByteView text = element.text; !text.empty();) {
            const ByteView piece = text.first(std::min(text.size(), kDateLiteralSize));
            // At most 63, so the size stays within the low six bits and leaves both flags alone.
            presentation.push_back(static_cast<uint8_t>(code | piece.size()));
            presentation.insert(presentation.end(), piece.begin(), piece.end());
            text = text.subspan(piece.size());
        }
        return;
    }
    presentation.push_back(code);
    if (element.code == DateCode::None || element.code == DateCode::Zero) {
        AppendShortText(presentation, element.text);
    } else if (element.code == DateCode::Fraction) {
        presentation.push_back(element.minDigits);
        presentation.push_back(element.maxDigits);
    }
}

// ---------------------------------------------------------------------------------------------------------- texts

ByteView ReadNoneText(ByteView entry) {
    ByteReader in(entry);
    if (in.U8() != static_cast<uint8_t>(NumberCode::None)) return {};
    return in.Take(in.Le16());
}

// The layout of a None element in a number presentation, without a closing zero: "NA" gives 1, 2,
// 0 and the two letters.
std::vector<uint8_t> WriteNoneText(ByteView text) {
    std::vector<uint8_t> entry = {static_cast<uint8_t>(NumberCode::None)};
    AppendLongText(entry, text);
    return entry;
}

}  // namespace weft
