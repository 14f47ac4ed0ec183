// Time: a steady clock for durations, and the calendar.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace weft {

inline constexpr int64_t kNanosecondsPerSecond = 1'000'000'000;
inline constexpr int64_t kNanosecondsPerMillisecond = 1'000'000;

/// Never goes back; only differences mean something.
int64_t SteadyNanoseconds();
/// Since 1970 in UTC.
int64_t NanosecondsSince1970();
int64_t SecondsSince1970();

struct CalendarTime {
    int year = 1970;
    int month = 1;  ///< 1 to 12
    int day = 1;
    int hour = 0, minute = 0, second = 0, millisecond = 0;
    int weekday = 4;        ///< 0 is Sunday
    int yearday = 1;        ///< 1 is 1 January
    int minutesWest = 0;    ///< UTC less local time, daylight saving included
    bool daylight = false;  ///< daylight saving time holds
    std::string zone;       ///< its abbreviation
};

CalendarTime LocalTime(int64_t nanosecondsSince1970);
CalendarTime UtcTime(int64_t nanosecondsSince1970);
CalendarTime LocalNow();
/// Nanoseconds since 1970 of a local date and time (weekday, yearday and zone fields are not read).
std::optional<int64_t> FromLocalTime(const CalendarTime& time);

/// Steps of 100 nanoseconds since 1601, as some file formats keep times.
constexpr uint64_t ToStepsSince1601(int64_t nanosecondsSince1970) {
    constexpr int64_t kSecondsFrom1601To1970 = 11'644'473'600;
    return uint64_t(nanosecondsSince1970 / 100 + kSecondsFrom1601To1970 * 10'000'000);
}

}  // namespace weft
