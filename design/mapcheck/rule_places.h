// Which objects of an output may have a rule, beside those that have one. The designer judges the rows of its cards
// alike (designer/model/rows/rule_obstacles.h).

#pragma once

#include <string>

#include "design/compiler/model/compilation.h"
#include "design/compiler/model/object_tree.h"

namespace weft::mapcheck {

/// Empty when none of the rules around the object, inside it or beside it is in the way.
std::u16string WhyNoRule(const compiler::Compilation& c, const compiler::ObjectNode& object);

/// How often the component may be there; 0: no limit.
int32_t MaximumOf(const compiler::Compilation& c, const compiler::ObjectNode& component);
/// The objects of a component that no number names, unless just one is left for them.
bool IsSeries(const compiler::Compilation& c, const compiler::ObjectNode& object);
/// The series that the object is a part of: a map that is called for each of its objects builds it. Null: none.
const compiler::ObjectNode* SeriesAround(const compiler::Compilation& c, const compiler::ObjectNode& object);

}  // namespace weft::mapcheck
