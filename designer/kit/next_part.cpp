#include "designer/kit/next_part.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QDockWidget>
#include <QLineEdit>
#include <QMainWindow>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QPointer>
#include <QTimer>
#include <algorithm>
#include <tuple>

#include "designer/kit/own_window.h"

namespace weft::designer {
namespace {

/// Who goes on from a comparison would else bring the cards behind it to the front.
bool IsCovered(const QMdiSubWindow& window) {
    const QList<QMdiSubWindow*> all =
        window.mdiArea() ? window.mdiArea()->subWindowList(QMdiArea::StackingOrder) : QList<QMdiSubWindow*>();
    const auto place = std::ranges::find(all, &window);
    return std::any_of(place, all.end(), [&](const QMdiSubWindow* over) {
        return over != &window && over->isVisible() && over->geometry().contains(window.geometry());
    });
}

/// Of docks that share a place only the front one is seen.
QList<QWidget*> PartsOf(const QMainWindow& window) {
    QList<QWidget*> parts;
    for (QDockWidget* const dock : window.findChildren<QDockWidget*>())
        if (dock->isVisible() && !dock->visibleRegion().isEmpty()) parts.append(dock);
    for (QMdiSubWindow* const sub : window.findChildren<QMdiSubWindow*>())
        if (sub->isVisible() && !IsCovered(*sub)) parts.append(sub);
    for (OwnWindow* const own : window.findChildren<OwnWindow*>()) parts.append(own);
    // As one reads: what stands on the left, the windows of the middle, what stands below them, and beside all that.
    const auto rank = [&](QWidget* part) {
        if (qobject_cast<OwnWindow*>(part)) return 3;
        auto* const dock = qobject_cast<QDockWidget*>(part);
        const Qt::DockWidgetArea area = dock ? window.dockWidgetArea(dock) : Qt::NoDockWidgetArea;
        return !dock ? 1 : area == Qt::LeftDockWidgetArea || area == Qt::TopDockWidgetArea ? 0 : 2;
    };
    std::ranges::stable_sort(parts, {}, [&](QWidget* part) {
        const QPoint at = part->mapToGlobal(QPoint());
        return std::tuple(rank(part), at.y(), at.x());
    });
    return parts;
}

/// An empty list has nothing to do, and nothing that shows where the keys are.
bool TakesKeys(const QWidget& widget) {
    const auto* const view = qobject_cast<const QAbstractItemView*>(&widget);
    const bool isEmpty = view && (!view->model() || view->model()->rowCount(view->rootIndex()) == 0);
    return widget.isVisible() && widget.isEnabled() && !isEmpty;
}

/// Where one comes into the part: its first list or text, else the first that takes keys at all.
QWidget* EntryOf(const QWidget& part) {
    QWidget* first = nullptr;
    for (QWidget* widget = part.nextInFocusChain(); widget != &part; widget = widget->nextInFocusChain()) {
        if (!part.isAncestorOf(widget) || !TakesKeys(*widget) || widget->focusPolicy() != Qt::StrongFocus) continue;
        if (qobject_cast<QAbstractScrollArea*>(widget)) return widget;
        if (!first) first = widget;
    }
    return first;
}

/// The list or text that had the keys there last, if there was one.
QWidget* HeirOf(const QWidget& part) {
    QWidget* const last = part.focusWidget();
    const bool isWorkedIn = qobject_cast<QAbstractScrollArea*>(last) || qobject_cast<QLineEdit*>(last);
    return isWorkedIn && TakesKeys(*last) ? last : EntryOf(part);
}

QWidget* PartAround(const QList<QWidget*>& parts, const QWidget* widget) {
    const auto here =
        std::ranges::find_if(parts, [&](const QWidget* part) { return part == widget || part->isAncestorOf(widget); });
    return here == parts.end() ? nullptr : *here;
}

/// All that Tab stops at in a part is a ring, which begins with its entry. Null: the ring ends here.
QWidget* NextStop(const QWidget& part, QWidget* from, PartStep step) {
    const QWidget* const entry = EntryOf(part);
    if (from == entry && step == PartStep::Previous) return nullptr;
    const auto next = [&](QWidget* at) {
        return step == PartStep::Next ? at->nextInFocusChain() : at->previousInFocusChain();
    };
    for (QWidget* at = next(from); at && at != from; at = next(at)) {
        // What lies around the keys would only give them back.
        const bool isStop =
            part.isAncestorOf(at) && !at->isAncestorOf(from) && (at->focusPolicy() & Qt::TabFocus) && !at->focusProxy();
        if (isStop && TakesKeys(*at)) return at == entry && step == PartStep::Next ? nullptr : at;
    }
    return nullptr;
}

class KeysBefore : public QObject {
  public:
    KeysBefore(QMainWindow& window, QDockWidget& dock) : QObject(&dock), window_(window), dock_(dock) {
        dock.installEventFilter(this);
        connect(qApp, &QApplication::focusChanged, this, [this](QWidget* old, const QWidget* now) {
            if (old && dock_.isAncestorOf(now) && !dock_.isAncestorOf(old)) before_ = old;
        });
    }

  protected:
    bool eventFilter(QObject*, QEvent* event) override {
        QWidget* const keys = QApplication::focusWidget();
        if (event->type() != QEvent::Hide || !dock_.isAncestorOf(keys)) return false;
        keys->clearFocus();  // else Qt hands them to whatever comes next, such as a small button
        QTimer::singleShot(0, &window_, [&window = window_, before = before_] {
            if (QApplication::focusWidget()) return;  // whoever has hidden the dock knew better
            const QMdiSubWindow* const active = window.findChild<QMdiArea*>()->activeSubWindow();
            QWidget* const heir = before && before->isVisible() ? before.data() : active ? HeirOf(*active) : nullptr;
            if (heir) heir->setFocus();
        });
        return false;
    }

  private:
    QMainWindow& window_;
    QDockWidget& dock_;
    QPointer<QWidget> before_;
};

}  // namespace

void ReturnKeys(QMainWindow& window) {
    for (QDockWidget* const dock : window.findChildren<QDockWidget*>()) new KeysBefore(window, *dock);
}

void GoToPart(QMainWindow& window, PartStep step) {
    const QList<QWidget*> parts = PartsOf(window);
    const qsizetype count = parts.size(), at = parts.indexOf(PartAround(parts, QApplication::focusWidget()));
    for (qsizetype way = 1; way <= count; ++way) {
        QWidget* const part = parts[(step == PartStep::Next ? at + way : at - way + 2 * count) % count];
        QWidget* const heir = HeirOf(*part);
        if (!heir) continue;
        if (auto* const sub = qobject_cast<QMdiSubWindow*>(part); sub && sub->mdiArea())
            sub->mdiArea()->setActiveSubWindow(sub);
        heir->window()->activateWindow();
        return heir->setFocus(Qt::ShortcutFocusReason);
    }
}

bool GoToStop(QMainWindow& window, PartStep step) {
    QWidget* const focus = QApplication::focusWidget();
    const QWidget* const part = PartAround(PartsOf(window), focus);
    if (!focus || focus == part || !focus->isVisible() || !focus->isEnabled()) return false;
    QWidget* const next = part ? NextStop(*part, focus, step) : nullptr;
    if (next)
        next->setFocus(step == PartStep::Next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    else
        GoToPart(window, step);
    return true;
}

}  // namespace weft::designer
