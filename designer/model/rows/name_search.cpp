#include "designer/model/rows/name_search.h"

namespace weft::designer {

FoundName FindName(QAbstractItemModel& rows, const QModelIndex& from, const TextPattern& pattern,
                   COutputCardTreeInfo::Direction direction,
                   const std::function<bool(const QModelIndex&)>& liesWithinItself, int mostRows) {
    const auto countIn = [&](const QModelIndex& row) {
        if (rows.canFetchMore(row) && !liesWithinItself(row)) rows.fetchMore(row);
        return rows.rowCount(row);
    };
    const auto lastIn = [&](QModelIndex row) {
        for (int count = countIn(row); count > 0; count = countIn(row)) row = rows.index(count - 1, 0, row);
        return row;
    };
    const auto next = [&](QModelIndex row) {
        if (countIn(row) > 0) return rows.index(0, 0, row);
        for (; row.isValid(); row = row.parent())
            if (const QModelIndex behind = row.siblingAtRow(row.row() + 1); behind.isValid()) return behind;
        return QModelIndex();
    };
    const auto before = [&](const QModelIndex& row) {
        return row.row() == 0 ? row.parent() : lastIn(row.siblingAtRow(row.row() - 1));
    };
    const bool isDown = direction == COutputCardTreeInfo::Direction::Down;
    QModelIndex row = from.siblingAtColumn(0);
    for (int looked = 0; looked < mostRows; ++looked) {
        if (row.isValid())
            row = isDown ? next(row) : before(row);
        else
            row = isDown ? rows.index(0, 0) : lastIn(rows.index(0, 0));
        if (!row.isValid()) return {};
        // How often it may be there is no part of the name.
        if (pattern.Find(row.data().toString().section(" (", 0, 0), 0)) return {.row = row};
    }
    return {.row = {}, .hasStopped = true};
}

}  // namespace weft::designer
