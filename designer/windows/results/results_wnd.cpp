#include "designer/windows/results/results_wnd.h"

#include <QCheckBox>
#include <QFileInfo>
#include <QShortcut>
#include <QTabWidget>
#include <QVBoxLayout>

#include "designer/kit/looks.h"
#include "designer/kit/record_grid.h"
#include "designer/kit/theme.h"
#include "designer/kit/work_area.h"
#include "designer/model/debug/result_files.h"
#include "designer/model/settings/workspace.h"
#include "designer/model/source/map_builder.h"
#include "designer/model/source/stored_source.h"
#include "designer/windows/results/build_page.h"
#include "designer/windows/results/result_page.h"

namespace weft::designer {
namespace {

constexpr Qt::WindowFlags kFlags = Qt::SubWindow | Qt::CustomizeWindowHint | Qt::WindowTitleHint |
                                   Qt::WindowSystemMenuHint | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint;
constexpr char kAfterRuns[] = "results after runs", kYes[] = "yes";

bool WantsResults() {
    return CMapEditWorkSpace::Remembered(kAfterRuns) == kYes;
}

template <ResultWindow kWindow>
TextLook LookOf(const DesignerOptions& options) {
    return options.results[size_t(kWindow)];
}

struct ListPage {
    MapList list;
    const char* tab;
    TextLook (*look)(const DesignerOptions&);
};
constexpr ListPage kLists[] = {
    {MapList::Unresolved, QT_TRANSLATE_NOOP("ResultsWnd", "Unresolved"), LookOf<ResultWindow::UnresolvedRules>},
    {MapList::Remarks, QT_TRANSLATE_NOOP("ResultsWnd", "Remarks"), LookOf<ResultWindow::Remarks>},
    {MapList::Audits, QT_TRANSLATE_NOOP("ResultsWnd", "Audits"), LookOf<ResultWindow::AuditSettings>}};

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
        if (tabs_->count() > 0) tabs_->setCurrentIndex((tabs_->currentIndex() + 1) % tabs_->count());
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
    ShowCurrent();
}

void ResultsWnd::ShowCurrent() {
    if (shown_ != focus_.Shown()) {
        if (shown_) disconnect(shown_, &CMapEditDoc::CurrentMapChanged, this, nullptr);
        shown_ = focus_.Shown();
        if (shown_) connect(shown_, &CMapEditDoc::CurrentMapChanged, this, &ResultsWnd::ShowCurrent);
    }
    if (!staysAtMap_) ShowMap(shown_, shown_ ? shown_->CurrentMap() : MapNumber::None);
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
            connect(source, &CMapEditDoc::FileChanged, this, &ResultsWnd::Refresh);
        }
    }
    map_ = map;
    Refresh();
}

QList<Result> ResultsWnd::Results() const {
    const QString name = source_ ? source_->Source().Name(map_) : QString();
    if (name.isEmpty()) return {};
    const CMapEditDoc& doc = *source_;
    const MapNumber map = map_;
    const QString compiled = QFileInfo(doc.Source().Path()).path() + '/' + name + ".qmc";
    QList<Result> results;
    for (const Side side : {Side::Input, Side::Output}) {
        const bool isInput = side == Side::Input;
        for (const QString& card : doc.Source().CardNames(map, side)) {
            results.append({.tab = card,
                            .side = side,
                            .look = [](const DesignerOptions& options) { return options.cardData; },
                            .find = [=, &doc](QString* path) { return FindCardData(doc, map, side, card, path); },
                            .compiledMap = isInput ? QString() : compiled});
        }
    }
    const auto log = [&](const QString& tab, ResultFile file, auto look, const QString& whyNone) {
        const auto find = [=, &doc](QString* path) {
            *path = PathOf(doc, map, file);
            if (!path->isEmpty()) return Done();
            return Refused(QFileInfo::exists(compiled) ? whyNone : tr("This map is not built yet."));
        };
        results.append({.tab = tab, .look = look, .find = find, .compiledMap = compiled});
    };
    log(tr("Trace"), ResultFile::Trace, LookOf<ResultWindow::Trace>,
        tr("The compiled map writes no trace. The map's settings switch it on for the next build."));
    log(tr("Audit log"), ResultFile::AuditLog, LookOf<ResultWindow::AuditLog>,
        tr("The compiled map writes no audit log. The map's settings switch it on for the next build."));
    log(tr("Build"), ResultFile::BuildErrors, LookOf<ResultWindow::BuildErrors>, {});
    results.back().compiledMap.clear();
    return results;
}

