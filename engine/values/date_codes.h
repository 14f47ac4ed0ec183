// What the elements of date presentations stand for, shared by the reader and the writer of date text.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "formats/presentations.h"

namespace weft::date_codes {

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

inline constexpr size_t kCodeCount = 35;

inline constexpr std::array<CodeInfo, kCodeCount> kCodes = [] {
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

inline const CodeInfo& InfoOf(DateCode code) {
    const auto at = static_cast<size_t>(code);
    return kCodes[at < kCodeCount ? at : 0];
}

/// A clock field that stands for zero hours, minutes or seconds when the value has nothing smaller.
inline bool IsClockField(DateCode code) {
    return code >= DateCode::Hour12Of2 && code <= DateCode::Second;
}

inline constexpr std::string_view kEraInitials = "MTSHR";
inline constexpr int kFractionDigits = 9;

}  // namespace weft::date_codes
