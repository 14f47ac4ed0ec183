/*
 * Turns the text of a date into a DateTime in two stages. A walk along the format's elements
 * collects raw numbers in fields_, where a negative number counts as not given; then year, day and
 * time are checked and combined from them, in that order. The reading methods share the position
 * at_ and may leave it moved when they fail, so the walk has to put it back. ReadDate tries its
 * shortcuts for whole texts before it starts any of this.
 */
#include <algorithm>
#include <array>

#include "engine/values/date_codes.h"
#include "engine/values/date_names.h"
#include "engine/values/date_text.h"
#include "host/texts.h"

namespace weft {
namespace {

using namespace date_codes;

// Good for one reading: at_ and fields_ are not reset, and format, rules and text are only
// referred to, so they must outlive the reader.
class DateReader {
  public:
    DateReader(const DateFormat& format, const DateRules& rules, std::string_view text)
        : format_(format), rules_(rules), text_(text) {}

    DateReading Read() {
        DateReading reading;
        const bool matched = Walk();
        reading.used = at_;
        // PutTogether may fail with the value half filled, so the kind becomes Value only after it
        // has succeeded.
        if (matched && PutTogether(reading.value)) reading.kind = DateReading::Kind::Value;
        return reading;
    }

  private:
    using Element = DateFormat::Element;

    std::string_view Rest() const { return text_.substr(at_); }

    // With a format of hours, ":" and optional minutes, "10" lacks the ":" and skips it together
    // with the minutes. "10:x" passes the ":", finds no minutes and goes back before it, so 2
    // characters are used.
    bool Walk() {
        size_t beforeLiteral = std::string_view::npos;  // where to go back to when the field behind a literal is absent
        bool omitted = false;
        const std::vector<Element>& elements = format_.elements;
        for (size_t i = 0; i < elements.size(); ++i) {
            const Element& element = elements[i];
            if (element.code == DateCode::Separator) {
                // A separator takes no text. One that is not optional ends the leave to omit later
                // time fields.
                omitted = omitted && element.optional;
                continue;
            }
            if (element.code == DateCode::Literal) {
                const std::string_view literal = format_.Text(element);
                if (Rest().starts_with(literal)) {
                    beforeLiteral = at_;
                    at_ += literal.size();
                    continue;
                }
                const bool hasNext = i + 1 < elements.size();
                // At the text's end the mark before a fraction may be missing. ReadFraction then
                // accepts that there are no digits, even where the format demands some.
                if (hasNext && elements[i + 1].code == DateCode::Fraction && Rest().empty()) continue;
                if (!hasNext || !(element.beforeOptional || MayFollowOmitted(elements[i + 1], omitted))) return false;
                omitted = true;
                // The field behind the missing literal is skipped unread, since both are left out
                // together.
                ++i;
                continue;
            }
            const size_t start = at_;
            if (!ReadField(element)) {
                // The field may have failed after several characters; an invalid text reports
                // where the field began.
                at_ = start;
                if (!element.optional && !MayFollowOmitted(element, omitted)) return false;
                omitted = true;
                if (beforeLiteral != std::string_view::npos) at_ = beforeLiteral;
            }
            beforeLiteral = std::string_view::npos;
        }
        return true;
    }

    // After an omission, time fields may be missing even when the format does not mark them
    // optional. Date fields get no such leave.
    static bool MayFollowOmitted(const Element& element, bool omitted) {
        return omitted && InfoOf(element.code).part == Part::Time;
    }

