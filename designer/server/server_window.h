// The command server as a window: runs maps as lumo does, one command line after the other, and ends with the code of
// the last map.
#pragma once

#include <QMainWindow>
#include <memory>

#include "designer/model/debug/map_run.h"
#include "designer/server/run_view.h"

namespace weft::designer {

class ServerWindow : public QMainWindow {
    Q_OBJECT
  public:
    /// What each run has, whatever its maps are.
    explicit ServerWindow(const RunPlan& usual);
    void Run(const QStringList& arguments, std::shared_ptr<RunCallerRecord> prepared = nullptr);
    int Code() const { return code_; }
    static QString Help();  ///< how maps and their options are named

  protected:
    void closeEvent(QCloseEvent*) override;

  private:
    void ChooseAndRun();
    /// With settings that the person changes for this run.
    void SetUpAndRun();
    void End();
    void EndUnseen();  ///< of maps that nobody wanted to watch

    const RunPlan usual_;
    RunView* view_ = nullptr;
    QList<QAction*> starts_;  ///< off while a map runs
    std::unique_ptr<MapRun> run_;
    int code_ = 0;
    QString running_;  ///< what stands above the counters
    QString ended_;    ///< how the maps have ended
    RunEndReport lastEnd_;
    bool closesWhenDone_ = false, onlyOnSuccess_ = false, asksBeforeClosing_ = false, isClosing_ = false;
};

}  // namespace weft::designer
