/*
 * Computes when a schedule is due, in whole seconds, with hours and weekdays taken from local
 * time. FirstDueTime adds the start delay and hands over to DueTimeFrom, which aligns the time to
 * the wanted second, minute or time of day; NextDueTime adds the interval to the previous time.
 * Both then go through Pass, which steps over skipped hours and days and aligns again. A schedule
 * that is plainly once bypasses alignment and skipping.
 */
#include "formats/schedule.h"

#include <chrono>

#include "host/clock.h"

namespace weft {
namespace {

constexpr int64_t kMinute = 60, kHour = 3600;
constexpr int kHoursOfDay = 24, kDaysOfWeek = 7;

using Unit = WatchSchedule::Unit;

CalendarTime Calendar(int64_t seconds) {
    return LocalTime(seconds * kNanosecondsPerSecond);
}

/// 0 Monday to 6 Sunday.
unsigned Weekday(const CalendarTime& time) {
    const std::chrono::year_month_day date{std::chrono::year(time.year),
                                           std::chrono::month(static_cast<unsigned>(time.month)),
                                           std::chrono::day(static_cast<unsigned>(time.day))};
    // iso_encoding runs from 1 for Monday to 7 for Sunday; less 1 it is the bit number in
    // skipDays.
    return std::chrono::weekday(std::chrono::sys_days(date)).iso_encoding() - 1;
}

/// The same time of the day so many days later.
int64_t InDays(CalendarTime time, int days) {
    // The day may now lie past the end of the month, such as 32; SecondsOf has to carry it over.
    time.day += days;
    return SecondsOf(time);
}

/// The schedule's time of the day, so many days after that of `time`. The clock may have gone forward over the time of
/// the run before, which then came later.
int64_t AtTimeOfDay(const WatchSchedule& schedule, int64_t time, int days) {
    CalendarTime calendar = Calendar(time);
    calendar.hour = schedule.atHour;
    calendar.minute = schedule.atMinute;
    calendar.second = schedule.atSecond;
    return InDays(calendar, days);
}

int64_t NextHour(int64_t time) {
    const CalendarTime calendar = Calendar(time);
    // From 10:20:30 this adds 3600 - 1200 - 30 = 2370 seconds and gives 11:00:00.
    return time + kHour - calendar.minute * kMinute - calendar.second;
}
int64_t NextMidnight(int64_t time) {
    // Goes by the calendar, since a local day has 23 or 25 hours when the clocks change.
    CalendarTime calendar = Calendar(time);
    calendar.hour = calendar.minute = calendar.second = 0;
    return InDays(calendar, 1);
}

/// What is missing from `value` to the next `wanted` on a dial of `size` marks.
int64_t Ahead(int wanted, int value, int64_t size) {
    // From 50 to a wanted 10 on 60 marks the difference is -40, so 20 are missing; equal values
    // give 0.
    const int64_t difference = wanted - value;
    return difference < 0 ? difference + size : difference;
}

/// Forward to the next time of the minute, the hour or the day at which the schedule wants its runs.
int64_t Align(const WatchSchedule& schedule, int64_t time) {
    if (schedule.unit == Unit::Days) {
        const int64_t today = AtTimeOfDay(schedule, time, 0);
        return today >= time ? today : AtTimeOfDay(schedule, time, 1);
    }
    if (schedule.unit != Unit::Minutes && schedule.unit != Unit::Hours) return time;
    time += Ahead(schedule.atSecond, Calendar(time).second, kMinute);
    // Reads the minute anew, because the seconds may have carried into the next one: with minute
    // 15 and second 0 wanted, 10:14:30 is 10:15:00 by now and needs no further minute.
    if (schedule.unit == Unit::Hours) time += Ahead(schedule.atMinute, Calendar(time).minute, kMinute) * kMinute;
    return time;
}

bool IsSkippedHour(const WatchSchedule& schedule, int64_t time) {
    return schedule.unit != Unit::Days && (schedule.skipHours >> Calendar(time).hour & 1) != 0;
}
bool IsSkippedDay(const WatchSchedule& schedule, int64_t time) {
    return (schedule.skipDays >> Weekday(Calendar(time)) & 1) != 0;
}

std::optional<int64_t> PassSkippedHours(const WatchSchedule& schedule, int64_t time, bool isFirst) {
    for (int i = 0; IsSkippedHour(schedule, time); ++i) {
        // Still skipped after more than a full day of steps, so no hour is left to run in.
        if (i > kHoursOfDay) return std::nullopt;
        // A first run moves to the full hour, from where Align goes on; a later one keeps its
        // minute and second.
        time = isFirst ? NextHour(time) : time + kHour;
    }
    return time;
}
std::optional<int64_t> PassSkippedDays(const WatchSchedule& schedule, int64_t time, bool isFirst) {
    for (int i = 0; IsSkippedDay(schedule, time); ++i) {
        if (i > kDaysOfWeek) return std::nullopt;
        time = schedule.unit == Unit::Days ? AtTimeOfDay(schedule, time, 1)
               : isFirst                   ? NextMidnight(time)
                                           : InDays(Calendar(time), 1);
    }
    return time;
}

std::optional<int64_t> Pass(const WatchSchedule& schedule, int64_t time, bool isFirst) {
    std::optional<int64_t> passed = PassSkippedHours(schedule, time, isFirst);
    if (passed) passed = PassSkippedDays(schedule, *passed, isFirst);
    // Moving on by days can end in a skipped hour, for a first run at midnight.
    if (passed) passed = PassSkippedHours(schedule, *passed, isFirst);
    if (!passed) return std::nullopt;
    return Align(schedule, *passed);
}

bool IsKnown(Unit unit) {
    return unit == Unit::Seconds || unit == Unit::Minutes || unit == Unit::Hours || unit == Unit::Days;
}

/// Such a schedule means "once, so long after the start", whatever else it says.
bool IsPlainlyOnce(const WatchSchedule& schedule) {
    return schedule.options == WatchSchedule::kOnlyOnce;
}

}  // namespace

std::optional<int64_t> FirstDueTime(const WatchSchedule& schedule, int64_t now) {
    const bool repeats = schedule.interval != 0 && IsKnown(schedule.unit);
    if (!repeats && !schedule.OnlyOnce()) return std::nullopt;
    // The start fields are a delay from now and no time of the day: 1 hour and 30 minutes add 5400
    // seconds.
    return DueTimeFrom(schedule,
                       now + schedule.startHour * kHour + schedule.startMinute * kMinute + schedule.startSecond);
}

std::optional<int64_t> DueTimeFrom(const WatchSchedule& schedule, int64_t time) {
    // Aligned first, so that skipping is judged by the time of the run: with second 10 wanted,
    // 10:59:50 becomes 11:00:10 and hour 11 counts.
    return IsPlainlyOnce(schedule) ? time : Pass(schedule, Align(schedule, time), true);
}

std::optional<int64_t> NextDueTime(const WatchSchedule& schedule, int64_t previous) {
    if (schedule.interval == 0) return std::nullopt;
    int64_t time = previous;
    switch (schedule.unit) {
        case Unit::Seconds:
            time += schedule.interval;
            break;
        case Unit::Minutes:
            time += schedule.interval * kMinute;
            break;
        case Unit::Hours:
            time += schedule.interval * kHour;
            break;
        case Unit::Days:
            time = AtTimeOfDay(schedule, previous, schedule.interval);
            break;
        default:
            return std::nullopt;
    }
    return IsPlainlyOnce(schedule) ? time : Pass(schedule, time, false);
}

}  // namespace weft
