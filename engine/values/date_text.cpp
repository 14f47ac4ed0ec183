#include "engine/values/date_text.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "engine/values/date_names.h"
#include "engine/values/japanese_words.h"
#include "engine/values/plain_text.h"
#include "host/immortal.h"
#include "host/texts.h"

namespace weft {
namespace {

// ---------------------------------------------------------------------------------------- what the codes stand for

/// What text can say about a date before it is put together; kUnset where it did not.
struct Fields {
    static constexpr int16_t kUnset = -1;

    int16_t year4 = kUnset;
    int16_t year2 = kUnset;
    int16_t era = kUnset, eraYear = kUnset;
    int16_t month = kUnset, day = kUnset, dayOfYear = kUnset;
    int16_t hour = kUnset, minute = kUnset, second = kUnset;
    int16_t quarter = kUnset, week = kUnset, weekday = kUnset;
    int16_t half = kUnset;  ///< 1 after noon
    bool clockOf12 = false;
    bool hasFraction = false, hasZone = false, daylight = false;
    int16_t zone = 0;
    uint32_t nanoseconds = 0;
};

enum class Part : uint8_t { Other, Date, Time };

struct CodeInfo {
    Part part = Part::Other;
    int16_t Fields::*field = nullptr;  ///< of plain numbers
    uint8_t minDigits = 0;
    uint8_t maxDigits = 0;
};

constexpr size_t kCodeCount = 35;

constexpr std::array<CodeInfo, kCodeCount> kCodes = [] {
    std::array<CodeInfo, kCodeCount> codes{};
    const auto set = [&](DateCode code, CodeInfo info) { codes[static_cast<size_t>(code)] = info; };
    using enum DateCode;
    set(Year4, {Part::Date, &Fields::year4, 4, 4});
    set(Year2, {Part::Date, &Fields::year2, 2, 2});
    set(MonthName, {Part::Date});
    set(MonthShortName, {Part::Date});
    set(Month2, {Part::Date, &Fields::month, 2, 2});
    set(Month, {Part::Date, &Fields::month, 1, 2});
    set(DayOfYear3, {Part::Date, &Fields::dayOfYear, 3, 3});
    set(Day2, {Part::Date, &Fields::day, 2, 2});
    set(Day, {Part::Date, &Fields::day, 1, 2});
    set(Hour12Of2, {Part::Time, &Fields::hour, 2, 2});
    set(Hour12, {Part::Time, &Fields::hour, 1, 2});
    set(Hour24Of2, {Part::Time, &Fields::hour, 2, 2});
    set(Hour24, {Part::Time, &Fields::hour, 1, 2});
    set(Minute2, {Part::Time, &Fields::minute, 2, 2});
    set(Minute, {Part::Time, &Fields::minute, 1, 2});
    set(Second2, {Part::Time, &Fields::second, 2, 2});
    set(Second, {Part::Time, &Fields::second, 1, 2});
    set(DateCode::Fraction, {Part::Time});
    set(AmPm, {Part::Time});
    set(ZoneOffset, {Part::Time});
    set(ZoneName, {Part::Time});
    set(DayName, {Part::Date});
    set(DayShortName, {Part::Date});
    set(Quarter, {Part::Date});
    set(Week, {Part::Date, &Fields::week, 1, 2});
    set(EraNameYear, {Part::Date});
    set(EraInitialYear, {Part::Date});
    set(Week2, {Part::Date, &Fields::week, 2, 2});
    set(ZoneOffsetColon, {Part::Time});
    set(ZoneShortColon, {Part::Time});
    set(ZoneShort, {Part::Time});
    return codes;
}();

const CodeInfo& InfoOf(DateCode code) {
    const auto at = static_cast<size_t>(code);
    return kCodes[at < kCodeCount ? at : 0];
}

/// A clock field that stands for zero hours, minutes or seconds when the value has nothing smaller.
bool IsClockField(DateCode code) {
    return code >= DateCode::Hour12Of2 && code <= DateCode::Second;
}

constexpr std::string_view kEraInitials = "MTSH";
constexpr int kFractionDigits = 9;

struct Utf8Words {
    std::array<std::string, 4> eras;
    std::array<std::string, 7> weekdays;
    std::string weekday = ToUtf8(kJapaneseWords.weekday);
    std::array<std::string, 2> halves = {ToUtf8(kJapaneseWords.morning), ToUtf8(kJapaneseWords.afternoon)};
    std::array<std::string, 2> english = {"AM", "PM"};
    std::string open = ToUtf8(kJapaneseWords.open), close = ToUtf8(kJapaneseWords.close);

