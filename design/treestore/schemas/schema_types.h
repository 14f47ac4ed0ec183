// Trees as a schema registry builds them: it knows all types before the first one is added, and tells how they are
// linked.

#pragma once

#include <memory>
#include <string_view>

#include "design/treestore/tree/tree.h"

namespace weft::treestore {

/// The places of subtypes, as record numbers.
struct SubtypeLinks {
    uint16_t count = 0, first = 0;
};

struct SchemaType {
    std::string_view name;
    uint8_t typeClass = kClassGroup;
    uint16_t parent = 0, next = 0;  ///< record numbers
    SubtypeLinks subtypes;
    uint8_t attribute = 0;
};

/// A tree of its root alone, the group "XSD".
std::shared_ptr<Tree> MakeSchemaTree(SubtypeLinks subtypes);
/// Takes after the root. Answers the type's handle, or 0 with the tree's last error.
uint16_t AddSchemaType(Tree& tree, const SchemaType& type);
/// The links that the registry does not tell. Links that lead nowhere are cut.
void CompleteLinks(Tree& tree);

/// The group has a component that stands for the type.
bool HasComponentOf(const Tree& tree, uint16_t group, uint16_t type);

}  // namespace weft::treestore
