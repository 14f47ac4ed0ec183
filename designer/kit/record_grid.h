// A list of a map as a grid that can be edited: rules without a row, remarks, audit settings. Cells are typed over,
// rows are copied, dragged and deleted.
#pragma once

#include <QTableView>

#include "designer/kit/edit_target.h"
#include "designer/kit/find_dialog.h"
#include "designer/model/base/typed_text.h"
#include "designer/model/rows/record_table.h"

namespace weft::designer {

class RecordGrid : public QTableView, public EditTarget, public Searchable {
    Q_OBJECT
  public:
    RecordGrid(TypedText&, std::unique_ptr<RecordTable>);
    ~RecordGrid() override;
    RecordTable& Table() const { return *table_; }
    /// The last entry of this object; of a new remark its text is typed next.
    void GoTo(const QString& object);

    bool Offers(EditCommand) const override;
    void Do(EditCommand) override;
    bool FindNext(const FindRequest&) override;
    QRect Hit() const override { return CurrentRowOnScreen(*this); }
    bool CanReplace() const override { return table_->IsOpenToEdits(); }
    int Replace(const FindRequest&, Hits) override;

  protected:
    void showEvent(QShowEvent*) override;
    void hideEvent(QHideEvent*) override;
    void keyPressEvent(QKeyEvent*) override;
    void mousePressEvent(QMouseEvent*) override;
    void mouseReleaseEvent(QMouseEvent*) override;
    void contextMenuEvent(QContextMenuEvent*) override;
    void startDrag(Qt::DropActions) override;
    void dragEnterEvent(QDragEnterEvent*) override;
    void dragMoveEvent(QDragMoveEvent*) override;
    void dropEvent(QDropEvent*) override;

  private:
    void Select(const QModelIndex& cell);
    QList<int> SelectedRows() const;  ///< entries, from the top
    std::unique_ptr<Carried> Carry() const;
    void Paste();
    void Print();
    /// Where a drop would put rows; `why`: not at all.
    int RowAt(const QDropEvent&, QString* why) const;
    bool IsReordering(const QDropEvent&) const;

    TypedText& typed_;
    std::unique_ptr<RecordTable> table_;
    QPersistentModelIndex clicked_;  ///< a choice that was the current cell before
};

}  // namespace weft::designer
