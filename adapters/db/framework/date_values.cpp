/*
 * Turns dates and times as cards write them into one full form, and shortens values of the
 * database for cards. DateValue trims the text, splits off the fraction, parts day from time,
 * checks the form with IsWhole or IsUnderstood, then reads the numbers and refuses what does not
 * exist. It cuts off a zone only for the kind Date. For other kinds TakeZone has to be called
 * before, since a zone left in place makes the numbers unreadable.
 */
#include "adapters/db/framework/date_values.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>

#include "host/texts.h"

namespace weft::db {
namespace {

constexpr int kMostShortDigits = 4;

std::optional<int> Number(std::string_view text, size_t most = kMostShortDigits) {
    int value = 0;
    // from_chars stops at the first character that does not belong to the number, so the end must
    // be reached; an empty text is an error, too.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    const bool isNumber = error == std::errc() && end == text.data() + text.size() && text.size() <= most;
    return isNumber && !text.starts_with('-') ? std::optional(value) : std::nullopt;  // "-00" is none, too
}

/// "2024-02-03" as its numbers; empty when a part is none.
std::vector<int> Numbers(std::string_view text, std::string_view separators) {
    std::vector<int> numbers;
    while (true) {
        const size_t end = std::min(text.find_first_of(separators), text.size());
        const std::optional<int> number = Number(text.substr(0, end));
        // A separator at the end leaves an empty part, so "10:" gives no numbers at all.
        if (!number) return {};
        numbers.push_back(*number);
        if (end == text.size()) return numbers;
        text.remove_prefix(end + 1);
    }
}

struct Day {
    int year, month = 1, day = 1;
};
struct TimeOfDay {
    int hour = 0, minute = 0, second = 0;
};

constexpr std::string_view kMonths = "JANFEBMARAPRMAYJUNJULAUGSEPOCTNOVDEC";
constexpr size_t kMonthLetters = 3;

/// "15-JUL-04" and "15-JUL-2004".
std::optional<Day> ReadNamedMonth(std::string_view text) {
    const size_t first = text.find('-'), last = text.rfind('-');
    if (first == text.npos || last != first + 1 + kMonthLetters) return std::nullopt;
    const size_t month = FindFolded(kMonths, text.substr(first + 1, kMonthLetters));
    const std::optional<int> day = Number(text.substr(0, first)), year = Number(text.substr(last + 1));
    // The place must be a multiple of 3: "NFE" is found at 2, across JAN and FEB, and is no month.
    if (month == kMonths.npos || month % kMonthLetters != 0 || !day || !year) return std::nullopt;
    constexpr int kOfLastCentury = 50, kLastCentury = 1900, kThisCentury = 2000;
    // Up to three characters from the last hyphen on mean a short year: "-04" gives 2004, "-49"
    // 2049 and "-50" 1950, while "-2004" is taken as it stands.
    const int century = text.size() - last > 3 ? 0 : *year >= kOfLastCentury ? kLastCentury : kThisCentury;
    return Day{century + *year, static_cast<int>(month / kMonthLetters) + 1, *day};
}

std::optional<Day> ReadDay(std::string_view text) {
    if (const std::optional<Day> day = ReadNamedMonth(text)) return day;
    constexpr std::string_view kSeparators = "-/";
    constexpr size_t kYearDigits = 4;
    const std::vector<int> numbers = Numbers(text, kSeparators);
    // Four characters must stand before the first separator, or be the whole text: "1999" passes,
    // "03/02/2024" does not.
    const bool beginsWithYear = std::min(text.find_first_of(kSeparators), text.size()) == kYearDigits;
    if (!beginsWithYear || numbers.empty() || numbers.size() > 3) return std::nullopt;
    Day day{numbers[0]};
    if (numbers.size() > 1) day.month = numbers[1];
    if (numbers.size() > 2) day.day = numbers[2];
    return day;
}

std::optional<TimeOfDay> ReadTime(std::string_view text, bool hasDay, bool hasFraction) {
    if (text.empty()) return TimeOfDay{};
    const std::vector<int> numbers = Numbers(text, ":");
    if (numbers.size() == 3) return TimeOfDay{numbers[0], numbers[1], numbers[2]};
    constexpr int kHours = 24;
    if (numbers.size() == 2) {
        // Without a day, two numbers can be minutes and seconds: "45:10" is 00:45:10 and "10:30.5"
        // begins with 00:10:30, but "10:30" is 10:30:00. Behind a day they are hour and minute.
        const bool endsWithSeconds = !hasDay && (numbers[0] > kHours || hasFraction);
        return endsWithSeconds ? TimeOfDay{0, numbers[0], numbers[1]} : TimeOfDay{numbers[0], numbers[1]};
    }
    if (numbers.size() != 1) return std::nullopt;
    const int number = numbers[0];
    if (number >= kHours) return hasFraction ? TimeOfDay{0, 0, number} : TimeOfDay{0, number, number};
    return hasDay ? TimeOfDay{number} : TimeOfDay{number, number, number};
}

/// "2024-02-03", "15-JUL-04", "10:30".
bool IsWhole(std::string_view day, std::string_view time, ValueKind kind) {
    constexpr size_t kYear = 4;
    // Looks only at the hyphens, so "2024-02" and "2024/02/03" fail; the numbers are left to
    // ReadDay.
    const bool hasDay = day.find('-') == kYear && day.find('-', kYear + 1) != day.npos;
    if (kind == ValueKind::Time) return time.find(':') != time.npos;
    return hasDay || ReadNamedMonth(day).has_value();
}

bool Exists(const TimeOfDay& time, ValueKind kind) {
    // A time may be 24:00:00, the end of a day; a timestamp may not.
    const bool isDaysEnd = kind == ValueKind::Time && time.hour == 24 && time.minute + time.second == 0;
    return isDaysEnd || (time.hour < 24 && time.minute < 60 && time.second < 60);
}

std::string_view WithoutBlanks(std::string_view text) {
    // For blanks alone npos + 1 wraps to 0, which leaves an empty text.
    text = text.substr(0, text.find_last_not_of(' ') + 1);
    return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

/// The blank or "T" in front of the time; there is a T in "25-OCT-24", too.
size_t EndOfDay(std::string_view text) {
    for (size_t i = 1; i < text.size(); ++i) {
        const bool isBehindDigit = text[i - 1] >= '0' && text[i - 1] <= '9';
        if (text[i] == ' ' || (text[i] == 'T' && isBehindDigit)) return i;
    }
    return text.npos;
}

/// Where the time stands; at the end of a day without one.
size_t BeginOfTime(std::string_view text) {
    // A colon as the first mark means a time without a day, so it begins at 0; "2024-02-03 10:30"
    // gives 11.
    const size_t mark = text.find_first_of(":-/"), day = EndOfDay(text);
    if (mark != text.npos && text[mark] == ':') return 0;
    return day == text.npos ? text.size() : day + 1;
}

/// Whether all of a short form means something, also what the column has no room for.
bool IsUnderstood(std::string_view day, std::string_view time, bool hasFraction) {
    const size_t yearDigits = day.size() - (day.rfind('-') + 1);
    if (ReadNamedMonth(day) && yearDigits != 2 && yearDigits != 4) return false;
    if (!day.empty() && !ReadDay(day)) return false;
    if (time.empty()) return !hasFraction;
    std::vector<int> numbers = Numbers(time, ":");
    const size_t parts = numbers.size();
    const bool hasWholeDay = std::ranges::count_if(day, [](char c) { return c == '-' || c == '/'; }) == 2;
    // A fraction needs all three parts. Behind a whole day the hour is enough, else the minute
    // must be there, too: "2024-02-03 10" passes, "2024-02 10" does not.
    const size_t least = hasFraction ? 3 : hasWholeDay ? 1 : 2;
    // Missing parts become 0 for the check. `parts` was counted before, so an unreadable time with
    // 0 parts still fails.
    numbers.resize(3);
    return parts >= least && parts <= 3 && Exists({numbers[0], numbers[1], numbers[2]}, ValueKind::Time);
}

bool Exists(const Day& day) {
    using namespace std::chrono;
    // ok() knows how long each month is, so 2023-02-29 is refused.
    return day.year >= 1 && day.month >= 1 && day.day >= 1 &&
           year_month_day{year(day.year), month(static_cast<unsigned>(day.month)),
                          std::chrono::day(static_cast<unsigned>(day.day))}
               .ok();
}

}  // namespace

std::optional<std::string> DateValue(std::string_view text, ValueKind kind, ShortDates shortOnes) {
    std::string whole(WithoutBlanks(text));
    if (kind == ValueKind::Date) TakeZone(whole);
    // From here on the views point into `whole`, which must not change any more.
    text = whole;
    std::string_view fraction;
    if (const size_t dot = text.find('.'); dot != text.npos) {
        fraction = text.substr(dot + 1);
        text = text.substr(0, dot);
        constexpr size_t kMostPlaces = 9;
        // A dot with nothing behind it is refused; nine digits still fit in an int.
        if (!Number(fraction, kMostPlaces)) return std::nullopt;
    }
    std::string_view day = text, time = text;
    const size_t blank = EndOfDay(text);
    const bool isWhole = blank != text.npos;
    if (isWhole) {
        day = text.substr(0, blank);
        time = text.substr(blank + 1);
    } else if (kind != ValueKind::Time && text.find(':') == text.npos) {
        time = {};
    } else {
        // A time alone. For a timestamp ReadDay then finds no day, and the value is refused.
        day = {};
    }
    const bool isTaken =
        shortOnes == ShortDates::Refused ? IsWhole(day, time, kind) : IsUnderstood(day, time, !fraction.empty());
    if (!isTaken) return std::nullopt;

    std::string out;
    if (kind != ValueKind::Time) {
        const std::optional<Day> value = ReadDay(day);
        if (!value || !Exists(*value)) return std::nullopt;
        out = FormatTemplate("%04d-%02d-%02d", value->year, value->month, value->day);
    }
    // The time is dropped here. With ShortDates::Completed it has been checked, so "2024-02-03
    // 25:00" is refused; with ShortDates::Refused it gives the day.
    if (kind == ValueKind::Date) return out;
    const std::optional<TimeOfDay> value = ReadTime(time, isWhole, !fraction.empty());
    if (!value || !Exists(*value, kind)) return std::nullopt;
    if (!out.empty()) out += ' ';
    out += FormatTemplate("%02d:%02d:%02d", value->hour, value->minute, value->second);
    if (!fraction.empty()) out.append(".").append(fraction);
    return out;
}

std::string TakeZone(std::string& text) {
    text = std::string(WithoutBlanks(text));
    // The search begins behind the first character of the time, so the hyphens of the day are no
    // zone: "2024-02-03 10:30-05:30" is cut at its last hyphen. A day alone has nothing to cut.
    const size_t at = std::min(text.find_first_of("Z+-", BeginOfTime(text) + 1), text.size());
    std::string zone = text.substr(at);
    text = std::string(WithoutBlanks(std::string_view(text).substr(0, at)));
    return zone;
}

bool IsDuration(std::string_view text) {
    if (text.starts_with('-')) text.remove_prefix(1);
    const std::vector<int> numbers = Numbers(text.substr(0, text.find('.')), ":");
    // Without a dot this is the end of the text, so the fraction is empty; for an empty text the
    // sum wraps to 0.
    const std::string_view fraction = text.substr(std::min(text.find('.'), text.size() - 1) + 1);
    constexpr int kSixty = 60;
    return numbers.size() == 3 && numbers[1] < kSixty && numbers[2] < kSixty &&
           fraction.find_first_not_of("0123456789") == fraction.npos;
}

const char* ExampleOf(ValueKind kind) {
    if (kind == ValueKind::Time) return "10:30:00";
    return kind == ValueKind::Date ? "2024-12-25" : "2024-12-25 10:30:00";
}

void FitDate(std::string& text, size_t size) {
    constexpr size_t kNamedMonth = 9, kMonthAt = 5, kDayAt = 8, kDay = 10;
    if (size == kNamedMonth && text.size() >= kDay && text[kMonthAt - 1] == '-') {
        // Needs a month from 01 to 12: "2004-07-15" gives 7 - 1 = 6, the letters from 6 * 3 = 18
        // on are JUL, and the text becomes "15-JUL-04".
        const size_t month = static_cast<size_t>(Number(std::string_view(text).substr(kMonthAt, 2)).value_or(1) - 1);
        text = text.substr(kDayAt, 2) + "-" + std::string(kMonths.substr(month * kMonthLetters, kMonthLetters)) + "-" +
               text.substr(2, 2);
    } else if (size != 0 && text.size() > size) {
        text.resize(size);
    }
}

}  // namespace weft::db
