// Tells a debugger of the map's caller what functions do: when one begins, and what it gives.

#pragma once

#include <cstdint>

#include "engine/rules/value.h"
#include "engine/run/run.h"

namespace weft::engine {

bool HasDebugger(Run& run);
void TellDebuggerOfCall(Run& run);
/// The hook may ask for the value and for the rule that is being evaluated, an id in Pool::Rules.
void TellDebuggerOfResult(Run& run, uint32_t rule, const Value& value);

}  // namespace weft::engine
