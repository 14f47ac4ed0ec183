// The parts of a type-tree script that describe one type.

#pragma once

#include <string>

#include "design/treestore/script/script_line.h"
#include "design/treestore/tree/tree.h"

namespace weft::treestore {

inline constexpr std::string_view kLineEnd = "\r\n";

/// "[<Western>ASCII]"
std::string CharsetPart(uint8_t language, uint8_t charSet);
std::string_view YesOrNo(bool yes);

/// Initiator, terminator, release character and empty value; empty when the type has none of them.
std::string SyntaxPart(const Tree& tree, uint16_t type);
/// The format of a group and its components, a line each.
std::string GroupLine(const Tree& tree, uint16_t group);
std::string ComponentLines(const Tree& tree, uint16_t group);
/// The format of an item and its restriction values, a line each.
std::string ItemLines(TypeTreeHandle handle, const Tree& tree, uint16_t item);
std::string DefaultValue(const Tree& tree, uint16_t item);

}  // namespace weft::treestore
