// Builds an output card: walks its item program, lets rules fill the objects, and places them with their syntax.

#pragma once

#include "engine/run/run.h"
#include "engine/workspace/card.h"

namespace weft::engine {

/// kMapCompleted, or kMapOutputInvalid when an object could not be built as its type wants it.
RunCode BuildOutput(Run& run, Card& card);

}  // namespace weft::engine
