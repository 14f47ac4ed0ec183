// Texts of syntax objects and restriction values: characters, and symbols such as "<CR>" or "<<0D>>" in place of one.

#pragma once

#include <string_view>

#include "design/treestore/tree/records.h"
#include "design/treestore/tree/tree.h"

namespace weft::treestore {

/// The characters that the text stands for; its own length when "<<" begins no character code.
size_t SyntaxLength(std::u16string_view text);

/// None, one, or a symbol that stands for one.
bool IsOneCharacter(std::u16string_view text);

/// The delimiter can also be read as the terminator: they are equal, or white space that fits both.
bool CanBeMistaken(const Tree& tree, const SyntaxObject& delimiter, const SyntaxObject& terminator);

}  // namespace weft::treestore
