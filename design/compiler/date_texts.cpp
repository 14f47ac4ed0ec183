// How dates are spelled: the element row of Pool::Presentations, and the sizes that follow from it.

#include <algorithm>

#include "design/compiler/item_properties.h"
#include "design/compiler/target_texts.h"
#include "formats/presentations.h"
#include "textcodec/textcodec.h"

namespace weft::compiler {
namespace {

/// Characters that a field has at least and at most.
struct Width {
    unsigned minimum = 0, maximum = 0;
};

/// How the names and signs of a field are measured, as Japanese texts have other ones. "AM" and "PM" are also written
/// there.
Width NameWidth(DateCode code, bool isJapanese, CharsetCode charset) {
    struct Row {
        DateCode code;
        Width western, units, korvaneKanji, utf8, other;  // the last four: of Japanese texts
    };
    // In Japanese texts a name can take several bytes per character: in UTF-8 DayName has {9, 9},
    // three characters of three bytes each, and AmPm {2, 6}, as "AM" has two bytes and two kanji
    // have six. The units column counts UTF-16 units instead, which CompileDateText multiplies by
    // the character width.
    constexpr Row kRows[] = {
        {DateCode::AmPm, {2, 2}, {2, 2}, {2, 6}, {2, 6}, {2, 4}},
        {DateCode::DayName, {6, 9}, {3, 3}, {6, 10}, {9, 9}, {6, 6}},
        {DateCode::DayShortName, {3, 3}, {3, 3}, {6, 8}, {3, 9}, {6, 6}},
        {DateCode::EraNameYear, {6, 8}, {3, 4}, {6, 8}, {7, 8}, {5, 6}},
    };
    // The row is used unchecked, so only the four codes in the table may come here, as FieldWidth
    // sees to.
    const Row& row = *std::ranges::find(kRows, code, &Row::code);
    if (!isJapanese) return row.western;
    if (charset == kCharsetUtf16Be || charset == kCharsetUtf16Le) return row.units;
    if (charset == kCharsetKorvaneKanji) return row.korvaneKanji;
    if (charset == kCharsetCiiKanji && code == DateCode::EraNameYear) return row.korvaneKanji;
    return charset == kCharsetUtf8 ? row.utf8 : row.other;
}

bool IsName(DateCode code) {
    constexpr DateCode kNames[] = {DateCode::MonthName, DateCode::MonthShortName, DateCode::DayName,
                                   DateCode::DayShortName, DateCode::AmPm};
    return std::ranges::find(kNames, code) != std::end(kNames);
}

Width FieldWidth(const DateElement& element, uint8_t language, CharsetCode charset) {
    constexpr uint8_t kJapanese = 1;
    constexpr Width kForeignName = {1, 20};  // a run takes the names of all other languages from its locales
    // Has to come before the switch, which would give these names the widths of English ones, such
    // as 3 to 9 for a month.
    if (language > kJapanese && IsName(element.code)) return kForeignName;
    // There every digit and sign takes two bytes.
    const unsigned wide = charset == kCharsetCiiKanji ? 2 : 1;
    switch (element.code) {
        case DateCode::End:
        case DateCode::None:
        case DateCode::Separator:
        case DateCode::Zero:
            return {};
        case DateCode::Year4:
            return {4 * wide, 4 * wide};
        case DateCode::MonthName:
            return {3, 9};
        case DateCode::MonthShortName:
        case DateCode::ZoneName:
            return {3, 3};
        case DateCode::Month:
        case DateCode::Day:
        case DateCode::Hour12:
        case DateCode::Hour24:
        case DateCode::Minute:
        case DateCode::Second:
        case DateCode::Week:
            // One or two digits, so a width of 1 to 2, or 2 to 4 for kCharsetCiiKanji.
            return {wide, 2 * wide};
        case DateCode::DayOfYear3:
            return {3 * wide, 3 * wide};
        case DateCode::Fraction:
            return {element.minDigits, element.maxDigits};
        case DateCode::AmPm:
        case DateCode::DayName:
        case DateCode::DayShortName:
        case DateCode::EraNameYear:
            return NameWidth(element.code, language == kJapanese, charset);
        case DateCode::ZoneOffset:
        case DateCode::ZoneShort:
            return {wide, 5 * wide};
        case DateCode::ZoneOffsetColon:
        case DateCode::ZoneShortColon:
            return {wide, 6 * wide};
        case DateCode::EraInitialYear:
            return {2, 3};
        case DateCode::Quarter:
            return {2, 2};
        default:
            return {2 * wide, 2 * wide};
    }
}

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
            return !element.optional;
        default:
            return false;
    }
}

