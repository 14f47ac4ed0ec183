#include "designer/shell/docks.h"

#include <QDockWidget>
#include <QMainWindow>
#include <QScreen>
#include <QTimer>
#include <algorithm>

namespace weft::designer {
namespace {

constexpr std::pair<Qt::DockWidgetArea, const char*> kAreas[] = {{Qt::LeftDockWidgetArea, "left"},
                                                                 {Qt::RightDockWidgetArea, "right"},
                                                                 {Qt::TopDockWidgetArea, "top"},
                                                                 {Qt::BottomDockWidgetArea, "bottom"}};

/// Docks in a row share the window's length: what counts is how their lengths relate. Small ones take no room from
/// other docks when they are placed in a window that will be maximised.
constexpr int kShare = 4;

/// A desktop keeps what was torn off above its window only if that was there first.
void BringTornOff(const QMainWindow& window) {
    for (QDockWidget* const dock : window.findChildren<QDockWidget*>()) {
        if (!dock->isFloating() || !dock->isVisible()) continue;
        dock->hide();
        dock->show();
    }
}

/// The dock in whose tab group this one stands, if that comes earlier.
QString Companion(const QMainWindow& window, QDockWidget* dock, const QList<QDockWidget*>& earlier) {
    for (QDockWidget* const other : window.tabifiedDockWidgets(dock))
        if (earlier.contains(other)) return other->objectName();
    return {};
}

/// Of docks that share a place only the one in front has its size.
QSize SizeOfPlace(const QMainWindow& window, QDockWidget* dock) {
    if (!dock->isVisible() || !dock->visibleRegion().isEmpty()) return dock->size();
    for (const QDockWidget* const other : window.tabifiedDockWidgets(dock))
        if (!other->visibleRegion().isEmpty()) return other->size();
    return dock->size();
}

QString SizeText(const QSize& size) {
    return QString("%1x%2").arg(size.width()).arg(size.height());
}
QSize SizeOf(const QString& text) {
    return {text.section('x', 0, 0).toInt(), text.section('x', 1).toInt()};
}

}  // namespace

QString PlacesOfDocks(const QMainWindow& window) {
    QStringList places;
    QList<QDockWidget*> earlier;
    for (QDockWidget* const dock : window.findChildren<QDockWidget*>()) {
        const auto area =
            std::ranges::find(kAreas, window.dockWidgetArea(dock), &std::pair<Qt::DockWidgetArea, const char*>::first);
        if (area == std::end(kAreas)) continue;
        QString place = QString("%1=%2 %3").arg(dock->objectName(), area->second, SizeText(SizeOfPlace(window, dock)));
        if (dock->isFloating()) place += QString(" at %1:%2").arg(dock->x()).arg(dock->y());
        if (const QString with = Companion(window, dock, earlier); !with.isEmpty()) place += " with " + with;
        if (dock->isHidden()) place += " hidden";
        places.append(place);
        earlier.append(dock);
    }
    return places.join(", ");
}

void PlaceDocks(QMainWindow& window, const QString& places) {
    QList<QDockWidget*> sized, shown;
    QList<int> widths, heights;
    for (const QString& place : places.split(", ", Qt::SkipEmptyParts)) {
        auto* const dock = window.findChild<QDockWidget*>(place.section('=', 0, 0));
        const QStringList words = place.section('=', 1).split(' ');
        const auto area =
            std::ranges::find_if(kAreas, [&](const auto& known) { return words.front() == known.second; });
        if (!dock || words.size() < 2 || area == std::end(kAreas)) continue;
        const auto behind = [&](const char* word) { return words.value(words.indexOf(word) + 1); };
        auto* const companion = words.contains("with") ? window.findChild<QDockWidget*>(behind("with")) : nullptr;
        // Nobody knows the tab group of a hidden one: it stays in that where it was made.
        const bool isHidden = words.contains("hidden");
        const bool isFirst = std::ranges::none_of(
            shown, [&](QDockWidget* other) { return window.dockWidgetArea(other) == area->first; });
        const bool isInPlace = window.dockWidgetArea(dock) == area->first && (isHidden || isFirst);
        if (!isHidden) shown.append(dock);
        if (companion)
            window.tabifyDockWidget(companion, dock);
        else if (!isInPlace)
            window.addDockWidget(area->first, dock);
        const QRect screen = window.screen()->availableGeometry();
        const QSize size = SizeOf(words[1]).boundedTo(screen.size());
        if (words.contains("at")) {
            const QPoint wanted(behind("at").section(':', 0, 0).toInt(), behind("at").section(':', 1).toInt());
            dock->setFloating(true);
            dock->setGeometry(QRect(screen.contains(wanted) ? wanted : screen.topLeft(), size));
        } else if (!isHidden && !size.isEmpty()) {
            sized.append(dock);
            const bool isBeside = area->first == Qt::LeftDockWidgetArea || area->first == Qt::RightDockWidgetArea;
            widths.append(isBeside ? size.width() : size.width() / kShare);
            heights.append(isBeside ? size.height() / kShare : size.height());
        }
        if (!size.isEmpty()) dock->resize(size);
        dock->setVisible(!isHidden);
    }
    window.resizeDocks(sized, widths, Qt::Horizontal);
    window.resizeDocks(sized, heights, Qt::Vertical);
    if (window.isHidden()) QTimer::singleShot(0, &window, [&window] { BringTornOff(window); });
}

}  // namespace weft::designer
