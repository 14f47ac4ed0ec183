// The one run of the program: from the question whether a build is old to the sentence how it ended. Status and results
// stand in the status bar, a debugged run in the dock of the debugger.
#pragma once

#include <QDockWidget>
#include <QMainWindow>
#include <QPointer>
#include <QTimer>

#include "designer/model/debug/map_run.h"
#include "designer/model/source/map_focus.h"

class QToolButton;

namespace weft::designer {

class BreakpointsWnd;
class DebuggerWnd;

class RunControl : public QObject {
    Q_OBJECT
  public:
    /// Makes the docks of the debugger; `beside` is the one whose place they share.
    RunControl(MapFocus&, QMainWindow* window, QDockWidget* beside);
    ~RunControl() override;
    static RunControl& Of(const QWidget* window);
    /// In any window of the program.
    static bool IsHeld();
    bool IsRunning() const { return run_ != nullptr; }

    /// False when there is a run already: one that is held goes on, in whichever window.
    bool MayBegin();
    void Run(CMapEditDoc&, const QList<MapNumber>& maps);
    /// Ends the run, if there is one, and its docks are as they were.
    void Close();
    /// Go, into, over, out and stop, for a menu.
    QList<QAction*> Steps() const;
    /// Asks for the machine and the compiled map there.
    void DebugRemotely(CMapEditDoc&);

  protected:
    bool eventFilter(QObject*, QEvent*) override;

  private:
    QDockWidget* MakeDock(const QString& title, QWidget* content, const char* name, QDockWidget* beside);
    void Begin(CMapEditDoc&, const RunPlan&, const QString& what);
    void Release(DebugStep);
    void Stop();
    void LeaveBehind();
    void Drop();
    void ShowHeld(const std::vector<BPStackEntry>& stack, bool isBreakpoint, int map);
    void Ask(const QString& question, bool otherwise);
    void Note(const RunEndReport&);
    void End();
    MapPlace PlaceOf(const DebuggedRule&) const;
    void SetHeld(bool);
    void ShowDebugger(bool);

    MapFocus& focus_;
    QMainWindow* window_;
    DebuggerWnd* debugger_;
    BreakpointsWnd* breakpoints_;
    QDockWidget* dock_;
    QToolButton* stop_;
    QTimer patience_;  ///< of a person who has stopped a run

    // Of the present run.
    QPointer<MapRun> run_;
    QPointer<CMapEditDoc> source_;
    MapPlace place_;
    RunPlan plan_;
    QString what_;
    QStringList failures_;
    bool areOnlyWarnings_ = true;            ///< then all outputs are written
    MapNumber broughtTo_ = MapNumber::None;  ///< by the debugger
    int heightBefore_ = 0;                   ///< of the docks below
};

}  // namespace weft::designer
