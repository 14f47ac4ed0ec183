#pragma once

#include "design/treestore/tree/tree.h"

namespace weft::treestore {

/// Removes the types with all that is below them. Whatever else refers to one of them keeps its name as a text.
void RemoveTypes(Tree& tree, uint16_t topmost);

/// Removes one type without subtypes that nothing refers to.
void RemoveType(Tree& tree, uint16_t type);

/// Takes the type out of the chain of those that bear its name, and leaves it without one.
void RemoveName(Tree& tree, uint16_t type);
/// Takes the type out from between its siblings; it still knows its parent.
void UnlinkFromSiblings(Tree& tree, uint16_t type);

}  // namespace weft::treestore
