// Dates and times as values, and the calendar: what the date functions compute with.
//
// A value may be a date, a time, both, or just parts of them: "Has" tells what was given. Hours are always those of the
// 24-hour clock. Reading and writing text is done in date_text.h.

#pragma once

#include <cstdint>
#include <optional>

#include "formats/flags.h"
#include "host/clock.h"

namespace weft {

enum class DatePart : uint16_t {
    Century = 0x01,
    Year = 0x02,  ///< the two digits within the century
    Month = 0x04,
    Day = 0x08,
    Hour = 0x10,
    Minute = 0x20,
    Second = 0x40,
    Fraction = 0x80,
    Zone = 0x100,
};

/// What a comparison heeds.
enum class DateParts : uint8_t { None = 0, Date = 1, Time = 2, Both = 3 };
constexpr DateParts PartsOf(bool hasDate, bool hasTime) {
    return static_cast<DateParts>((hasDate ? 1 : 0) | (hasTime ? 2 : 0));
}

struct DateTime {
    Flags<DatePart> parts;
    int16_t year = 0;  ///< 0 to 9999
    uint8_t month = 0;
    uint8_t day = 0;
    uint8_t hour = 0;  ///< 24 is midnight at the day's end
    uint8_t minute = 0;
    uint8_t second = 0;
    bool daylight = false;        ///< daylight saving time is in force
    bool zoneIsStandard = false;  ///< ... and `zone` leaves it out, as zones that text names do
    int16_t zone = 0;             ///< offset from GMT as +-hhmm: 530 is five and a half hours east
    uint32_t nanoseconds = 0;     ///< nine digits of the second's fraction

    /// As the text had them; 0 where they are still to be worked out.
    uint8_t quarter = 0;
    uint8_t week = 0;
    uint8_t weekday = 0;  ///< 1 is Sunday

    bool Has(DatePart part) const { return parts.Has(part); }
    bool HasFullDate() const { return (parts.bits & kDate) == kDate; }
    bool HasAnyDate() const { return parts.bits & kDate; }
    bool HasAnyTime() const { return parts.bits & kTime; }
    DateParts GivenParts() const { return PartsOf(HasAnyDate(), HasAnyTime()); }
    bool IsEmpty() const { return parts.bits == 0 && quarter == 0 && week == 0 && weekday == 0; }
    /// Nothing but zeros: what a presentation's text for zero stands for.
    bool IsZero() const {
        return parts.bits != 0 && year % 100 == 0 && month == 0 && day == 0 && hour == 0 && minute == 0 && second == 0;
    }

    static constexpr uint16_t kDate = 0x0F;
    static constexpr uint16_t kTime = 0xF0;
};

/// A zero date and time, with every part given.
DateTime ZeroDateTime();
/// All parts of a clock's time.
DateTime FromCalendar(const CalendarTime& time);

bool IsLeapYear(int year);
/// 0 for a month that there is not.
int DaysInMonth(int year, int month);

/// 0 when month and day are missing. The last three prefer the value's own figure.
int DayOfYear(const DateTime& date);
int WeekOfYear(const DateTime& date);  ///< days 1 to 7 are week 1; the last is 52
int QuarterOfYear(const DateTime& date);
int DayOfWeek(const DateTime& date);  ///< 1 is Sunday; 0 for years up to 1600

/// Japanese eras: 1 Meiji, 2 Taisho, 3 Showa, 4 Heisei, 5 Reiwa; 0 none. Their year 1 is the base year + 1.
struct Era {
    int number = 0;
    int year = 0;
};
Era EraOf(const DateTime& date);
int EraBaseYear(int era);

/// These change the value by a number that may be negative. False, and the value as it was, when it lacks the parts
/// that are needed or would leave the years 0 to 9999. Times without a date turn round at midnight.
bool AddDays(DateTime& date, int64_t days);
bool AddHours(DateTime& date, int64_t hours);
bool AddMinutes(DateTime& date, int64_t minutes);

/// Days since 31 December 1864; 0 for earlier dates.
uint32_t DateToNumber(const DateTime& date);
/// Null for 0 and beyond the year 9999.
std::optional<DateTime> NumberToDate(uint64_t days);

/// -1, 0 or 1. Times that both have a zone are compared as moments, others as they are written.
int Compare(const DateTime& a, const DateTime& b, DateParts parts);

}  // namespace weft
