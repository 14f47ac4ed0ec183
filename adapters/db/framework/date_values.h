// Dates and times as cards write them.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// The whole value for a column of that kind: "2024-02-03 04:05:00.5". Null when the text is none that exists.
///
/// Short forms may begin with a year of four digits: "2024/2/3", "2024-02", "1999". What is missing is the first.
enum class ShortDates : uint8_t { Completed, Refused };
std::optional<std::string> DateValue(std::string_view text, ValueKind kind, ShortDates shortOnes);

/// "-12:30:15.5" and "838:59:59": hours, minutes and seconds.
bool IsDuration(std::string_view text);

/// Of a date, time or timestamp, for whoever wrote another one.
const char* ExampleOf(ValueKind kind);

/// Cuts "Z", "+02" or "-05:30" off a time, and returns it.
std::string TakeZone(std::string& text);

/// A value of the database for an item of so many characters: 19 without parts of seconds, 10 the day alone, 9 as
/// "15-JUL-04". 0: as it is.
void FitDate(std::string& text, size_t size);

}  // namespace weft::db
