#include "host/clock.h"

#include <chrono>
#include <ctime>
#include <mutex>

namespace weft {
namespace {

template <typename Clock>
int64_t Now() {
    return std::chrono::duration_cast<std::chrono::nanoseconds>(Clock::now().time_since_epoch()).count();
}

CalendarTime Calendar(int64_t nanoseconds, tm* (*convert)(const time_t*, tm*)) {
    int64_t rest = nanoseconds % kNanosecondsPerSecond;
    if (rest < 0) rest += kNanosecondsPerSecond;
    time_t seconds = (nanoseconds - rest) / kNanosecondsPerSecond;
    tm parts = {};
    if (!convert(&seconds, &parts)) return {};
    constexpr int kSecondsPerMinute = 60;
    return {.year = parts.tm_year + 1900,
            .month = parts.tm_mon + 1,
            .day = parts.tm_mday,
            .hour = parts.tm_hour,
            .minute = parts.tm_min,
            .second = parts.tm_sec,
            .millisecond = int(rest / kNanosecondsPerMillisecond),
            .weekday = parts.tm_wday,
            .yearday = parts.tm_yday + 1,
            .minutesWest = int(-parts.tm_gmtoff / kSecondsPerMinute),
            .daylight = parts.tm_isdst > 0,
            .zone = parts.tm_zone ? parts.tm_zone : ""};
}

/// The C library guards its zone itself, but thread sanitizers do not see that.
std::mutex zoneLock;

}  // namespace

int64_t SteadyNanoseconds() {
    return Now<std::chrono::steady_clock>();
}
int64_t NanosecondsSince1970() {
    return Now<std::chrono::system_clock>();
}
int64_t SecondsSince1970() {
    return NanosecondsSince1970() / kNanosecondsPerSecond;
}

CalendarTime LocalTime(int64_t nanosecondsSince1970) {
    const std::lock_guard lock(zoneLock);
    tzset();  // localtime_r alone keeps the zone that the process began with
    return Calendar(nanosecondsSince1970, localtime_r);
}

CalendarTime UtcTime(int64_t nanosecondsSince1970) {
    return Calendar(nanosecondsSince1970, gmtime_r);
}
CalendarTime LocalNow() {
    return LocalTime(NanosecondsSince1970());
}

std::optional<int64_t> FromLocalTime(const CalendarTime& time) {
    constexpr int kUnset = -1;
    const std::lock_guard lock(zoneLock);
    tm parts = {};
    parts.tm_year = time.year - 1900;
    parts.tm_mon = time.month - 1;
    parts.tm_mday = time.day;
    parts.tm_hour = time.hour;
    parts.tm_min = time.minute;
    parts.tm_sec = time.second;
    parts.tm_isdst = -1;
    parts.tm_wday = kUnset;  // mktime fills it in when it succeeds; its result alone does not tell
    time_t seconds = mktime(&parts);
    if (parts.tm_wday == kUnset) return std::nullopt;
    return int64_t(seconds) * kNanosecondsPerSecond + time.millisecond * kNanosecondsPerMillisecond;
}

}  // namespace weft
