// Search in the names of a card's objects, also of those that nobody has opened yet. Opens nothing.
//
// Schemas can have millions of objects, so closed parts are searched only some levels deep, as many as there is time
// for in all of them: below the object where the person began, and below all that stands beside the way to it.
#pragma once

#include <QPersistentModelIndex>
#include <functional>

#include "designer/model/rows/output_card.h"

namespace weft::designer {

/// A card as a search sees it.
struct SearchedCard {
    QAbstractItemModel& rows;
    std::function<bool(const QModelIndex&)> isOpen;  ///< before the person: then all in it is searched
    /// Its type stands above it already: what is in it is there, too.
    std::function<bool(const QModelIndex&)> liesWithinItself;
    std::function<TypeId(const QModelIndex&)> typeOf;
};

class NameSearch {
  public:
    using Direction = COutputCardTreeInfo::Direction;

    NameSearch(SearchedCard, const QModelIndex& from, int mostRows = kMostRows);
    /// In the order of the card, behind or before the row; from an invalid one: from the first, or the last. Invalid:
    /// there is none.
    QModelIndex Next(QModelIndex row, const TextPattern&, Direction) const;
    /// When there is none at all: a search from this object would find one. Invalid: nobody knows any.
    QModelIndex WhereDeeper(const TextPattern&) const;

  private:
    bool IsOnTheWay(const QModelIndex&) const;  ///< from the card to where the search began
    int LevelOf(QModelIndex) const;             ///< below that way
    int CountIn(const QModelIndex&) const;
    int LevelsWithin(int mostRows) const;

    SearchedCard card_;
    int mostRows_, levels_;
    QList<QPersistentModelIndex> way_;
};

}  // namespace weft::designer
