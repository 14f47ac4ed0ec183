// Tells the caller of a run in plain words which objects of a card are invalid: for people who must mend their data.

#pragma once

#include "engine/run/run.h"
#include "engine/workspace/card.h"

namespace weft::engine {

/// How many of a card are told.
size_t MostInvalidTold(const MapEnvironment& slots);

/// Only when something about the card is wrong: it looks at all of its objects again.
void TellInvalidObjects(Run& run, Card& card);

}  // namespace weft::engine
