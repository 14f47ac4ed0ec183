// What the current map reads, what belongs to it beside its cards, and what its last build and run have left: a tab
// each. A page can be torn off; it then stays with its map.
#pragma once

#include <QMdiSubWindow>
#include <span>

#include "designer/kit/command.h"
#include "designer/model/rows/record_table.h"
#include "designer/windows/results/result_pages.h"

class QTabWidget;

namespace weft::designer {

class TornOffPage;

class ResultsWnd : public QMdiSubWindow {
    Q_OBJECT
  public:
    explicit ResultsWnd(MapFocus&);
    /// Until another map becomes the current one.
    void ShowMap(CMapEditDoc*, MapNumber);
    /// The map may have other pages now.
    void Refresh();
    /// What was made of the last build is made anew.
    void RefreshBuild();
    void ShowPage(PageKind);
    void FocusPage();  ///< the one in front gets the keys
    /// To type the remark, or to choose what is audited.
    void ShowEntry(MapList, const QString& object);

    bool CanTearOff() const;  ///< the last page stays
    void TearOff();           ///< the page in front

  protected:
    void closeEvent(QCloseEvent*) override;

  private:
    void ShowCurrent();
    void MakePages(const QList<ResultPageKey>&);
    void AddPage(int at, const ResultPageKey&, QWidget*);
    void RemovePage(int at);
    void Dock(TornOffPage&);
    QList<TornOffPage*> TornOff() const;
    QList<ResultPageKey> Pages() const;  ///< without those that were torn off

    MapFocus& focus_;
    QPointer<CMapEditDoc> shown_;   ///< whose current map is followed
    QPointer<CMapEditDoc> source_;  ///< of the map before the person
    MapNumber map_ = MapNumber::None;
    QList<ResultPageKey> made_;  ///< of the tabs
    QPointer<CMapEditDoc> madeFor_;
    MapNumber madeForMap_ = MapNumber::None;
    QList<QPointer<TornOffPage>> tornOff_;
    QTabWidget* tabs_;
};

std::span<const Command> ResultCommands();
/// Brings a list of the map before the person, at the last entry of this object.
void ShowEntry(MapFocus&, QWidget* parent, const MapPlace&, MapList);
/// A build has ended: its findings are listed, and shown when it has failed or whenever the options ask for it.
void RefreshResultsOfBuild(MapFocus&, QWidget* parent, const MapPlace& built);
/// If the person wants that; not while something is being typed.
void ShowResultsAfterRun(MapFocus&, QWidget* parent, const MapPlace& ran);

}  // namespace weft::designer
