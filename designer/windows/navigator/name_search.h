// Finds names of maps and cards in a tree of the navigator, also on lines that are not open, and replaces them in all
// open sources.
#pragma once

#include "designer/kit/find_dialog.h"
#include "designer/model/rows/map_tree.h"

namespace weft::designer {

using WayDown = QList<MapTreeLine>;

/// The way to the next name behind this one, or before it; null: none up to the end. A name is looked at, not its
/// label; "whole word" means all of it. What a map has below it is looked through once, however often the map is
/// called.
std::optional<WayDown> FindName(const MapTree::Below&, const WayDown& from, const FindRequest&);

struct NamesReplaced {
    int count = 0;
    QString sentence;  ///< how many, in which sources, and what was left out
    bool isWhole = true;
};
/// Each source gets one edit. `only`: this map or card alone.
NamesReplaced ReplaceNames(MapSources&, const FindRequest&, const MapPlace* only = nullptr);

}  // namespace weft::designer
