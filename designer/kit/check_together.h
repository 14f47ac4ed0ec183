// A tree or list whose lines have boxes. A click on a box or Space sets all selected lines alike; Shift+S checks all
// lines, Shift+D none.
#pragma once

#include <QTreeView>

namespace weft::designer {

class CheckTogether : public QTreeView {
  public:
    explicit CheckTogether(QWidget* parent = nullptr);

  protected:
    bool edit(const QModelIndex&, EditTrigger, QEvent*) override;
    void keyPressEvent(QKeyEvent*) override;
    /// Sets these boxes one by one. Models of many lines have a quicker way.
    virtual void Check(const QModelIndexList& boxes, bool isChecked);

  private:
    /// The first cells of the selected lines that have boxes.
    QModelIndexList SelectedBoxes() const;
    QModelIndexList AllBoxes(const QModelIndex& below = {}) const;
};

}  // namespace weft::designer
