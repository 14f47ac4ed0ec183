// When a schedule falls due. Times are seconds since 1970; the calendar is that of this machine's time zone, and a day
// is a day of the calendar, however many hours it has.

#pragma once

#include <cstdint>
#include <optional>

#include "formats/system_file.h"

namespace weft {

/// The first due time after a start at `now`. Null: there is no schedule, or every hour or day is skipped.
std::optional<int64_t> FirstDueTime(const WatchSchedule& schedule, int64_t now);
/// The one after `previous`, which may lie in the past as well.
std::optional<int64_t> NextDueTime(const WatchSchedule& schedule, int64_t previous);

/// The first one from `time` on, whatever came before.
std::optional<int64_t> DueTimeFrom(const WatchSchedule& schedule, int64_t time);

}  // namespace weft
