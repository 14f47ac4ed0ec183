/*
 * Turns a date value into text by walking the elements of a format and appending to the caller's
 * string. AppendDate first settles the cases that need no walk, in this order: the format's fixed
 * path, a null or empty value, a zero value. Otherwise a short-lived DateWriter asks for each
 * field whether the value holds it, then writes the value, zeros, a placeholder, or nothing. The
 * omitted_ flag carries an omission forward to later fields, and complete_ becomes the result that
 * tells the caller whether placeholders had to stand in.
 */
#include <algorithm>
#include <cstdlib>

#include "engine/values/date_codes.h"
#include "engine/values/date_names.h"
#include "engine/values/date_text.h"

namespace weft {
namespace {

using namespace date_codes;

// Holds references to its arguments, the output included, so it must not outlive them. Write does
// not reset complete_, so one object serves one call.
class DateWriter {
  public:
    DateWriter(const DateFormat& format, const DateRules& rules, const DateTime& value, std::string& out)
        : format_(format), rules_(rules), value_(value), out_(out) {}

    // Returns false when a required field had no value; the text with its placeholders has been
    // appended even then.
    bool Write() {
        constexpr size_t kNone = std::string::npos;
        size_t literalAt = kNone;  // the last literal, when it goes with the field behind it
        for (const DateFormat::Element& element : format_.elements) {
            if (element.code == DateCode::Literal) {
                // A literal is written at once and taken back if the field behind it is left out.
                // After "12" in an empty string, ":" starts at position 2; if optional minutes are
                // missing, the string is cut back to 2 and reads "12" again.
                literalAt = element.beforeOptional || omitted_ ? out_.size() : kNone;
                out_ += format_.Text(element);
                continue;
            }
            if (element.code == DateCode::Separator) {
                // A separator writes nothing. An omission passes over an optional one, while a
                // required one ends it, so that clock fields behind it are no longer dropped for
                // that reason.
                omitted_ = omitted_ && element.optional;
                continue;
            }
            if (!WriteField(element)) {
                if (literalAt != kNone) out_.resize(literalAt);
                omitted_ = true;
            }
            // The literal belongs to the nearest field behind it. Without this reset a later
            // omission would cut away a field that has already been written.
            literalAt = kNone;
        }
        return complete_;
    }

  private:
    using enum DateCode;

    /// False when an optional field is left out.
    bool WriteField(const DateFormat::Element& element) {
        const DateCode code = element.code;
        // Fractions must branch off before IsGiven, whose default case would test them for a time
        // zone.
        if (code == DateCode::Fraction) return WriteFraction(element);
        if (IsGiven(code)) {
            WriteValue(code);
            return true;
        }
        // Omission is decided before the zero rules below; otherwise optional clock fields would
        // show as 00 for a date without a time.
        if (element.optional || IsLeftOut(code)) return false;
        // A date alone stands for the start of its day, so required clock fields become zeros and
        // the text still counts as complete.
        if (IsClockField(code) && IsWholeBeyond(code)) {
            out_.append(InfoOf(code).minDigits, '0');
            return true;
        }
        // The zero clock is midnight, which lies in the first half of the day.
        if (code == AmPm && IsWholeBeyond(Hour24)) {
            out_ += format_.names->halves[0];
            return true;
        }
        WriteMissing(code);
        complete_ = false;
        return true;
    }

    /// Goes with an optional part before it that is not there.
    bool IsLeftOut(DateCode code) const {
        // Clock fields go as soon as something before them was omitted. Other fields of the time
        // part go only if the value has no time at all.
        return omitted_ && (IsClockField(code) || (InfoOf(code).part == Part::Time && !value_.HasAnyTime()));
    }

    bool IsGiven(DateCode code) const {
        switch (code) {
            case Year4:
            case Year2:
                return value_.Has(DatePart::Year) && !IsRefusedYear();
            case MonthName:
            case MonthShortName:
                // Names need a real month, because WriteValue indexes the tables with month - 1.
                // The numeric codes below ask just whether the month was given.
                return value_.month != 0;
            case Month2:
            case Month:
                return value_.Has(DatePart::Month);
            case Day2:
            case Day:
                return value_.Has(DatePart::Day);
            case DayOfYear3:
                return DayOfYear(value_) != 0;
            case DayName:
            case DayShortName:
                return DayOfWeek(value_) != 0;
            case Quarter:
                return QuarterOfYear(value_) != 0;
            case Week:
            case Week2:
                // A week can be stored in the value or derived from a full date, so either source
                // is enough.
                return value_.week != 0 || DayOfYear(value_) != 0;
            case EraNameYear:
                // Era number 0 means that no era applies; it must be refused here, since
                // WriteValue subtracts 1 to index the era tables.
                return format_.names->hasEras && value_.Has(DatePart::Year) && EraOf(value_).number != 0;
            case EraInitialYear:
                return value_.Has(DatePart::Year) && EraOf(value_).number != 0;
            case Hour12Of2:
            case Hour12:
            case Hour24Of2:
            case Hour24:
            case AmPm:
                return value_.Has(DatePart::Hour);
            case Minute2:
            case Minute:
                return value_.Has(DatePart::Minute);
            case Second2:
            case Second:
                return value_.Has(DatePart::Second);
            default:
                return value_.Has(DatePart::Zone);
        }
    }

