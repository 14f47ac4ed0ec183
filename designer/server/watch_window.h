// Shows the run of another program, which tells of it on standard input (maprun/progress_window.h): a line a status,
// then one that begins with "end". Who presses Cancel is told to it on standard output.
#pragma once

#include <QMainWindow>

#include "designer/server/run_view.h"

namespace weft::designer {

class WatchWindow : public QMainWindow {
    Q_OBJECT
  public:
    WatchWindow();

  protected:
    void closeEvent(QCloseEvent*) override;

  private:
    void EndWithoutWord();
    void End(const QString& sentence);
    void Take(const QByteArray& line);

    RunView* view_;
    bool isRunning_ = true;
};

}  // namespace weft::designer
