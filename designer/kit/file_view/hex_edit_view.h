// A file as bytes: 16 a row, with their address before and their characters behind them. Tab changes between the two
// sides; Enter makes the caret's byte the first of its row.
#pragma once

#include "designer/kit/file_view/file_view.h"

namespace weft::designer {

/// Addresses in front of the rows of a file of that length.
class AddressColumn {
  public:
    AddressColumn(quint64 length, bool isDecimal);
    int Width() const;  ///< in characters, with the gap behind it
    QString TextOf(quint64 address) const;

  private:
    bool isDecimal_;
    int digits_;
};

class CHexEditView : public FileView {
    Q_OBJECT
  public:
    explicit CHexEditView(QWidget* parent = nullptr);
    bool FindNext(const FindRequest&) override;

  protected:
    quint64 RowAt(quint64 place) const override;
    quint64 NextRow(quint64 row) const override;
    int PaintRow(QPainter&, quint64 row, const QPoint& at) const override;
    quint64 PlaceAt(quint64 row, int x) const override;
    int XOf(quint64 row, quint64 place) const override;
    QString PrintedRow(quint64 row, quint64 from, quint64 to) const override;
    quint64 EndOf(quint64 row, bool selects) const override;
    quint64 Beside(quint64 place, bool isForward, bool isWide) const override;
    void keyPressEvent(QKeyEvent*) override;
    void mousePressEvent(QMouseEvent*) override;
    bool focusNextPrevChild(bool) override { return false; }

  private:
    enum class Side { Digits, Characters };
    AddressColumn Addresses() const;
    int Column(quint64 place) const;  ///< 0 to 15
    int CharacterWidth() const { return fontMetrics().horizontalAdvance('0'); }
    int XOfColumn(Side, int column) const;

    Side side_ = Side::Digits;
    quint64 shift_ = 0;  ///< the first row has so many bytes, 0 all
};

}  // namespace weft::designer
