// What a rule can test: comparisons, questions about values and objects, and how tests combine.

#pragma once

#include "engine/rules/plan.h"

namespace weft::engine {

/// Null for opcodes that are no condition.
Condition FindCondition(Opcode code);

}  // namespace weft::engine
