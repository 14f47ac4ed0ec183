// The cards of a run before the engine opens them: the map's settings, changed by the options of the command line.

#pragma once

#include "maprun/run_records.h"

namespace weft::maprun {

/// Text of a card whose data lie in memory.
inline constexpr char kDataInMemory[] = "%lt;data;%gt;";

/// Fills map.cards and brings map.cardInfo, which the engine gets, up to date. Needs the map's folder and name.
void PrepareCards(const RunCall& call, MapRun& map);

}  // namespace weft::maprun
