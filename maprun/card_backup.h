// Backups of cards whose data lie in no file of their own. (Those of files are copies, see settlement.h.)

#pragma once

#include <cstdint>
#include <functional>

#include "maprun/open_file.h"

namespace weft::maprun {

/// Writes the data when the card's settings ask for that; those of later bursts are added.
void BackUpData(MapRun& map, RunCard& card, CardFile& data, bool isWrong);

/// Of a run that failed, what nobody gives again: earlier bursts that were undone and, once it is over, what it had
/// fetched for later ones.
void BackUpUnstored(MapRun& map, RunCard& card, CardFile& data, uint16_t code, bool isOver);

/// The same around the step in which an adapter ends its work for the card; that step's answer. `isNew` tells that the
/// data are whole and came with this burst.
uint16_t SettleWithBackup(MapRun& map, RunCard& card, CardFile& data, bool isNew, uint16_t code,
                          const std::function<uint16_t()>& settle);

}  // namespace weft::maprun