    Utf8Words() {
        std::transform(kJapaneseWords.eras.begin(), kJapaneseWords.eras.end(), eras.begin(), ToText);
        std::transform(kJapaneseWords.weekdays.begin(), kJapaneseWords.weekdays.end(), weekdays.begin(), ToText);
    }
    static std::string ToText(std::u16string_view word) { return ToUtf8(word); }
};

const Utf8Words& Words() {
    static Immortal<Utf8Words> words;
    return *words;
}

// --------------------------------------------------------------------------------------------------------- reading

class DateReader {
  public:
    DateReader(const DateFormat& format, const DateRules& rules, std::string_view text)
        : format_(format), rules_(rules), text_(text) {}

    DateReading Read() {
        DateReading reading;
        const bool matched = Walk();
        reading.used = at_;
        if (matched && PutTogether(reading.value)) reading.kind = DateReading::Kind::Value;
        return reading;
    }

  private:
    using Element = DateFormat::Element;

    std::string_view Rest() const { return text_.substr(at_); }

    bool Walk() {
        size_t beforeLiteral = std::string_view::npos;  // where to go back to when the field behind a literal is absent
        bool omitted = false;
        const std::vector<Element>& elements = format_.elements;
        for (size_t i = 0; i < elements.size(); ++i) {
            const Element& element = elements[i];
            if (element.code == DateCode::Separator) {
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
                if (hasNext && elements[i + 1].code == DateCode::Fraction && Rest().empty()) continue;
                if (!hasNext || !(element.beforeOptional || MayFollowOmitted(elements[i + 1], omitted))) return false;
                omitted = true;
                ++i;
                continue;
            }
            const size_t start = at_;
            if (!ReadField(element)) {
                at_ = start;
                if (!element.optional && !MayFollowOmitted(element, omitted)) return false;
                omitted = true;
                if (beforeLiteral != std::string_view::npos) at_ = beforeLiteral;
            }
            beforeLiteral = std::string_view::npos;
        }
        return true;
    }

    static bool MayFollowOmitted(const Element& element, bool omitted) {
        return omitted && InfoOf(element.code).part == Part::Time;
    }

