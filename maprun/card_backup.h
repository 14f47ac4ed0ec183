// Backups of cards whose data lie in no file of their own. (Those of files are copies, see settlement.h.)

#pragma once

#include <cstdint>

#include "maprun/open_file.h"

namespace weft::maprun {

/// Whether data of the card are whole and have no backup yet: those of the burst that is over, or of the whole run.
/// `isFetched`: a source has given them in this burst.
bool IsBackupDue(const MapRun& map, const RunCard& card, CardFile& data, bool isFetched, bool isOver);
/// Writes the data when the card's settings ask for that after this run code; those of later bursts are added.
void BackUpData(MapRun& map, RunCard& card, CardFile& data, uint16_t code);

}  // namespace weft::maprun
