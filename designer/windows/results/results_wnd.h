// What a map reads, what belongs to it beside its cards, and what its last build and run have left: a tab each. Every
// map has a window of its own, which stays with it whatever map is the current one. A page can be torn off.
#pragma once

#include <span>

#include "designer/kit/command.h"
#include "designer/kit/middle_window.h"
#include "designer/model/rows/record_table.h"
#include "designer/windows/results/result_pages.h"

class QTabWidget;

namespace weft::designer {

class TornOffPage;
struct RunFault;

class ResultsWnd : public MiddleWindow {
    Q_OBJECT
  public:
    ResultsWnd(MapFocus&, CMapEditDoc&, MapNumber);
    bool IsOf(const CMapEditDoc* source, MapNumber map) const { return place_.source == source && place_.Map() == map; }
    /// The map may have other pages now. Those that stay are left alone.
    void Refresh();
    /// A page of the last build or run is made anew.
    void Renew(PageKind);
    void ShowPage(PageKind);
    void FollowRun();  ///< after one of its map
    void FocusPage();  ///< the one in front gets the keys
    /// To type the remark, or to choose what is audited.
    void ShowEntry(MapList, const QString& object);

    bool CanTearOff() const;  ///< the last page stays
    void TearOff();           ///< the page in front

  protected:
    void closeEvent(QCloseEvent*) override;
    void moveEvent(QMoveEvent*) override;
    void resizeEvent(QResizeEvent*) override;

  private:
    void Follow(const SourceChanges&);
    void Leave();  ///< its map is gone
    void AddPage(int at, const ResultPageKey&, QWidget*);
    void RemovePage(int at);
    void ShowFirst();
    void Dock(TornOffPage&);
    void GoTo(const RunFault&);
    void KeepPlace();
    QList<TornOffPage*> TornOff() const;
    QList<ResultPageKey> Pages() const;  ///< without those that were torn off

    MapFocus& focus_;
    MapPlace place_;
    QList<ResultPageKey> made_;  ///< of the tabs
    QList<QPointer<TornOffPage>> tornOff_;
    QTabWidget* tabs_;
};

std::span<const Command> ResultCommands();
/// Brings a list of the map before the person, at the last entry of this object.
void ShowEntry(MapFocus&, QWidget* parent, const MapPlace&, MapList);
/// What a build has found is listed. The list comes before the person when there are errors, or always, as the options
/// say.
void ShowResultsOfBuild(MapFocus&, QWidget* parent, CMapEditDoc&, const QList<MapNumber>& built);
/// If the person wants that; not while something is being typed.
void ShowResultsAfterRun(MapFocus&, QWidget* parent, const MapPlace& ran);

}  // namespace weft::designer
