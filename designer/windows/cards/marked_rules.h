// Rules in an output card, with marks before them: a breakpoint, where a run is held, and a rule that is still being
// typed.
#pragma once

#include "designer/kit/rule_cells.h"
#include "designer/model/source/map_focus.h"

namespace weft::designer {

class MarkedRules : public RuleCells {
  public:
    /// Of a view of this card.
    MarkedRules(const MapPlace& card, QWidget* view);
    void paint(QPainter*, const QStyleOptionViewItem&, const QModelIndex&) const override;

  private:
    MapPlace card_;
};

}  // namespace weft::designer
