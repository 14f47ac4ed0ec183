// Time: a steady clock for durations, and the calendar.
#pragma once

#include <cstdint>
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
    int minutesWest = 0;    ///< UTC less local time, daylight saving included
    bool daylight = false;  ///< daylight saving time holds
};

CalendarTime LocalTime(int64_t nanosecondsSince1970);
CalendarTime LocalNow();
/// Seconds since 1970 of a local time, by year to second; the day may lie outside its month. Of a time that comes twice
/// when the clock goes back this is the first; one that the clock passes over when it goes forward is taken by the
/// clock before.
int64_t SecondsOf(const CalendarTime& local);
/// "Wed Jan 02 02:03:55 1980": always 24 characters, always in English.
std::string CalendarText(const CalendarTime& time);

}  // namespace weft
