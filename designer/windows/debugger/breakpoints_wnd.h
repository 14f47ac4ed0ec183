// The breakpoints of the source that is shown: made by dragging an object of an output card here, or by a key on its
// row.
#pragma once

#include <QTreeWidget>

#include "designer/kit/edit_target.h"
#include "designer/model/debug/breakpoints.h"
#include "designer/model/source/map_focus.h"

namespace weft::designer {

class BreakpointsWnd : public QTreeWidget, public EditTarget {
    Q_OBJECT
  public:
    explicit BreakpointsWnd(MapFocus&);
    bool Offers(EditCommand) const override;
    void Do(EditCommand) override;
    /// A run has found that the rule was changed since the build.
    void ShowMisfit(const DebugStop&);
    void ForgetMisfits();

  protected:
    void contextMenuEvent(QContextMenuEvent*) override;
    void dragEnterEvent(QDragEnterEvent*) override;
    void dragMoveEvent(QDragMoveEvent*) override;
    void dropEvent(QDropEvent*) override;

  private:
    void Watch(CMapEditDoc*);
    void Fill();
    void Remove();
    void ChangeCondition();
    void GoThere();
    int Current() const { return indexOfTopLevelItem(currentItem()); }

    MapFocus& focus_;
    QPointer<CMapEditDoc> source_;
    QList<DebugStop> misfits_;
};

/// Asks when the run is held at a breakpoint. Null: cancelled.
std::optional<int> AskCondition(QWidget* parent, const QString& object, int hit);

}  // namespace weft::designer
