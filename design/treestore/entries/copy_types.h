#pragma once

#include "design/treestore/tree/type_links.h"

namespace weft::treestore {

/// A type like the source, of the same name and with its components; its handle, or 0.
uint16_t CopyOneType(Tree& tree, const Destination& place, const Tree& sourceTree, uint16_t source);

}  // namespace weft::treestore
