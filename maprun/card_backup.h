// Backups of cards whose data lie in no file of their own. (Those of files are copies, see settlement.h.)

#pragma once

#include <cstdint>
#include <functional>

#include "maprun/open_file.h"

namespace weft::maprun {

/// Writes the data when the card's settings ask for that; those of later bursts are added.
void BackUpData(MapRun& map, RunCard& card, CardFile& data, bool isWrong);

/// The same around the step in which an adapter ends its work for the card; that step's answer. `isNew` tells that the
/// data are whole and came with this burst.
uint16_t SettleWithBackup(MapRun& map, RunCard& card, CardFile& data, bool isNew, uint16_t code,
                          const std::function<uint16_t()>& settle);

}  // namespace weft::maprun