    bool ReadField(const Element& element) {
        const CodeInfo& info = InfoOf(element.code);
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
                return ReadName(Words().eras, fields_.era) && ReadDigits(2, 2, fields_.eraYear);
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

    bool ReadDigits(int least, int most, int16_t& value) {
        int number = 0, count = 0;
        for (; count < most && at_ < text_.size(); ++count, ++at_) {
            const unsigned digit = static_cast<unsigned char>(text_[at_]) - unsigned{'0'};
            if (digit > 9) break;
            number = number * 10 + static_cast<int>(digit);
        }
        if (count < least) return false;
        value = static_cast<int16_t>(number);
        return true;
    }

    /// The longest of the names that stands here; `value` counts them from 1.
    template <size_t count>
    bool ReadName(const std::array<std::string, count>& names, int16_t& value) {
        size_t longest = 0;
        for (size_t i = 0; i < count; ++i) {
            const std::string& name = names[i];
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

    bool ReadJapaneseDay() {
        const bool inParentheses = Skip(Words().open);
        if (!ReadName(Words().weekdays, fields_.weekday)) return false;
        if (inParentheses) return Skip(Words().close);
        Skip(Words().weekday);
        return true;
    }

    bool ReadHalf() {
        int16_t half = 0;
        const bool inParentheses = Skip(Words().open);
        if (!ReadName(format_.names->halves, half)) {
            if (!ReadName(Words().english, half) && !ReadName(Words().halves, half)) return false;
        }
        fields_.half = static_cast<int16_t>(half - 1);
        return !inParentheses || Skip(Words().close);
    }

    bool ReadFraction(const Element& element) {
        int count = 0;
        uint32_t nanoseconds = 0;
        for (; count < element.maxDigits && at_ < text_.size(); ++count, ++at_) {
            const unsigned digit = static_cast<unsigned char>(text_[at_]) - unsigned{'0'};
            if (digit > 9) break;
            if (count < kFractionDigits) nanoseconds = nanoseconds * 10 + digit;
        }
        for (int digits = count; digits < kFractionDigits; ++digits) nanoseconds *= 10;
        if (count == 0) return element.minDigits == 0 || Rest().empty();
        fields_.nanoseconds = nanoseconds;
        fields_.hasFraction = true;
        return count >= element.minDigits;
    }

    bool ReadZoneName() {
        for (size_t zone = 0; zone < kZoneNames.size(); ++zone) {
            if (kZoneNames[zone][0] == '#' || !EqualFolded(Rest().substr(0, 3), kZoneNames[zone])) continue;
            const int index = static_cast<int>(zone);
            constexpr int kNewZealand = 12, kDay = 24, kEastern = -5;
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
        if ((colon && !Skip(":")) || !ReadDigits(2, 2, minutes)) {
            if (minutesRequired) return false;
            at_ = behindHours;
        }
        const int offset = hours * 100 + minutes;
        fields_.zone = static_cast<int16_t>(rest[0] == '-' ? -offset : offset);
        return true;
    }

    bool PutTogether(DateTime& value) const { return PutYear(value) && PutDay(value) && PutTime(value); }

    bool PutYear(DateTime& value) const {
        constexpr int kCentury = 100;
        const bool hasDate = fields_.year4 >= 0 || fields_.year2 >= 0 || fields_.era >= 0 || fields_.month >= 0 ||
                             fields_.day >= 0 || fields_.dayOfYear >= 0;
        if (!hasDate) return true;
        value.parts.Set(DatePart::Century);
        if (fields_.year4 >= 0 || fields_.era >= 0) {
            value.year =
                fields_.year4 >= 0 ? fields_.year4 : static_cast<int16_t>(EraBaseYear(fields_.era) + fields_.eraYear);
            value.parts.Set(DatePart::Year);
            return fields_.year4 != 0 || !rules_.refuseYearZero;
        }
        const int year = std::max<int>(fields_.year2, 0);
        if (fields_.year2 >= 0) value.parts.Set(DatePart::Year);
        const int century =
            rules_.slidingCentury ? rules_.baseCentury + (year < rules_.pivot) : rules_.currentYear / kCentury;
        value.year = static_cast<int16_t>(century * kCentury + year);
        return value.year >= 0;
    }

    bool PutDay(DateTime& value) const {
        int month = fields_.month, day = fields_.day;
        if (fields_.dayOfYear >= 0 && month < 0 && day < 0) {
            if (fields_.dayOfYear == 0 || fields_.dayOfYear > 365 + IsLeapYear(value.year)) return false;
            month = 1;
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
            if (day < 1 || day > DaysInMonth(value.year, month < 0 ? kLongMonth : month)) return false;
            value.day = static_cast<uint8_t>(day);
            value.parts.Set(DatePart::Day);
        }
        if (fields_.quarter >= 0) value.quarter = static_cast<uint8_t>(fields_.quarter);
        if (fields_.week >= 0) value.week = static_cast<uint8_t>(fields_.week);
        if (fields_.weekday < 0) return true;
        const int weekday = value.HasFullDate() ? DayOfWeek(value) : 0;
        value.weekday = static_cast<uint8_t>(fields_.weekday);
        return weekday == 0 || weekday == fields_.weekday;
    }

    bool PutTime(DateTime& value) const {
        constexpr int kNoon = 12, kMidnight = 24, kLastMinute = 59;
        if (fields_.minute > kLastMinute || fields_.second > kLastMinute || fields_.hour > kMidnight) return false;
        if (fields_.hour >= 0) {
            int hour = fields_.hour;
            if (fields_.clockOf12 || fields_.half >= 0) {
                if (hour > kNoon && hour != kMidnight && fields_.half != 1) return false;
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
        value.daylight = fields_.daylight;
        value.parts.Set(DatePart::Zone, fields_.hasZone);
        return true;
    }

    const DateFormat& format_;
    const DateRules& rules_;
    std::string_view text_;
    size_t at_ = 0;
    Fields fields_;
};

// --------------------------------------------------------------------------------------------------------- writing

class DateWriter {
  public:
    DateWriter(const DateFormat& format, const DateRules& rules, const DateTime& value, std::string& out)
        : format_(format), rules_(rules), value_(value), out_(out) {}

    bool Write() {
        constexpr size_t kNone = std::string::npos;
        size_t literalAt = kNone;  // the last literal, when it goes with the field behind it
        for (const DateFormat::Element& element : format_.elements) {
            if (element.code == DateCode::Literal) {
                literalAt = element.beforeOptional || omitted_ ? out_.size() : kNone;
                out_ += format_.Text(element);
                continue;
            }
            if (element.code == DateCode::Separator) {
                omitted_ = omitted_ && element.optional;
                continue;
            }
            if (!WriteField(element)) {
                if (literalAt != kNone) out_.resize(literalAt);
                omitted_ = true;
            }
            literalAt = kNone;
        }
        return complete_;
    }

  private:
    using enum DateCode;

    /// False when an optional field is left out.
    bool WriteField(const DateFormat::Element& element) {
        const DateCode code = element.code;
        if (code == DateCode::Fraction) return WriteFraction(element);
        if (IsGiven(code)) {
            WriteValue(code);
            return true;
        }
        if (element.optional || (omitted_ && IsClockField(code))) return false;
        if (IsClockField(code) && IsWholeBeyond(code)) {
            out_.append(InfoOf(code).minDigits, '0');
            return true;
        }
        if (code == AmPm && IsWholeBeyond(Hour24)) {
            out_ += format_.names->halves[0];
            return true;
        }
        WriteMissing(code);
        complete_ = false;
        return true;
    }

    bool IsGiven(DateCode code) const {
        switch (code) {
            case Year4:
            case Year2:
                return value_.Has(DatePart::Year) && !IsRefusedYear();
            case MonthName:
            case MonthShortName:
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
                return value_.week != 0 || DayOfYear(value_) != 0;
            case EraNameYear:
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
        if (code >= Second2) return day || hour;
        if (parts.Has(DatePart::Second)) return false;
        if (code >= Minute2) return day || hour;
        return day && !parts.Has(DatePart::Minute);
    }

    void WriteNumber(int number, int digits) {
        char text[8];
        int at = sizeof text;
        for (; number != 0 || digits > 0; number /= 10, --digits) text[--at] = static_cast<char>('0' + number % 10);
        out_.append(text + at, sizeof text - at);
    }

    void WriteValue(DateCode code) {
        constexpr int kNoon = 12, kMidnight = 24, kCentury = 100;
        const DateNames& names = *format_.names;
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
                    out_ += Words().eras[era.number - 1];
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
        if (!value_.Has(DatePart::Fraction) && element.optional) return false;
        char digits[kFractionDigits];
        uint32_t rest = value_.nanoseconds;
        for (int at = kFractionDigits; at-- > 0; rest /= 10) digits[at] = static_cast<char>('0' + rest % 10);
        int count = kFractionDigits;
        while (count > 0 && digits[count - 1] == '0') --count;
        out_.append(digits, std::min<int>(count, element.maxDigits));
        if (count < element.minDigits) out_.append(element.minDigits - count, '0');
        return true;
    }

    void WriteZone(bool colon) {
        const int offset = std::abs(value_.zone);
        out_ += value_.zone < 0 ? '-' : '+';
        WriteNumber(offset / 100, 2);
        if (colon) out_ += ':';
        WriteNumber(offset % 100, 2);
    }

    void WriteZoneName() {
        constexpr int kDay = 24, kEastern = 5, kPacific = 8;
        const int hours = value_.zone / 100;
        int index = hours < 0 ? -hours : (kDay - hours) % kDay;
        if (std::abs(hours) >= kDay) {
            out_ += "###";
            return;
        }
        if (value_.daylight && index >= kEastern && index <= kPacific) index += kFirstDaylightZone - kEastern;
        out_ += kZoneNames[index];
    }

    void WriteMissing(DateCode code) {
        switch (code) {
            case Year4:
                if (value_.Has(DatePart::Century) && !IsRefusedYear()) {
                    WriteNumber(value_.year / 100, 2);
                } else {
                    out_ += "##";
                }
                out_ += "##";
                return;
            case MonthName:
            case DayName:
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
    bool complete_ = true;
};

}  // namespace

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
    return format;
}

DateReading ReadDate(const DateFormat& format, const DateRules& rules, std::string_view text) {
    DateReading reading;
    reading.used = text.size();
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

bool AppendDate(const DateFormat& format, const DateRules& rules, const DateTime* value, std::string& out) {
    if (!value || value->IsEmpty()) {
        out += format.noneText;
        return !format.noneText.empty();
    }
    if (!format.zeroText.empty() && value->IsZero()) {
        out += format.zeroText;
        return true;
    }
    return DateWriter(format, rules, *value, out).Write();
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
