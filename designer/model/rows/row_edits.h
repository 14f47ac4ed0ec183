// What a person does to rows of an output card. Each is one edit; the rows are there at once, with their rules.
#pragma once

#include "designer/model/rows/output_card.h"
#include "designer/model/source/carried.h"

namespace weft::designer {

class RowEdits {
  public:
    RowEdits(CMapEditDoc& source, MapNumber map, COutputCardTreeInfo& rows) : source_(source), map_(map), rows_(rows) {}

    /// In place of the rule, and of what has been begun there.
    Outcome Store(const QModelIndex&, const QString& rule);
    Outcome Clear(const QModelIndexList&);
    enum class Ruled { Keep, Replace };
    /// "=NONE" for these as far as they take a rule, in this order, each judged after the one before: of a choice only
    /// the first alternative gets it.
    Outcome StoreNone(const QModelIndexList&, Ruled);
    QModelIndexList Shown() const;  ///< all rows in open groups, from the top

    /// Occurrences with rows of their own. Numbers are places: those behind count anew and take their rules along.
    static bool IsOccurrence(const QModelIndex&);
    bool CanAdd(const QModelIndex&) const;
    QModelIndex Add(const QModelIndex&);  ///< needs no edit, as it has no rule yet
    Outcome Remove(const QModelIndexList&);
    enum class Beside { Before, Behind };
    /// Next to another one of the same series.
    QString WhyNotMove(const QModelIndex& occurrence, Beside, const QModelIndex& other) const;
    Outcome Move(const QModelIndex& occurrence, Beside, const QModelIndex& other);

    /// Empty: it can be dropped on the rule of this row. An object of the output side only on later rows and cards.
    QString WhyNotDrop(const Carried&, const QModelIndex&) const;
    Outcome Drop(const Carried&, const QModelIndex&, Qt::DropAction);

  private:
    using Row = COutputCardRowData;
    QString WhyNotFrom(const ObjectName&, const Row& target) const;
    QString CallInstead(const Carried&, const Row& target) const;
    Row* OthersOf(const QModelIndex&) const;  ///< the row of all occurrences without one, in the same series
    QString NameOf(const Row& row) const { return rows_.NameOf(row).Text(); }
    /// After rows have changed before their rules: when the edit was refused, the rules are where they were.
    Outcome Ended(Outcome);

    CMapEditDoc& source_;
    MapNumber map_;
    COutputCardTreeInfo& rows_;
};

/// The rule when this is dropped on it: "=Name", "=\"value\"", "=F(old)".
std::optional<QString> RuleWith(const QString& old, const RulePiece&);

}  // namespace weft::designer
