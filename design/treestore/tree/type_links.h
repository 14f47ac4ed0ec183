// Names and places of types: siblings stand in the order that their parent asks for, and no two bear one name.

#pragma once

#include <string_view>

#include "design/treestore/tree/tree.h"

namespace weft::treestore {

/// Where a type goes: below the target, by the target's order; or next to the target, whatever the names.
struct Destination {
    uint16_t target = 0;
    bool byOrder = true;
    bool before = false;  ///< of a place next to the target
};

/// Below 0, 0 or above 0, with A to Z folded to a to z.
int CompareNames(std::string_view a, std::string_view b);

/// An id of Pool::TypeNames, whose use goes to the type, which has no name yet.
void SetName(Tree& tree, uint16_t type, uint16_t name);

/// Names a type that has neither name nor place yet. False, with the tree's last error, when a sibling has the name.
bool LinkNewType(Tree& tree, uint16_t type, std::string_view name, const Destination& place);
/// A type below a parent with sorted subtypes finds its new place.
bool RenameType(Tree& tree, uint16_t type, std::string_view name);
/// Puts a named type below another parent, or next to a type.
bool MoveType(Tree& tree, uint16_t type, const Destination& place);

/// Brings the subtypes into the order that the parent is about to have.
void ReorderChildren(Tree& tree, uint16_t parent, uint8_t newOrder);

}  // namespace weft::treestore