    bool IsRefusedYear() const { return rules_.refuseYearZero && value_.year == 0; }

    /// The clock stands at zero there: what is larger was given, and nothing smaller.
    bool IsWholeBeyond(DateCode code) const {
        const auto& parts = value_.parts;
        if (parts.Has(DatePart::Fraction)) return false;
        const bool day = parts.Has(DatePart::Day), hour = parts.Has(DatePart::Hour);
        // The comparisons rely on the order of DateCode: hours before Minute2, minutes before
        // Second2. With day and hour given, minutes and seconds count as 00; with a minute given
        // but no day or hour, seconds stay missing.
        if (code >= Second2) return day || hour;
        if (parts.Has(DatePart::Second)) return false;
        if (code >= Minute2) return day || hour;
        return day && !parts.Has(DatePart::Minute);
    }

    // Fills the buffer from its end, padding with zeros up to `digits`: 7 with 2 digits gives
    // "07", 12 with 1 digit gives "12". The number must not be negative, and neither it nor the
    // padding may exceed eight digits.
    void WriteNumber(int number, int digits) {
        char text[8];
        int at = sizeof text;
        for (; number != 0 || digits > 0; number /= 10, --digits) text[--at] = static_cast<char>('0' + number % 10);
        out_.append(text + at, sizeof text - at);
    }

    void WriteValue(DateCode code) {
        constexpr int kNoon = 12, kMidnight = 24, kCentury = 100;
        const DateNames& names = *format_.names;
        // Hours 0, 12 and 24 read as 12 on this clock, and 13 as 1.
        const int hour12 = value_.hour % kNoon == 0 ? kNoon : value_.hour % kNoon;
        switch (code) {
            case Year4:
                return WriteNumber(value_.year, 4);
            case Year2:
                return WriteNumber(value_.year % kCentury, 2);
            case MonthName:
                out_ += names.months[value_.month - 1];
                return;
            case MonthShortName:
                out_ += names.shortMonths[value_.month - 1];
                return;
            case Month2:
            case Month:
                return WriteNumber(value_.month, InfoOf(code).minDigits);
            case Day2:
            case Day:
                return WriteNumber(value_.day, InfoOf(code).minDigits);
            case DayOfYear3:
                return WriteNumber(DayOfYear(value_), 3);
            case Hour12Of2:
            case Hour12:
                return WriteNumber(hour12, InfoOf(code).minDigits);
            case Hour24Of2:
            case Hour24:
                return WriteNumber(value_.hour, InfoOf(code).minDigits);
            case Minute2:
            case Minute:
                return WriteNumber(value_.minute, InfoOf(code).minDigits);
            case Second2:
            case Second:
                return WriteNumber(value_.second, InfoOf(code).minDigits);
            case AmPm:
                // The comparison is the index: 1 for hours 12 to 23, 0 for the others. Hour 24 is
                // midnight again and so takes the first half.
                out_ += names.halves[value_.hour >= kNoon && value_.hour < kMidnight];
                return;
            case DayName:
                out_ += names.days[DayOfWeek(value_) - 1];
                return;
            case DayShortName:
                out_ += names.shortDays[DayOfWeek(value_) - 1];
                return;
            case Quarter:
                out_ += 'Q';
                return WriteNumber(QuarterOfYear(value_), 1);
            case Week:
            case Week2:
                return WriteNumber(WeekOfYear(value_), InfoOf(code).minDigits);
            case EraNameYear:
            case EraInitialYear: {
                const Era era = EraOf(value_);
                if (code == EraNameYear) {
                    out_ += kEraNames[era.number - 1];
                } else {
                    out_ += kEraInitials[era.number - 1];
                }
                return WriteNumber(era.year, 2);
            }
            case ZoneName:
                return WriteZoneName();
            default:
                return WriteZone(code == ZoneOffsetColon || code == ZoneShortColon);
        }
    }

