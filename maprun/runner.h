// Runs one map of a call, from its cards to its audit log.

#pragma once

#include "maprun/run_records.h"

namespace weft::maprun {

/// The map's run code in the light of its warning settings; below 0 a warning that failed it. Adds to call.echo what
/// goes back to the caller.
int32_t RunOneMap(RunCall& call, MapRun& map);

/// What the engine gets to load and run a map. It refers to texts and cards of `map`.
MapLoadSettings LoadSettingsOf(const MapRun& map);

/// Shows a text, which may be null, and asks whether the run goes on.
bool ShowStatus(RunFiles& files, const char* text, MAPSTATUS& status);

/// A status record for libraries that know nothing of runs: what they tell with it reaches the run of these files.
struct OutsideStatus : MAPSTATUS {
    RunFiles* files = nullptr;
};
int32_t TellOutsideStatus(void*, const char* text, MAPSTATUS* status);

/// The engine's status calls; `user` is the run's RunFiles.
int32_t TellStatus(void* user, const char* text, MAPSTATUS* status);

}  // namespace weft::maprun
