#pragma once

// Whether data that one item accepts could also be another one's, as far as their restriction values tell.

#include <string_view>

#include "design/treestore/tree.h"

namespace weft::treestore {

/// No value is allowed for both.
bool AreDisjoint(const Tree& tree, uint16_t a, uint16_t b);

/// No value of the item begins like data behind this initiator.
bool AreDisjoint(const Tree& tree, uint16_t item, const SyntaxObject& initiator);

}  // namespace weft::treestore
