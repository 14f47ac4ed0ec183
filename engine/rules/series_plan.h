// Fills the series of a rule (plan.h): which steps they move, who leads, and which objects a function passes over.

#pragma once

#include "engine/rules/rule_parts.h"

namespace weft::engine {

/// The rule's steps have their owners and stand in their order.
void FillSeries(Rule& rule, const RuleParts& parts, const LoadedMap& map);

}  // namespace weft::engine
