// Thousands and decimal separators of number items.

#pragma once

#include "design/treestore/tree/names.h"
#include "design/treestore/tree/new_texts.h"

namespace weft::treestore {

/// A separator as callers know it.
struct SeparatorValue {
    Flags<SeparatorFlag> flags;
    uint16_t item = 0;    ///< the handle of the type that gives the value, or the number of a predefined separator
    std::string text;     ///< the separator itself, or the name of the type
    std::string standIn;  ///< what separates while the item has no value
};

SeparatorValue ReadSeparator(const Tree& tree, const NumberRecord& number, const Separator& separator);
/// `type` has the number and `use` tells which separator it is. A name that denotes no type yet is kept.
Separator MakeSeparator(NewTexts& texts, const Tree& tree, uint16_t type, const NumberRecord& number,
                        const SeparatorValue& value, Use use);

}  // namespace weft::treestore
