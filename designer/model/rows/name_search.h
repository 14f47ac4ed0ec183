// Search in the names of a card's objects, also of those that nobody has opened yet. Opens nothing.
#pragma once

#include <functional>

#include "designer/model/rows/output_card.h"

namespace weft::designer {

struct FoundName {
    QModelIndex row;          ///< invalid: none
    bool hasStopped = false;  ///< at the limit: there may be one further on
};
/// From the row on, without it; from an invalid one: all. `liesWithinItself` tells of a row whether its type stands
/// above it already: its parts are searched only when they are there.
FoundName FindName(QAbstractItemModel&, const QModelIndex& from, const TextPattern&, COutputCardTreeInfo::Direction,
                   const std::function<bool(const QModelIndex&)>& liesWithinItself, int mostRows = kMostRows);

}  // namespace weft::designer