/// The characters for year, month, day and day of the week may be in the Japanese code page; all else is UTF-8.
std::u16string LiteralText(ByteView bytes) {
    constexpr std::string_view kJapaneseWords[] = {"\x94\x4E", "\x8C\x8E", "\x93\xFA", "\x97\x6A\x93\xFA"};
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    // Only a literal that is one of these words as a whole is converted; one with further
    // characters counts as UTF-8.
    if (std::ranges::find(kJapaneseWords, text) == std::end(kJapaneseWords)) return ToUtf16(text);
    // One unit per byte is enough, as these characters take two bytes each, and the extra zero
    // ends the text. The result is then cut at the first zero.
    std::u16string wide(text.size() + 1, u'\0');
    textcodec_convertKanji(std::string(text).c_str(), wide.data(), static_cast<int32_t>(text.size()));
    return wide.c_str();
}

}  // namespace

void CompileDateText(Compilation& c, CompiledType& type, const StructDateTimeAttributesEx& date,
                     const ItemTexts& texts) {
    const CharsetCode charset = texts.Charset();
    const size_t width = CharacterWidth(charset);

    std::vector<uint8_t> elements;
    // These two go in front of the fields, each only when it has a text.
    const std::vector<uint8_t> none = texts(date.byBuildNone), zero = texts(date.byBuildZero);
    if (!none.empty()) AppendDateElement(elements, {DateCode::None, false, none});
    if (!zero.empty()) AppendDateElement(elements, {DateCode::Zero, false, zero});

    size_t minimum = 0, maximum = 0;
    // While this is set, fields add to the maximum only. With single-byte characters, a four-digit
    // year, a month and a day followed by an optional hour give a minimum of 4 + 1 + 1 = 6 and a
    // maximum of 4 + 2 + 2 + 2 = 10.
    bool isOptional = false;
    // Clamped before the cast, which would make a huge size of a negative length; -1 counts as an
    // empty format.
    const auto length = static_cast<size_t>(std::clamp<int>(date.nDTLen, 0, TextBuffers::kBytes));
    for (DatePresentationReader format(ByteView(date.byDTDString, length)); auto element = format.Next();) {
        if (element->code == DateCode::Literal) {
            const std::vector<uint8_t> text = texts(LiteralText(element->text));
            if (!isOptional && !element->optional) minimum += text.size();
            maximum += text.size();
            // The element only views the text, so it has to be appended before `text` goes out of
            // scope.
            element->text = text;
            AppendDateElement(elements, *element);
            continue;
        }
        const Width field = FieldWidth(*element, date.byLanguage, charset);
        if (element->optional) isOptional = true;
        // Must follow the line above: a required AM or PM behind optional seconds clears the flag
        // again and so counts its 2 characters.
        if (EndsOptionalPart(*element)) isOptional = element->optional;
        if (!isOptional) minimum += field.minimum * width;
        maximum += field.maximum * width;
        AppendDateElement(elements, *element);
    }
    // With no format and no special texts the item keeps the presentation and sizes it had.
    if (elements.empty()) return;
    elements.push_back(static_cast<uint8_t>(DateCode::End));

    ItemFields& item = type.record.item;
    item.presentation = c.Intern(Pool::Presentations, ByteView(elements));
    for (const size_t other : {none.size(), zero.size()}) {
        // Each special text can stand in for the whole date, so it widens the range: a date of 8
        // bytes with a 4-byte text has 4 to 8. An empty one is left out, or the minimum would drop
        // to 0.
        if (other != 0) minimum = std::min(minimum, other);
        maximum = std::max(maximum, other);
    }
    item.minSize = static_cast<uint16_t>(std::min<size_t>(minimum, UINT16_MAX));
    item.maxSize = static_cast<uint16_t>(std::min<size_t>(maximum, UINT16_MAX));
}

}  // namespace weft::compiler