    bool WriteFraction(const DateFormat::Element& element) {
        // A required fraction that was not given is still written and does not make the text
        // incomplete.
        if (!value_.Has(DatePart::Fraction) && (element.optional || IsLeftOut(element.code))) return false;
        char digits[kFractionDigits];
        uint32_t rest = value_.nanoseconds;
        for (int at = kFractionDigits; at-- > 0; rest /= 10) digits[at] = static_cast<char>('0' + rest % 10);
        int count = kFractionDigits;
        while (count > 0 && digits[count - 1] == '0') --count;
        // Returning false lets Write drop the literal before the fraction, so no bare decimal
        // point is left behind.
        if (count == 0 && element.minDigits == 0 && element.optional) return false;
        // Surplus digits are cut, not rounded, which avoids a carry into the seconds. For digits
        // 12 with a minimum of 3 and a maximum of 6, "12" is appended here and one zero follows.
        out_.append(digits, std::min<int>(count, element.maxDigits));
        if (count < element.minDigits) out_.append(element.minDigits - count, '0');
        return true;
    }

    // The offset is stored as hours times 100 plus minutes, so -330 gives "-0330", or "-03:30"
    // with the colon.
    void WriteZone(bool colon) {
        const int offset = std::abs(value_.zone);
        out_ += value_.zone < 0 ? '-' : '+';
        WriteNumber(offset / 100, 2);
        if (colon) out_ += ':';
        WriteNumber(offset % 100, 2);
    }

    void WriteZoneName() {
        constexpr int kDay = 24, kEastern = 5, kPacific = 8;
        // Daylight time is one hour ahead, so that hour is taken off to find the standard zone:
        // -400 in daylight time gives -5. Minutes of the offset are ignored.
        const int hours = value_.zone / 100 - (value_.daylight && !value_.zoneIsStandard);
        // The table runs westward from zero: -5 becomes index 5, while +1 wraps round to 23.
        int index = hours < 0 ? -hours : (kDay - hours) % kDay;
        if (std::abs(hours) >= kDay) {
            out_ += "###";
            return;
        }
        // Indexes 5 to 8 have daylight names of their own, stored in the same order from
        // kFirstDaylightZone on.
        if (value_.daylight && index >= kEastern && index <= kPacific) index += kFirstDaylightZone - kEastern;
        out_ += kZoneNames[index];
    }

    void WriteMissing(DateCode code) {
        switch (code) {
            case Year4:
                // A known century is kept, so a year known only as 19 hundred and something reads
                // "19##".
                if (value_.Has(DatePart::Century) && !IsRefusedYear()) {
                    WriteNumber(value_.year / 100, 2);
                } else {
                    out_ += "##";
                }
                out_ += "##";
                return;
            case MonthName:
            case DayName:
                // Nine is the length of the longest English names, September and Wednesday.
                out_.append(9, '#');
                return;
            case AmPm:
                out_ += format_.names->missingHalf;
                return;
            case EraNameYear:
                out_ += format_.names->missingEra;
                out_ += "##";
                return;
            case ZoneOffset:
                out_.append(5, '#');
                return;
            case ZoneOffsetColon:
                out_.append(6, '#');
                return;
            case Quarter:
                out_ += "##";
                return;
            default:
                // Numbers as wide as their least digits, everything else three.
                out_.append(InfoOf(code).field ? InfoOf(code).minDigits : 3, '#');
        }
    }

    const DateFormat& format_;
    const DateRules& rules_;
    const DateTime& value_;
    std::string& out_;
    bool omitted_ = false;  ///< an optional field was left out
    // Cleared only in WriteField, when a required field gets a placeholder.
    bool complete_ = true;
};

bool HasHalves(const DateFormat& format) {
    return std::ranges::any_of(format.elements, [](const DateFormat::Element& element) {
        return element.code == DateCode::Hour12 || element.code == DateCode::Hour12Of2;
    });
}

}  // namespace

// Returns false if placeholders were written, or if there is no value and the format has no text
// for that.
bool AppendDate(const DateFormat& format, const DateRules& rules, const DateTime* value, std::string& out) {
    if (value && format.fixed.Append(*value, out)) return true;
    if (!value || value->IsEmpty()) {
        out += format.noneText;
        return !format.noneText.empty();
    }
    if (!format.zeroText.empty() && value->IsZero()) {
        out += format.zeroText;
        return true;
    }
    // A clock of 12 hours has no 24:00: the day ends as the next one begins.
    constexpr int kMidnight = 24;
    DateTime nextDay = *value;
    // If the step to the next day fails, the original value is written with hour 24, which still
    // reads as 12 in the first half. nextDay is declared outside the condition because the writer
    // keeps a reference to it.
    if (value->hour == kMidnight && HasHalves(format) && AddMinutes(nextDay, 0)) value = &nextDay;
    return DateWriter(format, rules, *value, out).Write();
}

}  // namespace weft
