// How far a run is: what it does, its cards and objects, the time. Below it the buttons: what stops the run, or else
// what begins another one and what closes the window.
#pragma once

#include <QElapsedTimer>
#include <QTimer>
#include <QWidget>

#include "formats/calls/map_status.h"

class QAction;
class QLabel;
class QPushButton;

namespace weft::designer {

class RunView : public QWidget {
    Q_OBJECT
  public:
    /// `starts`: what begins a run; they have buttons as long as none goes on.
    explicit RunView(const QList<QAction*>& starts = {});
    /// Before any run.
    void Invite(const QString& sentence);
    void Begin(const QString& sentence);
    void Name(const QString& sentence);  ///< what it does now
    void Show(const MAPSTATUS&);
    /// The time stands still, and there is nothing more to stop.
    void End(const QString& sentence);
  signals:
    void Cancelled();
    void CloseAsked();

  protected:
    void keyPressEvent(QKeyEvent*) override;

  private:
    bool IsRunning() const { return tick_.isActive(); }
    QPushButton* AddButton(const QString& text);
    void ShowButtons();
    void ShowTime();

    QLabel *sentence_, *time_;
    QLabel *inputs_, *found_, *outputs_, *built_;
    QWidget *counts_, *buttons_;
    QList<QPushButton*> starts_;
    QPushButton* end_;  ///< stops the run, or closes the window
    QElapsedTimer since_;
    QTimer tick_;
};

}  // namespace weft::designer
