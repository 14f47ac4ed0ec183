// One side of a comparison: a tree or a list whose rows are marked. Two of them select together; with Ctrl a click
// selects on this side only, so things of different names can be compared.
#pragma once

#include <QTreeView>

namespace weft::designer {

/// A SettingMark; what differs has its colour.
inline constexpr int kMarkRole = Qt::UserRole + 8;

class ComparedView : public QTreeView {
    Q_OBJECT
  public:
    explicit ComparedView(const char* name);
    /// Shows the row as selected, or none, and tells nobody.
    void Select(const QModelIndex&);
    /// The current index follows only after Chosen.
    QModelIndex Selected() const { return selectionModel()->selectedRows().value(0); }
  signals:
    void Chosen(const QModelIndex&, bool alone);  ///< alone: the other side stays where it is

  protected:
    bool event(QEvent*) override;
    bool viewportEvent(QEvent*) override;
    void resizeEvent(QResizeEvent*) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex&, const QEvent*) const override;
    void selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) override;

  private:
    bool isAlone_ = false;  ///< while what the person does with Ctrl is heard
    bool isFollowing_ = false;
};

}  // namespace weft::designer
