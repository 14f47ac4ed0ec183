/*
 * Does the calendar's arithmetic on DateTime values. Full dates are turned into serial day
 * numbers, changed or subtracted there, and turned back by SetDay, which also keeps them within
 * the supported years. AddHours rests on AddMinutes, and that on AddDays for whatever passes
 * midnight. Comparisons of zoned times go through minutes at Greenwich.
 */
#include "engine/values/date_time.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <tuple>

namespace weft {
namespace {

constexpr int kLastYear = 9999;
constexpr int kMinutesPerHour = 60;
constexpr int kMinutesPerDay = 24 * kMinutesPerHour;

/// Of a valid full date, counted from any fixed day.
int64_t Serial(int year, int month, int day) {
    using namespace std::chrono;
    return sys_days(std::chrono::year(year) / month / day).time_since_epoch().count();
}

constexpr std::chrono::sys_days kDayBeforeNumbers = std::chrono::year(1864) / 12 / 31;

// Having all date parts is not enough: ZeroDateTime has them with month and day 0, which Serial
// must not be given.
bool IsRealDate(const DateTime& date) {
    return date.HasFullDate() && date.month != 0 && date.day != 0;
}

bool SetDay(DateTime& date, int64_t serial) {
    using namespace std::chrono;
    static const int64_t first = Serial(0, 1, 1), last = Serial(kLastYear, 12, 31);
    // Tested before anything is written, so that a failure leaves the date untouched.
    if (serial < first || serial > last) return false;
    const year_month_day day = sys_days(days(serial));
    date.year = static_cast<int16_t>(static_cast<int>(day.year()));
    date.month = static_cast<uint8_t>(static_cast<unsigned>(day.month()));
    date.day = static_cast<uint8_t>(static_cast<unsigned>(day.day()));
    // These figures belonged to the old day; 0 has them worked out afresh.
    date.quarter = date.week = date.weekday = 0;
    date.parts.bits |= DateTime::kDate;
    return true;
}

/// Counted from any fixed time.
int64_t MinuteAtGreenwich(const DateTime& date, bool heedsDate) {
    const int64_t day = heedsDate ? Serial(date.year, date.month, date.day) : 0;
    // Division and remainder both keep the sign: -330 gives -180 - 30 = -210 minutes. "EDT",
    // stored as -500 with both flags, gives -300 + 60 = -240.
    const int east = date.zone / 100 * kMinutesPerHour + date.zone % 100 +
                     (date.daylight && date.zoneIsStandard ? kMinutesPerHour : 0);
    return day * kMinutesPerDay + date.hour * kMinutesPerHour + date.minute - east;
}

struct EraStart {
    int16_t baseYear;
    uint8_t month, day;  ///< first day, in the year after the base year
};
// Indexed by era number, with a blank entry for 0. EraOf needs the starts in ascending order.
constexpr std::array<EraStart, 6> kEras = {
    {{0, 0, 0}, {1867, 1, 1}, {1911, 7, 30}, {1925, 12, 25}, {1988, 1, 8}, {2018, 5, 1}}};

}  // namespace

DateTime ZeroDateTime() {
    DateTime zero;
    zero.parts.bits = DateTime::kDate | DateTime::kTime;
    return zero;
}

DateTime FromCalendar(const CalendarTime& time) {
    DateTime result;
    result.parts.bits = DateTime::kDate | DateTime::kTime;
    result.parts.Set(DatePart::Zone);
    result.year = static_cast<int16_t>(time.year);
    result.month = static_cast<uint8_t>(time.month);
    result.day = static_cast<uint8_t>(time.day);
    result.hour = static_cast<uint8_t>(time.hour);
    result.minute = static_cast<uint8_t>(time.minute);
    // A leap second is held at 59, the highest that the reader accepts as well.
    result.second = static_cast<uint8_t>(std::min(time.second, 59));
    result.nanoseconds = static_cast<uint32_t>(time.millisecond) * 1'000'000;
    result.daylight = time.daylight;
    const int east = -time.minutesWest;
    // 330 minutes east become 530, and 210 west become -330. zoneIsStandard stays false, so no
    // daylight hour is added to this later.
    result.zone = static_cast<int16_t>(east / kMinutesPerHour * 100 + east % kMinutesPerHour);
    return result;
}

bool IsLeapYear(int year) {
    return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

int DaysInMonth(int year, int month) {
    static constexpr uint8_t lengths[] = {0, 31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    if (month < 1 || month > 12) return 0;
    return lengths[month] + (month == 2 && IsLeapYear(year));
}

int DayOfYear(const DateTime& date) {
    if (date.month == 0 || date.day == 0) return 0;
    int day = date.day;
    for (int month = 1; month < date.month; ++month) day += DaysInMonth(date.year, month);
    return day;
}

int WeekOfYear(const DateTime& date) {
    constexpr int kLastWeek = 52;
    // Day 7 gives 13 / 7 = 1 and day 8 gives 14 / 7 = 2. Day 365 would give 53 and is held at 52;
    // a missing day gives 0.
    return date.week != 0 ? date.week : std::min((DayOfYear(date) + 6) / 7, kLastWeek);
}

int QuarterOfYear(const DateTime& date) {
    if (date.quarter != 0) return date.quarter;
    // March gives 5 / 3 = 1, April 6 / 3 = 2, and a missing month 0.
    return (date.month + 2) / 3;
}

int DayOfWeek(const DateTime& date) {
    constexpr int kLastYearWithout = 1600;
    if (date.weekday != 0) return date.weekday;
    if (!IsRealDate(date) || date.year <= kLastYearWithout) return 0;
    // 2 January 1600 was a Sunday. Only later years get here, so the difference is positive and
    // the remainder runs from 0 to 6.
    const int64_t sinceSunday = Serial(date.year, date.month, date.day) - Serial(kLastYearWithout, 1, 2);
    return static_cast<int>(sinceSunday % 7) + 1;
}

int EraBaseYear(int era) {
    return era > 0 && era < static_cast<int>(kEras.size()) ? kEras[era].baseYear : 0;
}

Era EraOf(const DateTime& date) {
    // From the latest era backwards, the first that had begun is the right one: 30 April 2019 is
    // still era 4, year 31, and the next day era 5, year 1.
    for (int era = kEras.size(); --era > 0;) {
        const EraStart& start = kEras[era];
        const std::tuple first(start.baseYear + 1, int{start.month}, int{start.day});
        if (std::tuple(int{date.year}, int{date.month}, int{date.day}) >= first)
            return {era, date.year - start.baseYear};
    }
    return {};
}

bool AddDays(DateTime& date, int64_t days) {
    // More days than the supported years hold, so nothing useful is refused, and the sum below
    // cannot overflow.
    constexpr int64_t kMost = int64_t{kLastYear + 1} * 366;
    if (!IsRealDate(date) || days > kMost || days < -kMost) return false;
    return SetDay(date, Serial(date.year, date.month, date.day) + days);
}

bool AddMinutes(DateTime& date, int64_t minutes) {
    if (!date.Has(DatePart::Hour) && !date.Has(DatePart::Minute)) return false;
    int64_t days = minutes / kMinutesPerDay;
    int minute = date.hour * kMinutesPerHour + date.minute + static_cast<int>(minutes % kMinutesPerDay);
    // The remainder may be negative: 00:10 less 20 minutes is -10, which becomes 1430, or 23:50,
    // on the day before.
    for (; minute < 0; minute += kMinutesPerDay) --days;
    for (; minute >= kMinutesPerDay; minute -= kMinutesPerDay) ++days;
    // The date moves before the time is written, so a failure changes neither. A partial date
    // cannot be moved and fails here; without any date the time just wraps.
    if (days != 0 && date.HasAnyDate() && !AddDays(date, days)) return false;
    date.hour = static_cast<uint8_t>(minute / kMinutesPerHour);
    date.minute = static_cast<uint8_t>(minute % kMinutesPerHour);
    date.parts.Set(DatePart::Hour);
    date.parts.Set(DatePart::Minute);
    return true;
}

bool AddHours(DateTime& date, int64_t hours) {
    if (!date.Has(DatePart::Hour) || !date.Has(DatePart::Minute)) return false;
    // Keeps the multiplication by 60 from overflowing.
    constexpr int64_t kMost = INT64_MAX / kMinutesPerHour;
    return hours <= kMost && hours >= -kMost && AddMinutes(date, hours * kMinutesPerHour);
}

uint32_t DateToNumber(const DateTime& date) {
    if (!IsRealDate(date)) return 0;
    const int64_t days = Serial(date.year, date.month, date.day) - kDayBeforeNumbers.time_since_epoch().count();
    return days > 0 ? static_cast<uint32_t>(days) : 0;
}

std::optional<DateTime> NumberToDate(uint64_t days) {
    DateTime date;
    // The upper limit also keeps the cast and the sum below within int64_t.
    if (days == 0 || days > UINT32_MAX) return std::nullopt;
    if (!SetDay(date, kDayBeforeNumbers.time_since_epoch().count() + static_cast<int64_t>(days))) return std::nullopt;
    return date;
}

int Compare(const DateTime& a, const DateTime& b, DateParts parts) {
    const auto order = [](const auto& left, const auto& right) { return left < right ? -1 : right < left ? 1 : 0; };
    const bool heedsDate = parts == DateParts::Date || parts == DateParts::Both;
    const bool heedsTime = parts == DateParts::Time || parts == DateParts::Both;
    const bool haveZones = a.Has(DatePart::Zone) && b.Has(DatePart::Zone);
    if (heedsTime && haveZones && (!heedsDate || (IsRealDate(a) && IsRealDate(b)))) {
        const int64_t minuteA = MinuteAtGreenwich(a, heedsDate), minuteB = MinuteAtGreenwich(b, heedsDate);
        // Zones shift whole minutes only, so seconds and fractions can be compared as they stand.
        return order(std::tie(minuteA, a.second, a.nanoseconds), std::tie(minuteB, b.second, b.nanoseconds));
    }
    if (heedsDate) {
        if (int result = order(std::tie(a.year, a.month, a.day), std::tie(b.year, b.month, b.day))) return result;
    }
    if (!heedsTime) return 0;
    return order(std::tie(a.hour, a.minute, a.second, a.nanoseconds),
                 std::tie(b.hour, b.minute, b.second, b.nanoseconds));
}

}  // namespace weft
