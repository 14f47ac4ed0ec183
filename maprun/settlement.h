// What becomes of the files of a run's cards once the engine is done.
//
// A run that succeeded, or whose card says that a failure changes nothing, puts the new files in place; otherwise they
// are dropped and the old ones stay. A target that was not finished never replaces another file.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <system_error>

#include "maprun/run_records.h"

namespace weft::maprun {

/// Before what a burst sends counts by itself: whoever finds the sources of a killed run has to know of it.
void NoteStoredBursts(const RunCall& call, MapRun& map);
/// Makes sure that the new files can take their places and outlive a failure of power. Before adapters hear how the run
/// went: they may remove what they gave. The code to go on with.
uint16_t SecureNewData(const RunCall& call, MapRun& map, uint16_t code);
/// Writes what a rule gives to a file, and waits for the disk where a card would.
std::error_code WriteForRule(const RunFiles& run, const std::string& path, std::string_view data);
/// Puts targets and changed sources in place, and writes backups. The code to go on with: a run that had succeeded
/// fails when a file cannot be put in place; that file then stays beside its target.
uint16_t SettleCards(const RunCall& call, MapRun& map, uint16_t code);
/// Removes targets that were not wanted; for after the audit log's reports.
void RemoveUnwantedTargets(MapRun& map);

}  // namespace weft::maprun
