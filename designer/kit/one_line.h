// A label for texts of any length.
#pragma once

#include <QLabel>
#include <QPainter>

namespace weft::designer {

/// Cuts a text that is too long: a label would widen the whole main window.
class OneLine : public QLabel {
  public:
    explicit OneLine(Qt::Alignment alignment) {
        setAlignment(alignment | Qt::AlignVCenter);
        setTextFormat(Qt::PlainText);
        setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    }

  protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setPen(palette().color(foregroundRole()));
        painter.drawText(rect(), int(alignment()), fontMetrics().elidedText(text(), Qt::ElideMiddle, width()));
    }
};

}  // namespace weft::designer
