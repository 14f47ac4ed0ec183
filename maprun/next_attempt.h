// What a run that fails waits for, and how long, before somebody tries it again: a server that is away, a lock that
// others keep, a disk that is full.

#pragma once

#include <system_error>

#include "maprun/run_records.h"

namespace weft::maprun {

/// Databases are only waited for until they let somebody in: what was done there is gone, for all cards.
void NoteLostConnection(MapRun& map, uint16_t adapter);
/// A card waits for room on its disk as others do for their server.
void NoteFullDisk(MapRun& map, const RunCard& card, std::error_code error);

/// Of rules: they may ask for each row, and wait only once for a database that stays away.
CardOption::Retry RetryOfRules(const MapRun& map);
/// Of the whole run, when it fails.
CardOption::Retry NextAttempt(const MapRun& map);

}  // namespace weft::maprun
