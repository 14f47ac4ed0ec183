// What a rule can test: comparisons, questions about values and objects, and how tests combine.

#pragma once

#include "engine/rules/plan.h"

namespace weft::engine {

/// Null for opcodes that are no condition.
Condition FindCondition(Opcode code);
/// Whether the condition is about its operand as a whole: it may hold because nothing was selected.
inline bool AsksIfAny(Opcode code) {
    return code == Opcode::Present || code == Opcode::Absent;
}

}  // namespace weft::engine