    bool ReadField(const Element& element) {
        const CodeInfo& info = InfoOf(element.code);
        // Codes that are plain numbers name their member of Fields in the table and need no case
        // below.
        if (info.field) {
            if (element.code == DateCode::Hour12Of2 || element.code == DateCode::Hour12) fields_.clockOf12 = true;
            return ReadDigits(info.minDigits, info.maxDigits, fields_.*info.field);
        }
        const DateNames& names = *format_.names;
        switch (element.code) {
            case DateCode::MonthName:
                return ReadName(names.months, fields_.month);
            case DateCode::MonthShortName:
                return ReadName(names.shortMonths, fields_.month);
            case DateCode::DayName:
                return ReadName(names.days, fields_.weekday) || ReadJapaneseDay();
            case DateCode::DayShortName:
                return ReadName(names.shortDays, fields_.weekday) || ReadJapaneseDay();
            case DateCode::Fraction:
                return ReadFraction(element);
            case DateCode::AmPm:
                return ReadHalf();
            case DateCode::ZoneName:
                return ReadZoneName();
            case DateCode::Quarter:
                if (Rest().starts_with('Q')) ++at_;
                return ReadDigits(1, 1, fields_.quarter);
            case DateCode::EraNameYear:
                // "令和05" gives era 5 and year 5; with a single digit the field fails.
                return ReadName(kEraNames, fields_.era) && ReadDigits(2, 2, fields_.eraYear);
            case DateCode::EraInitialYear: {
                const size_t era = Rest().empty() ? std::string_view::npos : kEraInitials.find(UpperAscii(text_[at_]));
                if (era == std::string_view::npos) return false;
                ++at_;
                fields_.era = static_cast<int16_t>(era + 1);
                return ReadDigits(2, 2, fields_.eraYear);
            }
            case DateCode::ZoneOffset:
                return ReadZone(false, true);
            case DateCode::ZoneOffsetColon:
                return ReadZone(true, true);
            case DateCode::ZoneShortColon:
                return ReadZone(true, false);
            case DateCode::ZoneShort:
                return ReadZone(false, false);
            default:
                return true;
        }
    }

    // Takes digits greedily up to `most`. With too few it fails with at_ already moved, but leaves
    // `value` as it was, which ReadZone relies on for its minutes.
    bool ReadDigits(int least, int most, int16_t& value) {
        int number = 0, count = 0;
        for (; count < most && at_ < text_.size(); ++count, ++at_) {
            // Characters below '0' wrap round to huge unsigned numbers, so the one comparison with
            // 9 refuses them too.
            const unsigned digit = static_cast<unsigned char>(text_[at_]) - unsigned{'0'};
            if (digit > 9) break;
            number = number * 10 + static_cast<int>(digit);
        }
        if (count < least) return false;
        value = static_cast<int16_t>(number);
        return true;
    }

    /// The longest of the names that stands here; `value` counts them from 1.
    template <class Names>
    bool ReadName(const Names& names, int16_t& value) {
        // Starting from 0 keeps empty names from matching. Of equally long names the first wins,
        // and without a match neither at_ nor `value` changes, so callers can try another table at
        // once.
        size_t longest = 0;
        for (size_t i = 0; i < names.size(); ++i) {
            const std::string_view name = names[i];
            if (name.size() <= longest || !EqualFolded(Rest().substr(0, name.size()), name)) continue;
            longest = name.size();
            value = static_cast<int16_t>(i + 1);
        }
        at_ += longest;
        return longest != 0;
    }

    bool Skip(std::string_view word) {
        if (!Rest().starts_with(word)) return false;
        at_ += word.size();
        return true;
    }

    // Takes "月", "月曜日" or "（月）", each giving 2. Within the wide parentheses the closing one must
    // follow the single character directly.
    bool ReadJapaneseDay() {
        const bool inParentheses = Skip(kWideOpen);
        if (!ReadName(kJapaneseWeekdays, fields_.weekday)) return false;
        if (inParentheses) return Skip(kWideClose);
        Skip(kWeekdayWord);
        return true;
    }

    bool ReadHalf() {
        int16_t half = 0;
        const bool inParentheses = Skip(kWideOpen);
        if (!ReadName(format_.names->halves, half)) {
            // English and Japanese words are accepted whatever the format's language, but its own
            // come first.
            if (!ReadName(kEnglishHalves, half) && !ReadName(kJapaneseHalves, half)) return false;
        }
        // ReadName counts from 1, so "PM" arrives as 2 and is kept as 1, the value PutTime takes
        // for the afternoon.
        fields_.half = static_cast<int16_t>(half - 1);
        return !inParentheses || Skip(kWideClose);
    }

    bool ReadFraction(const Element& element) {
        int count = 0;
        uint32_t nanoseconds = 0;
        for (; count < element.maxDigits && at_ < text_.size(); ++count, ++at_) {
            const unsigned digit = static_cast<unsigned char>(text_[at_]) - unsigned{'0'};
            if (digit > 9) break;
            // Digits beyond the precision are consumed but dropped, so they are cut off and not
            // rounded.
            if (count < kFractionDigits) nanoseconds = nanoseconds * 10 + digit;
        }
        // Scales short fractions up to nanoseconds: "25" becomes 250000000.
        for (int digits = count; digits < kFractionDigits; ++digits) nanoseconds *= 10;
        // No digits leave hasFraction untouched, so the value will not claim to have a fraction.
        if (count == 0) return element.minDigits == 0 || Rest().empty();
        fields_.nanoseconds = nanoseconds;
        fields_.hasFraction = true;
        return count >= element.minDigits;
    }

