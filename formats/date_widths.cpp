#include "formats/date_widths.h"

#include <algorithm>

namespace weft {
namespace {

/// How the names and signs of a field are measured, as Japanese texts have other ones. "AM" and "PM" are also written
/// there.
DateWidth NameWidth(DateCode code, bool isJapanese, CharsetCode charset) {
    struct Row {
        DateCode code;
        DateWidth western, units, korvaneKanji, utf8, other;  // the last four: of Japanese texts
    };
    constexpr Row kRows[] = {
        {DateCode::AmPm, {2, 2}, {2, 2}, {2, 6}, {2, 6}, {2, 4}},
        {DateCode::DayName, {6, 9}, {3, 3}, {6, 10}, {9, 9}, {6, 6}},
        {DateCode::DayShortName, {3, 3}, {3, 3}, {6, 8}, {3, 9}, {6, 6}},
        {DateCode::EraNameYear, {6, 8}, {3, 4}, {6, 8}, {7, 8}, {5, 6}},
    };
    const Row& row = *std::ranges::find(kRows, code, &Row::code);
    const bool isWide = charset == kCharsetUtf16Be || charset == kCharsetUtf16Le;
    // Eras have no other names.
    if (!isJapanese && !(isWide && code == DateCode::EraNameYear)) return row.western;
    if (isWide) return row.units;
    if (charset == kCharsetKorvaneKanji) return row.korvaneKanji;
    if (charset == kCharsetCiiKanji && code == DateCode::EraNameYear) return row.korvaneKanji;
    constexpr unsigned kEscapes = 6;  // into two-byte characters and back
    if (charset == kCharsetJis) return {row.other.minimum, row.other.maximum + kEscapes};
    return charset == kCharsetUtf8 ? row.utf8 : row.other;
}

bool IsName(DateCode code) {
    constexpr DateCode kNames[] = {DateCode::MonthName, DateCode::MonthShortName, DateCode::DayName,
                                   DateCode::DayShortName, DateCode::AmPm};
    return std::ranges::find(kNames, code) != std::end(kNames);
}

}  // namespace

DateWidth WidthOf(const DateElement& element, uint8_t language, CharsetCode charset) {
    constexpr uint8_t kJapanese = 1;
    constexpr DateWidth kForeignName = {1, 20};  // a run takes the names of all other languages from its locales
    if (language > kJapanese && IsName(element.code)) return kForeignName;
    // There every digit and sign takes two bytes.
    const unsigned wide = charset == kCharsetCiiKanji ? 2 : 1;
    const unsigned monthName = charset == kCharsetKorvaneKanji ? 2 : 3;  // there months are written as digits
    switch (element.code) {
        case DateCode::End:
        case DateCode::None:
        case DateCode::Separator:
        case DateCode::Zero:
            return {};
        case DateCode::Year4:
            return {4 * wide, 4 * wide};
        case DateCode::MonthName:
            return {monthName, 9};
        case DateCode::MonthShortName:
            return {monthName, 3};
        case DateCode::ZoneName:
            return {3, 3};
        case DateCode::Month:
        case DateCode::Day:
        case DateCode::Hour12:
        case DateCode::Hour24:
        case DateCode::Minute:
        case DateCode::Second:
        case DateCode::Week:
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

}  // namespace weft
