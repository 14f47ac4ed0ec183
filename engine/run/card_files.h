// Opening and closing the cards of a run: their sources and targets, and their work files.

#pragma once

#include <string>

#include "engine/run/run.h"

namespace weft::engine {

/// Fills run.cards[index]. kMapOpenInputFailed, kMapOpenOutputFailed, or kMapCantReuseWorkFile when the card wants the
/// work file of an earlier run and that does not fit: then the card stays closed.
RunCode OpenCard(Run& run, CardId index);

/// Closes a card's files and forgets its objects. kMapDatabaseError or kMapOpenOutputFailed when the caller reports
/// that the source or target could not be closed.
RunCode CloseCard(Run& run, CardId index);

/// Behind the prefix of a run's work files come "I" or "O" and two characters: 01 to 99, 00 for card 100, then 0A to
/// 9Z.
std::string WorkFileName(const std::string& prefix, bool input, uint16_t number);

}  // namespace weft::engine
