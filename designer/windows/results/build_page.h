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
    /// The object of a finding, and what is wrong in its rule.
    void Chosen(const weft::designer::MapPlace&, const weft::designer::Passage& words);

  private:
    MapPlace PlaceOf(const QTreeWidgetItem&) const;

    QPointer<CMapEditDoc> source_;
    QList<Passage> words_;  ///< by row
};

}  // namespace weft::designer
