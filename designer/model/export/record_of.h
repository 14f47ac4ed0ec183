// Which type of a card is its record, as a real-time integration service understands it: a group of items. The card is
// that record itself, or a group that holds nothing but records of one kind.
#pragma once

#include "designer/model/types/type_trees.h"

namespace weft::designer {

/// Null: the card is neither. An item is its own record.
const PartKind* RecordOf(const TypeTree&, const PartKind& card);

}  // namespace weft::designer
