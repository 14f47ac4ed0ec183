// What the current map reads, and what its last build and run have left: data of its cards, trace, audit log and build
// errors, a tab each.
#pragma once

#include <QMdiSubWindow>
#include <span>

#include "designer/kit/command.h"
#include "designer/model/rows/record_table.h"

class QTabWidget;

namespace weft::designer {

struct Result;

class ResultsWnd : public QMdiSubWindow {
    Q_OBJECT
  public:
    explicit ResultsWnd(MapFocus&);
    /// Until another map becomes the current one.
    void ShowMap(CMapEditDoc*, MapNumber);
    /// When one has ended.
    void RefreshBuild();
    void ShowBuild();
    /// To type the remark, or to choose what is audited.
    void ShowEntry(MapList, const QString& object);

  private:
    void ShowCurrent();
    void Refresh();
    QList<Result> Results() const;
    void MakePages(const QList<Result>&);
    void AddLists();
    QWidget* MakeBuildPage(const Result&);
    void RemovePage(int at);

    MapFocus& focus_;
    QPointer<CMapEditDoc> shown_;   ///< whose current map is followed
    QPointer<CMapEditDoc> source_;  ///< of the map before the person
    MapNumber map_ = MapNumber::None;
    bool staysAtMap_ = false;  ///< the person goes through findings, which may lie in called maps
    QStringList made_;         ///< map and tabs of the present pages
    QTabWidget* tabs_;
};

std::span<const Command> ResultCommands();
/// Brings a list of the map before the person, at the last entry of this object.
void ShowEntry(MapFocus&, QWidget* parent, const MapPlace&, MapList);
/// A build has ended: its findings are listed, and shown if the person wants to see results.
void RefreshResultsOfBuild(MapFocus&, QWidget* parent, const MapPlace& built);
/// If the person wants that; not while something is being typed.
void ShowResultsAfterRun(MapFocus&, QWidget* parent, const MapPlace& ran);

}  // namespace weft::designer