    bool ReadZoneName() {
        for (size_t zone = 0; zone < kZoneNames.size(); ++zone) {
            // Entries of "#" are gaps in the numbering and match nothing. Names are compared at
            // their full three characters, so "BT " needs its blank.
            if (kZoneNames[zone][0] == '#' || !EqualFolded(Rest().substr(0, 3), kZoneNames[zone])) continue;
            const int index = static_cast<int>(zone);
            constexpr int kNewZealand = 12, kDay = 24, kEastern = -5;
            // The index itself holds the offset: "EST" is 5 and gives -5, "JST" is 15 and gives 24
            // - 15 = 9, "PDT" is 27 and gives -5 - 3 = -8, its standard time.
            const int hours = index >= kFirstDaylightZone ? kEastern - (index - kFirstDaylightZone)
                              : index < kNewZealand       ? -index
                                                          : kDay - index;
            at_ += 3;
            fields_.zone = static_cast<int16_t>(hours * 100);
            fields_.hasZone = true;
            fields_.daylight = index >= kFirstDaylightZone;
            return true;
        }
        return false;
    }

    bool ReadZone(bool colon, bool minutesRequired) {
        const std::string_view rest = Rest();
        if (rest.empty()) return false;
        fields_.hasZone = true;
        fields_.zone = 0;
        // "ZP6" is a zone's name, not "Z" and more.
        if (UpperAscii(rest[0]) == 'Z') {
            ++at_;
            return rest.size() == 1 || UpperAscii(rest[1]) != 'P';
        }
        if (rest[0] != '+' && rest[0] != '-') return false;
        ++at_;
        int16_t hours = 0, minutes = 0;
        if (!ReadDigits(2, 2, hours)) return false;
        const size_t behindHours = at_;
        // Where minutes may be missing, the position returns to just behind the hours, so that
        // "+05:3" is read as "+05" and ":3" remains.
        if ((colon && !Skip(":")) || !ReadDigits(2, 2, minutes)) {
            if (minutesRequired) return false;
            at_ = behindHours;
        }
        // The sign is applied to hours and minutes together: "-03:30" becomes -330, which
        // MinuteAtGreenwich can split into -3 and -30.
        const int offset = hours * 100 + minutes;
        fields_.zone = static_cast<int16_t>(rest[0] == '-' ? -offset : offset);
        return true;
    }

    // The year has to come first, because PutDay needs it for the length of February and of the
    // year.
    bool PutTogether(DateTime& value) const { return PutYear(value) && PutDay(value) && PutTime(value); }

    bool PutYear(DateTime& value) const {
        constexpr int kCentury = 100;
        const bool hasDate = fields_.year4 >= 0 || fields_.year2 >= 0 || fields_.era >= 0 || fields_.month >= 0 ||
                             fields_.day >= 0 || fields_.dayOfYear >= 0;
        if (!hasDate) return true;
        // Any date field sets Century, but Year is set only if the text had one. A day and month
        // alone are thus no full date.
        value.parts.Set(DatePart::Century);
        if (fields_.year4 >= 0 || fields_.era >= 0) {
            // A four-digit year outranks an era. Otherwise era 5, year 5 gives 2018 + 5 = 2023.
            value.year =
                fields_.year4 >= 0 ? fields_.year4 : static_cast<int16_t>(EraBaseYear(fields_.era) + fields_.eraYear);
            value.parts.Set(DatePart::Year);
            return fields_.year4 != 0 || !rules_.refuseYearZero;
        }
        // A missing year counts as 00 here, so that the day can still be checked against some
        // year.
        const int year = std::max<int>(fields_.year2, 0);
        if (fields_.year2 >= 0) value.parts.Set(DatePart::Year);
        // With base century 19 and pivot 50, 49 is below the pivot and becomes 2049, while 50
        // becomes 1950. Without the sliding century, a clock in 2024 makes 50 into 2050.
        const int century =
            rules_.slidingCentury ? rules_.baseCentury + (year < rules_.pivot) : rules_.currentYear / kCentury;
        value.year = static_cast<int16_t>(century * kCentury + year);
        return value.year >= 0;
    }

