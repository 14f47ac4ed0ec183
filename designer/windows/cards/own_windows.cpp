#include "designer/windows/cards/own_windows.h"

#include <QDropEvent>

#include "designer/kit/theme.h"
#include "designer/model/source/carried.h"
#include "designer/windows/cards/from_wnd.h"
#include "designer/windows/cards/to_wnd.h"

namespace weft::designer {
namespace {

constexpr char kName[] = "ownCard";
constexpr QSize kSize(400, 270);

CCardWnd* Find(const WorkArea& area, Side side, const QString& card) {
    for (QMdiSubWindow* const open : area.subWindowList()) {
        auto* const cards = qobject_cast<CCardWnd*>(open);
        if (cards && cards->IsOnly(side, card)) return cards;
    }
    return nullptr;
}

/// In the middle, each a little lower than the one before, as all have the same size.
QPoint FreePlace(const WorkArea& area) {
    const QRect all = area.viewport()->rect();
    QPoint place = all.center() - QPoint(kSize.width(), kSize.height()) / 2;
    const auto isTaken = [&](const QMdiSubWindow* open) { return open->objectName() == kName && open->pos() == place; };
    const QList<QMdiSubWindow*> windows = area.subWindowList();
    while (std::ranges::any_of(windows, isTaken)) place += QPoint(measure::kBar, measure::kBar);
    return place;
}

class TornCards : public QObject {
  public:
    TornCards(MapFocus& focus, WorkArea& area) : QObject(&area), focus_(focus), area_(area) {
        area.viewport()->setAcceptDrops(true);
        area.viewport()->installEventFilter(this);
    }

  protected:
    bool eventFilter(QObject*, QEvent* event) override {
        const bool isDrop = event->type() == QEvent::Drop;
        if (!isDrop && event->type() != QEvent::DragEnter && event->type() != QEvent::DragMove) return false;
        auto& drag = *static_cast<QDropEvent*>(event);
        const auto* const carried = qobject_cast<const Carried*>(drag.mimeData());
        if (!carried || !IsOfShownMap(carried->from)) {
            drag.ignore();
            return true;
        }
        const QPoint place = drag.position().toPoint();
        if (isDrop) OpenOwnWindow(focus_, area_, *carried->from.side, carried->from.cards.front(), &place);
        drag.setDropAction(Qt::CopyAction);
        drag.accept();
        return true;
    }

  private:
    bool IsOfShownMap(const MapPlace& from) const {
        const bool areCards = from.side && !from.cards.isEmpty() && from.object.isEmpty();
        return areCards && from.source && from.source == focus_.Shown() && from.Map() == from.source->CurrentMap();
    }

    MapFocus& focus_;
    WorkArea& area_;
};

}  // namespace

void OpenOwnWindow(MapFocus& focus, WorkArea& area, Side side, const QString& card, const QPoint* at) {
    if (CCardWnd* const open = Find(area, side, card)) return area.setActiveSubWindow(open);
    constexpr QPoint kGrip(320, 80);  // where the pointer holds it
    const QRect all = area.viewport()->rect();
    const QPoint wanted = at ? *at - kGrip : FreePlace(area);
    const QPoint last(std::max(0, all.width() - kSize.width()), std::max(0, all.height() - kSize.height()));
    CCardWnd* const made =
        side == Side::Input ? static_cast<CCardWnd*>(new CFromWnd(focus, card)) : new CToWnd(focus, card);
    area.Show(made, kName, WorkArea::First::Middle);
    made->setGeometry({{std::clamp(wanted.x(), 0, last.x()), std::clamp(wanted.y(), 0, last.y())}, kSize});
    area.setActiveSubWindow(made);
}

void TakeTornCards(MapFocus& focus, WorkArea& area) {
    new TornCards(focus, area);
}

}  // namespace weft::designer
