// A label for texts of any length.
#pragma once

#include <QHelpEvent>
#include <QLabel>
#include <QPainter>
#include <QToolTip>

#include "designer/kit/cut_text.h"
#include "designer/kit/plain_tip.h"

namespace weft::designer {

/// Cuts a text that is too long, which is whole in the tool tip: a label would widen the whole window.
class OneLine : public QLabel {
  public:
    explicit OneLine(Qt::Alignment alignment) {
        setAlignment(alignment | Qt::AlignVCenter);
        setTextFormat(Qt::PlainText);
        setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    }

  protected:
    bool event(QEvent* event) override {
        const bool isCut = event->type() == QEvent::ToolTip && fontMetrics().horizontalAdvance(text()) > width();
        if (!isCut) return QLabel::event(event);
        QToolTip::showText(static_cast<QHelpEvent*>(event)->globalPos(), PlainTip(text()), this);
        return true;
    }
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setPen(palette().color(foregroundRole()));
        painter.drawText(rect(), int(alignment()), fontMetrics().elidedText(text(), CutOf(text()), width()));
    }
};

}  // namespace weft::designer
