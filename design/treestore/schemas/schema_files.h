// XML schemas as trees. A tree that was made from a schema lies beside it, with the extension ".qtx", and is used as
// long as none of the schema's files changes: then nothing asks Java.

#pragma once

#include <optional>
#include <string>

#include "design/treestore/tree/tree.h"
#include "design/treestore/treestore.h"

namespace weft::treestore {

/// Empty for a name without a dot.
std::string CachePath(const std::string& schema);

/// Whether the tree is what a schema was last made into, and not a copy that has become a tree of its own.
bool IsSchemaItself(const Tree& tree);

/// What the registry builds, so that a failure leaves no half of a tree open.
extern TypeTreeHandle treeInTheMaking;

/// The tree of an XML schema, for reading; 0 with the library's error when there is none to be had.
TypeTreeHandle OpenSchema(const std::string& path);

/// Of a tree that the registry keeps.
std::optional<std::string> RegistryFileName(TypeTreeHandle tree);

}  // namespace weft::treestore