void ResultsWnd::Refresh() {
    const QList<Result> results = Results();
    QStringList made;
    if (!results.isEmpty()) made = {source_->Source().Path(), source_->Source().Name(map_)};
    setWindowTitle(results.isEmpty() ? tr("Results") : tr("%1: results").arg(made.back()));
    for (const Result& result : results) made += (result.side == Side::Input ? "<" : ">") + result.tab;
    if (made == made_) return;
    made_ = made;
    MakePages(results);
}

void ResultsWnd::MakePages(const QList<Result>& results) {
    const QString before = tabs_->tabText(tabs_->currentIndex());
    while (tabs_->count() > 0) RemovePage(0);
    int chosen = -1, firstOutput = 0;
    bool hasLists = false;
    for (const Result& result : results) {
        if (!result.side && !std::exchange(hasLists, true)) AddLists();
        const bool isOutput = result.side == Side::Output;
        const QIcon icon = result.side ? Icon(isOutput ? "output-card" : "input-card") : QIcon();
        QWidget* const page = &result == &results.back() ? MakeBuildPage(result) : new ResultPage(result);
        const int at = tabs_->addTab(page, icon, result.tab);
        if (isOutput && firstOutput == 0) firstOutput = at;
    }
    for (int at = 0; at < tabs_->count(); ++at)
        if (tabs_->tabText(at) == before) chosen = at;
    tabs_->setCurrentIndex(chosen >= 0 ? chosen : firstOutput);
}

void ResultsWnd::AddLists() {
    for (const ListPage& page : kLists) {
        auto* const grid = new RecordGrid(focus_.Typed(), RecordTable::Make(page.list, *source_, map_));
        FollowLook(grid, page.look);
        tabs_->addTab(grid, tr(page.tab));
    }
}

void ResultsWnd::ShowEntry(MapList list, const QString& object) {
    for (int at = 0; at < tabs_->count(); ++at) {
        auto* const grid = qobject_cast<RecordGrid*>(tabs_->widget(at));
        if (!grid || grid->Table().Kind() != list) continue;
        tabs_->setCurrentIndex(at);
        grid->setFocus();
        grid->GoTo(object);
    }
}

/// What the last build of this session has found, else the file that an earlier one has left.
QWidget* ResultsWnd::MakeBuildPage(const Result& file) {
    const BuildReport* const last = LastBuild(*source_, map_);
    if (!last) return new ResultPage(file);
    auto* const page = new BuildPage(*source_, *last);
    connect(page, &BuildPage::Chosen, this, [this](const MapPlace& place, const Passage& words) {
        staysAtMap_ = true;
        focus_.Ask(place, words);
        staysAtMap_ = false;
    });
    return page;
}

/// It may be the one whose key has led here.
void ResultsWnd::RemovePage(int at) {
    QWidget* const page = tabs_->widget(at);
    tabs_->removeTab(at);
    page->hide();
    page->deleteLater();
}

void ResultsWnd::RefreshBuild() {
    const int at = tabs_->count() - 1;
    if (at < 0) return;
    const bool isShown = tabs_->currentIndex() == at;
    RemovePage(at);
    const Result file = Results().back();
    tabs_->addTab(MakeBuildPage(file), file.tab);
    if (isShown) ShowBuild();
}

void ResultsWnd::ShowBuild() {
    tabs_->setCurrentIndex(tabs_->count() - 1);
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

constexpr Command kCommands[] = {
    {.name = "map.results",
     .text = QT_TRANSLATE_NOOP("weft::designer::Commands", "Resul&ts"),
     .keys = nullptr,
     .whyNot = WhyNotShow,
     .run = [](MapFocus& focus, QWidget* parent) { Show(focus, parent, focus.Place()); }},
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
    if (!last || !WantsResults()) return;
    const bool onErrorsOnly = CMapEditWorkSpace::GetItsInstance().Options().showsResultsOnErrorsOnly;
    if (onErrorsOnly && last->end != BuildReport::End::Failed) return;
    Show(focus, parent, built);
    if (ResultsWnd* const window = Window(parent)) window->ShowBuild();
}

void ShowResultsAfterRun(MapFocus& focus, QWidget* parent, const MapPlace& ran) {
    if (WantsResults() && !focus.Typed().IsAny()) Show(focus, parent, ran);
}

}  // namespace weft::designer

#include "moc_results_wnd.cpp"
