// Only lines of one parent are selected together, and only maps and cards.
#pragma once

#include "designer/model/rows/row_selection.h"

namespace weft::designer {

class SiblingSelection : public RowSelection {
    Q_OBJECT
  public:
    using RowSelection::RowSelection;
    using RowSelection::select;
    void select(const QItemSelection&, SelectionFlags) override;
};

}  // namespace weft::designer
