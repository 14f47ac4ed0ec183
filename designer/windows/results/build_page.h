// What a build has found, in the order to mend it. Enter or a double click goes to the rule.
#pragma once

#include "designer/model/source/map_builder.h"
#include "designer/model/source/map_focus.h"
#include "designer/windows/results/finding_list.h"

namespace weft::designer {

class BuildPage : public FindingList {
    Q_OBJECT
  public:
    BuildPage(MapFocus&, CMapEditDoc&, const BuildReport&);

  private:
    MapPlace PlaceOf(const QTreeWidgetItem&) const;

    QPointer<CMapEditDoc> source_;
    QList<Passage> words_;  ///< what is wrong in the rule, by row
};

}  // namespace weft::designer
