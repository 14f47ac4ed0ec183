// How the rows of a card look to a database, when only whoever started the map made it one of a database.

#pragma once

#include "engine/map/loaded_map.h"
#include "host/blocks.h"

namespace weft::engine {

/// A QueryBlock that tells the rows and their items, and nothing else; empty when the card's type has no rows. `card`:
/// of the compiled map.
Block DescribeRows(const LoadedMap& map, CardId card);

}  // namespace weft::engine
