// How far a run is: what it does, its cards and objects, the time. Below it the button that stops it.
#pragma once

#include <QElapsedTimer>
#include <QTimer>
#include <QWidget>

#include "formats/calls/map_status.h"

class QLabel;
class QPushButton;

namespace weft::designer {

class RunView : public QWidget {
    Q_OBJECT
  public:
    RunView();
    void Begin(const QString& sentence);
    void Name(const QString& sentence);  ///< what it does now
    void Show(const MAPSTATUS&);
    /// The time stands still, and there is nothing more to stop.
    void End(const QString& sentence);
    /// In place of what stops the run; it tells Cancelled, too.
    void OfferClose();
  signals:
    void Cancelled();

  private:
    void ShowTime();

    QLabel *sentence_, *time_;
    QLabel *inputs_, *found_, *outputs_, *built_;
    QPushButton* cancel_;
    QElapsedTimer since_;
    QTimer tick_;
};

}  // namespace weft::designer
