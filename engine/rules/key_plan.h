// Finds the searches whose members can be told by a value (key_index.h), so that nobody has to look at all of them.

#pragma once

#include "engine/rules/plan.h"

namespace weft::engine {

/// The rule's steps and series are complete.
void FindKeys(Rule& rule, const TextState& texts, const ById<TypeId, TypeForm>& forms);

}  // namespace weft::engine
