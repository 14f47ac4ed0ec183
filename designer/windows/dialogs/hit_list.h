// What a search has found. Lines with boxes take part in replacing until they are unchecked; a double click or Enter
// goes to a line's place.
#pragma once

#include "designer/kit/check_together.h"
#include "designer/model/search/found_rows.h"

namespace weft::designer {

class HitList : public CheckTogether {
    Q_OBJECT
  public:
    explicit HitList(FoundRows&);

  protected:
    void resizeEvent(QResizeEvent*) override;
    void Check(const QModelIndexList& boxes, bool isChecked) override { rows_.Choose(boxes, isChecked); }

  private:
    /// Equally wide until the person sizes one; the last one takes the rest.
    void FitColumns();

    FoundRows& rows_;
    bool isFitting_ = false, isSized_ = false;
    int columns_ = 0;
};

}  // namespace weft::designer
