// Opening the file of a card: a source as it is now, which the run goes on with whatever has its name later, and for a
// target a new file that takes its place when the run is settled.

#pragma once

#include <functional>
#include <memory>
#include <string>
#include <system_error>

#include "maprun/open_file.h"

namespace weft::maprun {

/// Opens a file, again and again where the settings ask for that while it is in use. Why it is not open, or none.
std::error_code OpenPatiently(const std::string& name, const CardOption::Retry& retry,
                              const std::function<std::error_code()>& tryOpen);
/// Whether a source that somebody still writes fails the run, which wants all that may be wrong to do so.
bool FailsForWriters(const MapRun& map);
/// Whether an input card of the map reads this file.
bool IsSource(const MapRun& map, const std::string& name);

std::error_code OpenSource(RunCall& call, MapRun& map, RunCard& card, int32_t option, std::unique_ptr<CardFile>& bytes);
std::error_code OpenTarget(const RunCall& call, const MapRun& map, RunCard& card, std::unique_ptr<CardFile>& bytes);

/// Of a run that is recorded: keeps what the card is about to read. Of one that is played back: puts what was kept in
/// its place. True when that is so.
bool OpenPlayback(const RunCall& call, MapRun& map, RunCard& card, std::unique_ptr<CardFile>& bytes);

/// Why a card's file is not open, for people: one who is in another folder than the map may have named a file there.
std::string WhyClosed(const MapRun& map, const RunCard& card, std::error_code error);

}  // namespace weft::maprun
