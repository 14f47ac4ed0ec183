// Rules of components: what is stored for a rule's text, and the text that is shown again with today's names.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "design/treestore/tree/tree.h"
#include "host/bytes.h"

namespace weft::treestore {

/// The bytes that Pool::Rules keeps for the rule of a component. A text that the parser rejects is kept as it is; a
/// rule with names that denote no type yet keeps its text, but has no code to run. `position` counts from 0.
std::string MakeStoredRule(const Tree& tree, std::string_view text, bool isIdentifier, uint16_t group, size_t position);

/// The text of a stored rule (an id of Pool::Rules) with the names that the types have now.
std::string RuleText(const Tree& tree, uint16_t rule);

}  // namespace weft::treestore
