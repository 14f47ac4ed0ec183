#include "designer/windows/cards/card_frame.h"

#include <QCloseEvent>
#include <QHelpEvent>
#include <QToolTip>

#include "designer/kit/theme.h"
#include "designer/windows/cards/card_wnd.h"

namespace weft::designer {
namespace {

constexpr Qt::WindowFlags kFlags = Qt::SubWindow | Qt::CustomizeWindowHint | Qt::WindowTitleHint |
                                   Qt::WindowSystemMenuHint | Qt::WindowMaximizeButtonHint;

}  // namespace

CardFrame::CardFrame(CCardWnd* cards) : MiddleWindow(nullptr, kFlags) {
    setWidget(cards);
    // Ctrl+Tab activates a window, but gives the keys to none of its parts.
    connect(this, &QMdiSubWindow::aboutToActivate, cards, &CCardWnd::Enter);
}

/// The style draws the square of the title, so nobody else can tell what it does.
bool CardFrame::event(QEvent* event) {
    const auto* const help = event->type() == QEvent::ToolTip ? static_cast<QHelpEvent*>(event) : nullptr;
    const bool isAtSquare = help && help->pos().y() < widget()->y() && help->pos().x() > width() - 2 * measure::kBar;
    if (!isAtSquare) return MiddleWindow::event(event);
    const QString does = isMaximized() ? QString("Beside the others again") : QString("Over the whole middle");
    QToolTip::showText(help->globalPos(), does, this);
    return true;
}

/// Ctrl+F4 closes any other window of the middle.
void CardFrame::closeEvent(QCloseEvent* event) {
    event->ignore();
}

}  // namespace weft::designer

#include "moc_card_frame.cpp"
