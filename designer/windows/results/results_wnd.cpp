#include "designer/windows/results/results_wnd.h"

#include <QCheckBox>
#include <QMenu>
#include <QShortcut>
#include <QTabBar>
#include <QTabWidget>

#include "designer/kit/ask.h"
#include "designer/kit/record_grid.h"
#include "designer/kit/work_area.h"
#include "designer/model/settings/workspace.h"
#include "designer/model/source/map_builder.h"
#include "designer/model/source/stored_source.h"
#include "designer/windows/results/build_page.h"
#include "designer/windows/results/card_data_dialog.h"
#include "designer/windows/results/torn_off_page.h"

namespace weft::designer {
namespace {

constexpr Qt::WindowFlags kFlags = Qt::SubWindow | Qt::CustomizeWindowHint | Qt::WindowTitleHint |
                                   Qt::WindowSystemMenuHint | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint;
constexpr char kAfterRuns[] = "results after runs", kYes[] = "yes";

bool WantsResults() {
    return CMapEditWorkSpace::Remembered(kAfterRuns) == kYes;
}

}  // namespace

ResultsWnd::ResultsWnd(MapFocus& focus) : QMdiSubWindow(nullptr, kFlags), focus_(focus), tabs_(new QTabWidget) {
    tabs_->setObjectName("results");
    tabs_->setTabPosition(QTabWidget::South);
    tabs_->setDocumentMode(true);
    auto* const afterRuns = new QCheckBox(tr("Show after each run"));
    afterRuns->setObjectName("resultsAfterRuns");
    afterRuns->setChecked(WantsResults());
    connect(afterRuns, &QCheckBox::toggled, this,
            [](bool isOn) { CMapEditWorkSpace::Remember(kAfterRuns, isOn ? kYes : ""); });
    tabs_->setCornerWidget(afterRuns, Qt::BottomRightCorner);
    setWidget(tabs_);

    auto* const next = new QShortcut(Qt::Key_F8, this);
    next->setContext(Qt::WidgetWithChildrenShortcut);
    connect(next, &QShortcut::activated, this, [this] {
        if (tabs_->count() == 0) return;
        tabs_->setCurrentIndex((tabs_->currentIndex() + 1) % tabs_->count());
        FocusPage();
    });
    // Commands work on the map whose results the person looks at.
    connect(this, &QMdiSubWindow::aboutToActivate, this, [this] {
        const MapPlace& place = focus_.Place();
        if (!source_ || (place.source == source_ && place.Map() == map_) || !focus_.Typed().Leave()) return;
        focus_.Move({.source = source_, .maps = {map_}});
    });
    connect(&focus, &MapFocus::ShownChanged, this, &ResultsWnd::ShowCurrent);
    connect(&focus.Sources(), &MapSources::Closing, this, [this](CMapEditDoc* source) {
        if (source == source_) ShowMap(nullptr, MapNumber::None);
    });
    tabs_->tabBar()->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(tabs_->tabBar(), &QWidget::customContextMenuRequested, this, [this](const QPoint& at) {
        const int tab = tabs_->tabBar()->tabAt(at);
        if (tab < 0) return;
        tabs_->setCurrentIndex(tab);
        QMenu menu;
        menu.addAction(tr("Open in own &window"), this, &ResultsWnd::TearOff)->setEnabled(CanTearOff());
        menu.exec(tabs_->tabBar()->mapToGlobal(at));
    });
    ShowCurrent();
}

void ResultsWnd::ShowCurrent() {
    if (shown_ != focus_.Shown()) {
        if (shown_) disconnect(shown_, &CMapEditDoc::CurrentMapChanged, this, nullptr);
        shown_ = focus_.Shown();
        if (shown_) connect(shown_, &CMapEditDoc::CurrentMapChanged, this, &ResultsWnd::ShowCurrent);
    }
    // The person goes through findings, which may lie in called maps.
    const auto* const findings = qobject_cast<const BuildPage*>(tabs_->currentWidget());
    if (findings && findings->IsLeading()) return;
    ShowMap(shown_, shown_ ? shown_->CurrentMap() : MapNumber::None);
}

void ResultsWnd::ShowMap(CMapEditDoc* source, MapNumber map) {
    if (source != source_) {
        if (source_) {
            disconnect(source_, &CMapEditDoc::Changed, this, nullptr);
            disconnect(source_, &CMapEditDoc::FileChanged, this, nullptr);
        }
        source_ = source;
        if (source) {
            connect(source, &CMapEditDoc::Changed, this, &ResultsWnd::Refresh);
            connect(source, &CMapEditDoc::FileChanged, this, [this] {
                madeFor_ = nullptr;
                Refresh();
            });
        }
    }
    map_ = map;
    Refresh();
}

// --- Pages

QList<TornOffPage*> ResultsWnd::TornOff() const {
    QList<TornOffPage*> pages;
    for (const QPointer<TornOffPage>& page : tornOff_)
        if (page && page->widget()) pages.append(page);  // else it is closing
    return pages;
}

QList<ResultPageKey> ResultsWnd::Pages() const {
    if (!source_) return {};
    QList<ResultPageKey> pages = PagesOf(*source_, map_);
    for (const TornOffPage* const page : TornOff())
        if (page->IsOf(source_, map_)) pages.removeAll(page->Key());
    return pages;
}

void ResultsWnd::Refresh() {
    const QList<ResultPageKey> pages = Pages();
    setWindowTitle(pages.isEmpty() ? tr("Results")
                                   : tr("Results: %1 - %2").arg(source_->Source().Name(map_), source_->Name()));
    if (pages == made_ && source_ == madeFor_ && map_ == madeForMap_) return;
    MakePages(pages);
}

void ResultsWnd::MakePages(const QList<ResultPageKey>& pages) {
    const ResultPageKey before = made_.value(tabs_->currentIndex());
    while (tabs_->count() > 0) RemovePage(0);
    madeFor_ = source_;
    madeForMap_ = map_;
    for (const ResultPageKey& page : pages) AddPage(tabs_->count(), page, MakePage(page, focus_, *source_, map_));
    if (pages.isEmpty()) return;
    auto front = std::ranges::find(pages, before);
    if (front == pages.end()) front = std::ranges::find(pages, Side::Output, &ResultPageKey::side);
    tabs_->setCurrentIndex(front == pages.end() ? 0 : int(front - pages.begin()));
}

void ResultsWnd::AddPage(int at, const ResultPageKey& key, QWidget* page) {
    made_.insert(at, key);
    tabs_->insertTab(at, page, IconOf(key), TabOf(key, *source_, map_));
}

/// It may be the one whose key has led here.
void ResultsWnd::RemovePage(int at) {
    QWidget* const page = tabs_->widget(at);
    made_.removeAt(at);
    tabs_->removeTab(at);
    page->hide();
    page->deleteLater();
}

void ResultsWnd::RefreshBuild() {
    for (TornOffPage* const page : TornOff())
        if (page->Key().kind == PageKind::Build) page->Refresh();
    const int at = int(made_.indexOf(ResultPageKey{PageKind::Build}));
    if (at < 0) return;
    const bool isShown = tabs_->currentIndex() == at;
    RemovePage(at);
    AddPage(at, {PageKind::Build}, MakePage({PageKind::Build}, focus_, *source_, map_));
    if (isShown) tabs_->setCurrentIndex(at);
}

void ResultsWnd::FocusPage() {
    if (QWidget* const page = tabs_->currentWidget()) page->setFocus();
}

void ResultsWnd::ShowPage(PageKind kind) {
    const auto page = std::ranges::find(made_, kind, &ResultPageKey::kind);
    if (page != made_.end()) return tabs_->setCurrentIndex(int(page - made_.begin()));
    for (TornOffPage* const own : TornOff())
        if (own->IsOf(source_, map_) && own->Key().kind == kind) mdiArea()->setActiveSubWindow(own);
}

void ResultsWnd::ShowEntry(MapList list, const QString& object) {
    const PageKind kind = list == MapList::Remarks  ? PageKind::Remarks
                          : list == MapList::Audits ? PageKind::Audits
                                                    : PageKind::Unresolved;
    ShowPage(kind);
    QWidget* page = tabs_->currentWidget();
    for (const TornOffPage* const own : TornOff())
        if (own->IsOf(source_, map_) && own->Key().kind == kind) page = own->widget();
    auto* const grid = qobject_cast<RecordGrid*>(page);
    if (!grid) return;
    grid->setFocus();
    grid->GoTo(object);
}

// --- Pages in windows of their own

bool ResultsWnd::CanTearOff() const {
    return tabs_->count() > 1;
}

void ResultsWnd::TearOff() {
    auto* const area = qobject_cast<WorkArea*>(mdiArea());
    const int at = tabs_->currentIndex();
    if (!area || !CanTearOff() || !focus_.Typed().Leave()) return;
    const ResultPageKey key = made_.takeAt(at);
    QWidget* const page = tabs_->widget(at);
    tabs_->removeTab(at);
    auto* const own = new TornOffPage(focus_, *source_, map_, key, page);
    tornOff_.removeAll(nullptr);
    tornOff_.append(own);
    connect(own, &TornOffPage::Closing, this, [this, own] { Dock(*own); });
    area->Show(own, "tornOffPage", WorkArea::First::Middle);
    page->show();  // not before: it would show its window, too, at a place of its own
    page->setFocus();
}

void ResultsWnd::Dock(TornOffPage& own) {
    if (!source_ || !own.IsOf(source_, map_)) return;
    const QList<ResultPageKey> all = PagesOf(*source_, map_);
    int at = 0;
    while (at < made_.size() && all.indexOf(made_[at]) < all.indexOf(own.Key())) ++at;
    AddPage(at, own.Key(), own.TakePage());
    tabs_->setCurrentIndex(at);
}

void ResultsWnd::closeEvent(QCloseEvent* event) {
    for (TornOffPage* const page : TornOff()) page->close();
    QMdiSubWindow::closeEvent(event);
}

// --- Commands

namespace {

QString WhyNotShow(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    return place.source && place.Map() != MapNumber::None ? QString() : Commands::tr("No map is selected.");
}

ResultsWnd* Window(const QWidget* parent) {
    const WorkArea* const area = WorkArea::Of(parent);
    return area ? area->findChild<ResultsWnd*>() : nullptr;
}

void Show(MapFocus& focus, QWidget* parent, const MapPlace& place) {
    WorkArea* const area = WorkArea::Of(parent);
    if (!area || !place.source) return;
    ResultsWnd* window = Window(parent);
    if (!window) {
        window = new ResultsWnd(focus);
        area->Show(window, "results");
    }
    window->ShowMap(place.source, place.Map());
    window->widget()->show();  // closing has hidden it, too
    window->show();
    area->setActiveSubWindow(window);
}

QMdiSubWindow* WindowInFront(const QWidget* parent) {
    const WorkArea* const area = WorkArea::Of(parent);
    return area ? area->activeSubWindow() : nullptr;
}

/// Tears the page in front off, or puts it back.
void MoveToOwnWindow(MapFocus&, QWidget* parent) {
    QMdiSubWindow* const front = WindowInFront(parent);
    if (auto* const page = qobject_cast<TornOffPage*>(front)) {
        page->close();
    } else if (auto* const window = qobject_cast<ResultsWnd*>(front); window && window->CanTearOff()) {
        window->TearOff();
    } else {
        Say(parent, Commands::tr("Click on a page of results first."), "warning");
    }
}

constexpr Command kCommands[] = {
    {.name = "map.results",
     .text = QT_TRANSLATE_NOOP("weft::designer::Commands", "Resul&ts"),
     .keys = nullptr,
     .whyNot = WhyNotShow,
     .run =
         [](MapFocus& focus, QWidget* parent) {
             Show(focus, parent, focus.Place());
             if (ResultsWnd* const window = Window(parent)) window->FocusPage();
         }},
    {.name = "map.cardData",
     .text = QT_TRANSLATE_NOOP("weft::designer::Commands", "Data of car&ds..."),
     .keys = nullptr,
     .whyNot =
         [](const MapFocus& focus) {
             const MapPlace& place = focus.Place();
             return place.source && !place.maps.isEmpty() ? QString() : Commands::tr("No map is selected.");
         },
     .run = ShowCardData},
    {.name = "map.resultsPage",
     .text = QT_TRANSLATE_NOOP("weft::designer::Commands", "Results page in own &window, or back"),
     .keys = nullptr,
     .whyNot = WhyNotShow,
     .run = MoveToOwnWindow},
};

}  // namespace

std::span<const Command> ResultCommands() {
    return kCommands;
}

void ShowEntry(MapFocus& focus, QWidget* parent, const MapPlace& place, MapList list) {
    Show(focus, parent, place);
    if (ResultsWnd* const window = Window(parent)) window->ShowEntry(list, place.object);
}

void RefreshResultsOfBuild(MapFocus& focus, QWidget* parent, const MapPlace& built) {
    if (ResultsWnd* const window = Window(parent)) window->RefreshBuild();
    const BuildReport* const last = built.source ? LastBuild(*built.source, built.Map()) : nullptr;
    if (!last) return;
    const bool onErrorsOnly = CMapEditWorkSpace::GetItsInstance().Options().showsResultsOnErrorsOnly;
    if (onErrorsOnly && last->end != BuildReport::End::Failed) return;
    Show(focus, parent, built);
    if (ResultsWnd* const window = Window(parent)) window->ShowPage(PageKind::Build);
}

void ShowResultsAfterRun(MapFocus& focus, QWidget* parent, const MapPlace& ran) {
    // What is being typed may stand in one of the pages.
    if (focus.Typed().IsAny()) return;
    if (ResultsWnd* const window = Window(parent)) window->Refresh();
    if (WantsResults()) Show(focus, parent, ran);
}

}  // namespace weft::designer

#include "moc_results_wnd.cpp"
