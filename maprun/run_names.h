// The folder of a run and the names of the files that it writes besides its output cards.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "maprun/run_records.h"

namespace weft::maprun {

/// The text with values in place of resource names.
std::string ResolveNames(const RunCall& call, const std::string& text, std::string_view others = {});
/// The same for a name of a file or folder, in which a RUN may have values of a rule.
std::string ResolvePlace(const RunCall& call, const std::string& text);
/// Names that are left in it have no value, and stand for themselves: people should know.
void TellNamesIn(std::string_view text, std::string_view others = {});

/// Folder and name of the map.
void SetRunFolder(MapRun& map);
/// Work files, HANDLEIN file, trace and audit log.
void BuildRunFileNames(const RunCall& call, MapRun& map);

/// The audit log of the map's latest run; of logs with a name of their own for each run, the one that was written last.
/// Empty when there is none of those.
std::string LatestLogOf(const MapRun& map);

/// As the engine names them: "<beginning>I01" for input card 1.
std::string WorkFileName(const std::string& beginning, const RunCard& card);

/// What makes file names of this run unique: "Qil_<map>_<process>_<run>".
std::string UniqueName(const RunCall& call, const MapRun& map);
/// A name for a new file beside a card's file. Some file systems want short ones; `attempt` tells those apart.
std::string ShadowName(const RunCall& call, const MapRun& map, const RunCard& card, uint32_t attempt);
/// One that is free, beside the card's file, unless it has one.
void ChooseShadowName(const RunCall& call, const MapRun& map, RunCard& card);

}  // namespace weft::maprun
