// Shows a file of any size, as text or as bytes, and reads only what is in sight. Places are byte offsets. The file is
// never changed.
//
//     auto* const view = new CTextFileView;
//     view->SetFile(FileBytes::Open(path, &why));
#pragma once

#include <QAbstractScrollArea>
#include <QBasicTimer>

#include "designer/kit/edit_target.h"
#include "designer/kit/file_view/file_bytes.h"
#include "designer/kit/find_dialog.h"

namespace weft::designer {

class FileView : public QAbstractScrollArea, public EditTarget, public Searchable {
    Q_OBJECT
  public:
    /// Null: the file is let go. What is in sight and selected stays, as far as the next file has it.
    void SetFile(std::shared_ptr<const FileBytes>);
    const std::shared_ptr<const FileBytes>& File() const { return file_; }
    quint64 Caret() const { return caret_; }
    quint64 SelectionStart() const { return std::min(caret_, anchor_); }
    quint64 SelectionEnd() const { return std::max(caret_, anchor_); }
    /// Brings the caret, which is the end, into sight.
    void Select(quint64 from, quint64 to);

    bool Offers(EditCommand) const override;
    void Do(EditCommand) override;
    bool FindNext(const FindRequest&) override;
    QRect Hit() const override;
    bool TakesPatterns() const override { return false; }

  signals:
    void CaretMoved();
    void FileChanged();  ///< also let go

  protected:
    explicit FileView(QWidget* parent);
    const FileBytes* Bytes() const { return file_.get(); }
    quint64 Size() const { return file_ ? file_->Size() : 0; }

    // What a row is. They are asked only while there is a file; x begins at the row's left end.
    virtual quint64 RowAt(quint64 place) const = 0;
    virtual quint64 NextRow(quint64 row) const = 0;
    virtual int PaintRow(QPainter&, quint64 row, const QPoint& at) const = 0;  ///< how wide it is
    virtual quint64 PlaceAt(quint64 row, int x) const = 0;
    virtual int XOf(quint64 row, quint64 place) const = 0;
    virtual QString PrintedRow(quint64 row, quint64 from, quint64 to) const = 0;   ///< what of it lies in between
    virtual quint64 EndOf(quint64 row, bool selects) const = 0;                    ///< where the key End goes
    virtual quint64 Beside(quint64 place, bool isForward, bool isWide) const = 0;  ///< the arrow keys; wide: with Ctrl

    /// Where the left end of rows is in the viewport.
    int Left() const;
    int RowHeight() const { return fontMetrics().lineSpacing(); }
    int RowsInSight() const { return std::max(1, viewport()->height() / RowHeight()); }
    /// So many rows down, or up, as far as there are any.
    quint64 RowsFrom(quint64 row, int count) const;
    quint64 Top() const { return top_; }
    quint64 PlaceUnder(const QPoint&) const;
    void ScrollTo(quint64 top);
    /// Rows begin elsewhere now.
    void LayOutAnew();

    void paintEvent(QPaintEvent*) override;
    void resizeEvent(QResizeEvent*) override;
    void changeEvent(QEvent*) override;
    void scrollContentsBy(int, int) override { viewport()->update(); }
    void wheelEvent(QWheelEvent*) override;
    void keyPressEvent(QKeyEvent*) override;
    void mousePressEvent(QMouseEvent*) override;
    void mouseMoveEvent(QMouseEvent*) override;
    void mouseReleaseEvent(QMouseEvent*) override;
    void timerEvent(QTimerEvent*) override;
    void focusInEvent(QFocusEvent*) override { viewport()->update(); }
    void focusOutEvent(QFocusEvent*) override { viewport()->update(); }

  private:
    quint64 LastTop() const;
    void FitBars();
    void Scroll(int action);
    void MoveTo(quint64 place, bool selects);
    void MoveRows(int count, bool selects);
    void ShowCaret();
    void LeaveSelection(int key);
    void Copy();
    void Print();

    std::shared_ptr<const FileBytes> file_;
    quint64 top_ = 0, caret_ = 0, anchor_ = 0;
    quint64 unit_ = 1;            ///< bytes that a step of the scroll bar stands for, as its numbers are short
    int widest_ = 0;              ///< of the rows seen so far
    std::optional<int> wantedX_;  ///< up and down keep it over short rows
    int wheel_ = 0;               ///< turned, but not yet a row
    bool isDragging_ = false;     ///< since a click, not since a double click
    QPoint dragged_;
    QBasicTimer dragging_;  ///< beyond the edge
};

}  // namespace weft::designer
