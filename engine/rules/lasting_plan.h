// Finds the functions whose values last: they are the same whenever their members and what else they name are
// (lasting_values.h).

#pragma once

#include "engine/rules/plan.h"

namespace weft::engine {

/// The rule's keys are known.
void FindLasting(Rule& rule, const ById<TypeId, TypeForm>& forms);

}  // namespace weft::engine
