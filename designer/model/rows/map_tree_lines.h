// What stands below the lines of a MapTree: the usual functions. Maps stand in the order of their names, cards by
// number.
#pragma once

#include "designer/model/rows/map_tree.h"

namespace weft::designer {

MapTree::Below ContentsBelow(const MapSources&);  ///< sources, maps, groups, cards
MapTree::Below CallsBelow(const MapSources&);     ///< sources, runnable maps, what they call
/// One source alone, which lives as long as the tree: the maps that are to be shown, groups, cards.
MapTree::Below ContentsBelow(const StoredSource&, const std::function<bool(MapNumber)>& isShown);

}  // namespace weft::designer
