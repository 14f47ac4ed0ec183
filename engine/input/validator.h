// Reads an input card: finds the objects of its type tree in the data, checks each one, and records those that rules,
// the audit log or error reports can ask for.

#pragma once

#include "engine/run/run.h"
#include "engine/workspace/card.h"

namespace weft::engine {

/// kMapCompleted, or what is wrong with the card: kMapInputInvalid, kMapInputNoConsumed, kMapInContainsErrWarn ...
/// Data that are no object of any type never end a run.
RunCode ValidateInput(Run& run, Card& card);

}  // namespace weft::engine
