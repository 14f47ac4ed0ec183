#pragma once

#include <string_view>

#include "design/treestore/tree/type_links.h"

namespace weft::treestore {

/// A new type with the format given and everything else like the model, but for its components. Answers its handle; 0,
/// with the tree's last error, when the name cannot be had there.
uint16_t CreateType(Tree& tree, std::string_view name, const Destination& place, Flags<Format> format,
                    const Tree& modelTree, uint16_t model);

/// Gives a type without properties the format, and everything else like the model.
void TakeAfter(Tree& tree, uint16_t type, Flags<Format> format, const Tree& modelTree, uint16_t model);

/// The format of a new type that takes after the model.
Flags<Format> FormatOf(const TypeRecord& model);

}  // namespace weft::treestore
