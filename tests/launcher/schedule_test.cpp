#include "formats/schedule.h"

#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/process.h"
#include "host/texts.h"

namespace weft::launcher {
namespace {

using Unit = WatchSchedule::Unit;

/// Times of a place where the clock went forward on 2024-03-10 and back on 2024-11-03, both at 2:00.
class Schedule : public testing::Test {
  protected:
    Schedule() { SetVariable("TZ", "EST5EDT,M3.2.0,M11.1.0"); }
    ~Schedule() override { SetVariable("TZ", before_); }

    static int64_t Time(int month, int day, int hour, int minute = 0, int second = 0) {
        return SecondsOf({.year = 2024, .month = month, .day = day, .hour = hour, .minute = minute, .second = second});
    }
    static std::string Text(std::optional<int64_t> time) {
        if (!time) return "never";
        const CalendarTime at = LocalTime(*time * kNanosecondsPerSecond);
        return FormatTemplate("%02d-%02d %02d:%02d:%02d", at.month, at.day, at.hour, at.minute, at.second);
    }

  private:
    std::optional<std::string> before_ = GetVariable("TZ");
};

TEST_F(Schedule, TheFirstRunComesAtItsPlace) {
    const struct {
        const char* about;
        WatchSchedule schedule;
        const char* due;
    } kCases[] = {
        {"no schedule", {}, "never"},
        {"unknown unit", {.interval = 1, .unit = Unit(7)}, "never"},
        {"once, not aligned", {.options = 1, .startMinute = 5, .atSecond = 30}, "05-15 13:25:10"},
        {"minutes", {.interval = 1, .unit = Unit::Minutes, .atSecond = 30}, "05-15 13:20:30"},
        {"hours", {.interval = 2, .unit = Unit::Hours, .atMinute = 10, .atSecond = 5}, "05-15 14:10:05"},
        {"days", {.interval = 1, .unit = Unit::Days, .atHour = 2}, "05-16 02:00:00"},
        {"days, later today", {.interval = 1, .unit = Unit::Days, .atHour = 20}, "05-15 20:00:00"},
        {"all days skipped", {.skipDays = 0x7F, .interval = 1, .unit = Unit::Days}, "never"},
        {"all hours skipped", {.skipHours = 0xFFFFFF, .interval = 1, .unit = Unit::Hours}, "never"},
        {"hours mean nothing to days", {.skipHours = 0xFFFFFF, .interval = 1, .unit = Unit::Days}, "05-16 00:00:00"},
        {"hours 13 and 14 skipped", {.skipHours = 0x6000, .interval = 1, .unit = Unit::Minutes}, "05-15 15:00:00"},
        {"Wednesday to Friday skipped",  // the 15th is a Wednesday
         {.skipDays = 0x1C, .interval = 1, .unit = Unit::Days, .atHour = 6},
         "05-18 06:00:00"},
        {"once a day, aligned", {.options = 0x11, .unit = Unit::Days, .atHour = 2}, "05-16 02:00:00"},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(Text(FirstDueTime(row.schedule, Time(5, 15, 13, 20, 10))), row.due) << row.about;
    }
}

TEST_F(Schedule, TheNextRunFollowsTheOneBefore) {
    const struct {
        const char* about;
        WatchSchedule schedule;
        int64_t previous;
        const char* due;
    } kCases[] = {
        {"seconds", {.interval = 90, .unit = Unit::Seconds}, Time(5, 15, 23, 59), "05-16 00:00:30"},
        {"hours keep their minute",
         {.skipHours = 0x3, .interval = 1, .unit = Unit::Hours, .atMinute = 15},
         Time(5, 15, 23, 15),
         "05-16 02:15:00"},
        {"unknown unit", {.interval = 1, .unit = Unit(7)}, Time(5, 15, 1), "never"},
        {"weekend",
         {.skipDays = 0x60, .interval = 1, .unit = Unit::Days, .atHour = 7},
         Time(5, 17, 7),
         "05-20 07:00:00"},
    };
    for (const auto& row : kCases) EXPECT_EQ(Text(NextDueTime(row.schedule, row.previous)), row.due) << row.about;
}

TEST_F(Schedule, EveryDayHasItsRunWhenTheClockChanges) {
    const auto daysOf = [](WatchSchedule schedule, int64_t start, int count) {
        std::string days;
        std::optional<int64_t> due = FirstDueTime(schedule, start);
        for (; count-- != 0; due = NextDueTime(schedule, due.value())) days += Text(due) + " ";
        return days;
    };
    const WatchSchedule atFive = {.interval = 1, .unit = Unit::Days, .atHour = 5};
    EXPECT_EQ(daysOf(atFive, Time(3, 9, 0), 3), "03-09 05:00:00 03-10 05:00:00 03-11 05:00:00 ");
    EXPECT_EQ(daysOf(atFive, Time(11, 2, 0), 3), "11-02 05:00:00 11-03 05:00:00 11-04 05:00:00 ");
    // A time that the clock passes over comes by the clock before, one that comes twice counts once.
    const WatchSchedule atHalfPast = {.interval = 1, .unit = Unit::Days, .atHour = 2, .atMinute = 30};
    EXPECT_EQ(daysOf(atHalfPast, Time(3, 9, 0), 3), "03-09 02:30:00 03-10 03:30:00 03-11 02:30:00 ");
    const WatchSchedule atTwice = {.interval = 1, .unit = Unit::Days, .atHour = 1, .atMinute = 30};
    EXPECT_EQ(daysOf(atTwice, Time(11, 2, 0), 3), "11-02 01:30:00 11-03 01:30:00 11-04 01:30:00 ");
    const WatchSchedule hourly = {.interval = 1, .unit = Unit::Hours};
    EXPECT_EQ(daysOf(hourly, Time(3, 10, 1), 3), "03-10 01:00:00 03-10 03:00:00 03-10 04:00:00 ");
}

}  // namespace
}  // namespace weft::launcher
