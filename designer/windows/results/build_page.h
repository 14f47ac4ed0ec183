// What a build has found, in the order to mend it. Enter or a double click goes to the rule.
#pragma once

#include <QTreeWidget>

#include "designer/model/source/map_builder.h"
#include "designer/model/source/map_focus.h"

namespace weft::designer {

class BuildPage : public QTreeWidget {
    Q_OBJECT
  public:
    BuildPage(CMapEditDoc&, const BuildReport&);
  signals:
    void Chosen(const weft::designer::MapPlace&);  ///< the object of a finding

  private:
    MapPlace PlaceOf(const QTreeWidgetItem&) const;

    QPointer<CMapEditDoc> source_;
};

}  // namespace weft::designer
