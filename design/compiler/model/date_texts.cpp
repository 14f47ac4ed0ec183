// How dates are spelled: the element row of Pool::Presentations, and the sizes that follow from it.

#include <algorithm>

#include "design/compiler/model/item_properties.h"
#include "design/compiler/model/target_texts.h"
#include "formats/date_widths.h"
#include "formats/presentations.h"
#include "textcodec/textcodec.h"

namespace weft::compiler {
namespace {

/// Fields of the time's end: behind them the minimum counts again after an optional part.
bool EndsOptionalPart(const DateElement& element) {
    switch (element.code) {
        case DateCode::AmPm:
        case DateCode::ZoneOffset:
        case DateCode::ZoneName:
        case DateCode::ZoneOffsetColon:
        case DateCode::ZoneShortColon:
        case DateCode::ZoneShort:
            return true;
        case DateCode::Separator:
            // A required separator ends the optional part, while an optional one leaves it open.
            return !element.optional;
        default:
            return false;
    }
}

/// The characters for year, month, day and day of the week may be in the Japanese code page; all else is UTF-8.
std::u16string LiteralText(ByteView bytes) {
    constexpr std::string_view kJapaneseWords[] = {"\x94\x4E", "\x8C\x8E", "\x93\xFA", "\x97\x6A\x93\xFA"};
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    if (std::ranges::find(kJapaneseWords, text) == std::end(kJapaneseWords)) return ToUtf16(text);
    // One character for each byte is room enough, and the extra zero ends the text. The return
    // below reads up to the first zero and so drops what was not filled.
    std::u16string wide(text.size() + 1, u'\0');
    textcodec_convertKanji(std::string(text).c_str(), wide.data(), static_cast<int32_t>(text.size()));
    return wide.c_str();
}

}  // namespace

// Writes the row as the texts for none and zero, the elements of the format, and an end mark. The
// sizes are counted in bytes of the target's character set along the way. With nothing to write,
// the type keeps its presentation and sizes as they were.
void CompileDateText(Compilation& c, CompiledType& type, const StructDateTimeAttributesEx& date,
                     const ItemTexts& texts) {
    const CharsetCode charset = texts.Charset();
    const size_t width = CharacterWidth(charset);

    std::vector<uint8_t> elements;
    const std::vector<uint8_t> none = texts(date.byBuildNone), zero = texts(date.byBuildZero);
    if (!none.empty()) AppendDateElement(elements, {DateCode::None, false, none});
    if (!zero.empty()) AppendDateElement(elements, {DateCode::Zero, false, zero});

    size_t minimum = 0, maximum = 0;
    bool isOptional = false;
    // A negative length counts as 0, and one beyond the buffer is cut to it.
    const auto length = static_cast<size_t>(std::clamp<int>(date.nDTLen, 0, TextBuffers::kBytes));
    for (DatePresentationReader format(ByteView(date.byDTDString, length)); auto element = format.Next();) {
        if (element->code == DateCode::Literal) {
            const std::vector<uint8_t> text = texts(LiteralText(element->text));
            if (!isOptional && !element->optional) minimum += text.size();
            maximum += text.size();
            // The element only views the coded text, so it must be appended before this block ends
            // and the text is gone.
            element->text = text;
            AppendDateElement(elements, *element);
            continue;
        }
        const DateWidth field = WidthOf(*element, date.byLanguage, charset);
        if (element->optional) isOptional = true;
        // Take four fields of 2 bytes each: a required one, an optional one, a required one, and a
        // required zone. The third does not count for the minimum, as the optional part is still
        // open; the zone closes it and counts. That gives a minimum of 4 and a maximum of 8.
        if (EndsOptionalPart(*element)) isOptional = element->optional;
        if (!isOptional) minimum += field.minimum * width;
        maximum += field.maximum * width;
        AppendDateElement(elements, *element);
    }
    if (elements.empty()) return;
    elements.push_back(static_cast<uint8_t>(DateCode::End));

    ItemFields& item = type.record.item;
    item.presentation = c.Intern(Pool::Presentations, ByteView(elements));
    // Either text stands in place of the whole date, so it widens the range and is not added to
    // it. A date of 8 bytes with a none text of 4 has sizes 4 to 8. An absent text must not pull
    // the minimum down to 0.
    for (const size_t other : {none.size(), zero.size()}) {
        if (other != 0) minimum = std::min(minimum, other);
        maximum = std::max(maximum, other);
    }
    item.minSize = static_cast<uint16_t>(std::min<size_t>(minimum, UINT16_MAX));
    item.maxSize = static_cast<uint16_t>(std::min<size_t>(maximum, UINT16_MAX));
}

}  // namespace weft::compiler