    bool PutDay(DateTime& value) const {
        int month = fields_.month, day = fields_.day;
        // The day of the year counts only when the text gave neither month nor day.
        if (fields_.dayOfYear >= 0 && month < 0 && day < 0) {
            if (fields_.dayOfYear == 0 || fields_.dayOfYear > 365 + IsLeapYear(value.year)) return false;
            month = 1;
            // Day 60 of 2023 loses 31 and then 28, which leaves 1 March; in 2024 it stops at 29
            // February. The check above guarantees an end, as DaysInMonth gives 0 after December.
            for (day = fields_.dayOfYear; day > DaysInMonth(value.year, month); ++month) {
                day -= DaysInMonth(value.year, month);
            }
        }
        if (month >= 0) {
            if (month < 1 || month > 12) return false;
            value.month = static_cast<uint8_t>(month);
            value.parts.Set(DatePart::Month);
        }
        if (day >= 0) {
            constexpr int kLongMonth = 1;
            // A day without a month is measured against January, so up to 31 is accepted.
            if (day < 1 || day > DaysInMonth(value.year, month < 0 ? kLongMonth : month)) return false;
            value.day = static_cast<uint8_t>(day);
            value.parts.Set(DatePart::Day);
        }
        // Quarter and week are kept as read; QuarterOfYear and WeekOfYear prefer them to their own
        // reckoning.
        if (fields_.quarter >= 0) value.quarter = static_cast<uint8_t>(fields_.quarter);
        if (fields_.week >= 0) value.week = static_cast<uint8_t>(fields_.week);
        if (fields_.weekday < 0) return true;
        // Must be worked out before value.weekday is set, since DayOfWeek would return that figure
        // and the comparison would always hold. It is 0 for incomplete dates and years up to 1600,
        // where any weekday passes.
        const int weekday = value.HasFullDate() ? DayOfWeek(value) : 0;
        value.weekday = static_cast<uint8_t>(fields_.weekday);
        return weekday == 0 || weekday == fields_.weekday;
    }

    bool PutTime(DateTime& value) const {
        constexpr int kNoon = 12, kMidnight = 24, kLastMinute = 59;
        // Fields that were not given are negative and pass. A second of 60 is refused.
        if (fields_.minute > kLastMinute || fields_.second > kLastMinute || fields_.hour > kMidnight) return false;
        if (fields_.hour >= 0) {
            int hour = fields_.hour;
            if (fields_.clockOf12 || fields_.half >= 0) {
                // "13 AM" is refused, but "13 PM" is accepted and stays 13. An hour of 24 is left
                // as it is.
                if (hour > kNoon && hour != kMidnight && fields_.half != 1) return false;
                // Turning 12 into 0 first makes one addition serve the whole afternoon: 12 AM is
                // 0, 12 PM is 0 + 12 = 12, 1 PM is 13.
                if (hour == kNoon) hour = 0;
                if (hour < kNoon && fields_.half == 1) hour += kNoon;
            }
            value.hour = static_cast<uint8_t>(hour);
            value.parts.Set(DatePart::Hour);
        }
        if (fields_.minute >= 0) {
            value.minute = static_cast<uint8_t>(fields_.minute);
            value.parts.Set(DatePart::Minute);
        }
        if (fields_.second >= 0) {
            value.second = static_cast<uint8_t>(fields_.second);
            value.parts.Set(DatePart::Second);
        }
        value.nanoseconds = fields_.nanoseconds;
        value.parts.Set(DatePart::Fraction, fields_.hasFraction);
        value.zone = fields_.zone;
        // Named daylight zones are stored with their standard offset, "EDT" as -500, and this flag
        // tells MinuteAtGreenwich to add the hour.
        value.daylight = value.zoneIsStandard = fields_.daylight;
        value.parts.Set(DatePart::Zone, fields_.hasZone);
        return true;
    }

    const DateFormat& format_;
    const DateRules& rules_;
    std::string_view text_;
    size_t at_ = 0;
    Fields fields_;
};

}  // namespace

DateReading ReadDate(const DateFormat& format, const DateRules& rules, std::string_view text) {
    DateReading reading;
    // The shortcuts below stand for the whole text; the walk reports a position of its own.
    reading.used = text.size();
    if (const std::optional<DateTime> value = format.fixed.Read(text)) {
        reading.kind = DateReading::Kind::Value;
        reading.value = *value;
        return reading;
    }
    // An empty noneText means that the format has none. Without this test an empty text would
    // match it.
    if (!format.noneText.empty() && text == format.noneText) {
        reading.kind = DateReading::Kind::None;
        return reading;
    }
    if (!format.zeroText.empty() && text == format.zeroText) {
        reading.kind = DateReading::Kind::Value;
        reading.value = ZeroDateTime();
        return reading;
    }
    return DateReader(format, rules, text).Read();
}

}  // namespace weft
