/*
 * Decodes a presentation into the DateFormat that ReadDate walks along. Texts for no value and for
 * zero are set aside, and everything else becomes an element, in order, with the words of literals
 * gathered in one string.
 */
#include "engine/values/date_text.h"

#include "engine/values/date_codes.h"
#include "engine/values/date_names.h"
#include "engine/values/plain_text.h"

namespace weft {

using date_codes::InfoOf;
using date_codes::Part;

DateFormat DecodeDateFormat(const TextState& state, const Charset& set, uint8_t language, ByteView presentation) {
    DateFormat format;
    format.names = &GetDateNames(set, language);
    const auto plain = [&](ByteView bytes) { return std::string(PlainText(state, set, AsText(bytes)).View()); };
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
            // An offset stays valid when `texts` grows or the format is copied, as a pointer would
            // not.
            item.textAt = static_cast<uint32_t>(format.texts.size());
            item.textSize = static_cast<uint8_t>(text.size());
            item.beforeOptional = element->optional;
            format.texts += text;
        } else if (element->optional && element->code != DateCode::Separator && !format.elements.empty()) {
            // Tells the reader that the literal before this optional field may be missing along
            // with it.
            format.elements.back().beforeOptional |= format.elements.back().code == DateCode::Literal;
        }
        const Part part = InfoOf(element->code).part;
        format.hasDate |= part == Part::Date;
        format.hasTime |= part == Part::Time;
        format.elements.push_back(item);
    }
    format.ok = reader.Ok();
    // Built from the format itself, so it has to wait until the elements are in place.
    format.fixed = FixedDate(format);
    return format;
}

}  // namespace weft
