// Whose a run's sources are, and whether they were whole (README.md): asked when the map has run, before anything is
// stored. A source that goes with the run is taken then, and removed when all that was made of it is in place.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "maprun/run_records.h"

namespace weft::maprun {

/// Runs that were killed may have taken a source, or others of its folder. What SettleLeftRuns gives.
std::vector<std::string> SettleLeftRunsBefore(const std::string& source);
/// The code to go on with: of a source that was written meanwhile, or is somebody else's, nothing is stored. `isOver`:
/// no burst follows.
uint16_t TakeSources(RunCall& call, MapRun& map, uint16_t code, bool isOver);
/// Where those are that the run has taken, also for the maps that it called.
std::vector<std::string> TakenSources(const RunCall& call, const MapRun& map);
/// Removes what was taken, for after the audit log's reports. What the run was not done with gets its name back.
void RemoveSources(const RunCall& call, MapRun& map, bool succeeded);
/// Those of called maps, which waited for the outermost one to succeed.
void RemoveSourcesOfChain(const RunCall& call, MapRun& map, const RunChain& chain);
/// Why a source stays though the run succeeded and it was to go; null when it may.
const char* WhyItStays(const MapRun& map, const RunCard& source);

}  // namespace weft::maprun
