// What a build has found, in the order to mend it. Enter or a double click goes to the rule.
#pragma once

#include <QTreeWidget>

#include "designer/kit/edit_target.h"
#include "designer/model/source/map_builder.h"
#include "designer/model/source/map_focus.h"

namespace weft::designer {

class BuildPage : public QTreeWidget, public EditTarget {
    Q_OBJECT
  public:
    BuildPage(MapFocus&, CMapEditDoc&, const BuildReport&);

    bool Offers(EditCommand) const override;
    void Do(EditCommand) override;

  protected:
    void contextMenuEvent(QContextMenuEvent*) override;

  private:
    MapPlace PlaceOf(const QTreeWidgetItem&) const;

    QPointer<CMapEditDoc> source_;
    QList<Passage> words_;  ///< what is wrong in the rule, by row
};

}  // namespace weft::designer
