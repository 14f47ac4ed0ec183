// Shows a run of the integration appliance: how long it takes, and how it has ended. Stays until it is closed.
#pragma once

#include <QDialog>
#include <QElapsedTimer>
#include <QTimer>

#include "designer/model/debug/appliance_run.h"

class QLabel;
class QPushButton;

namespace weft::designer {

class ApplianceDialog : public QDialog {
    Q_OBJECT
  public:
    ApplianceDialog(const QString& map, const ApplianceCall&, QWidget* parent);
    void reject() override;

  private:
    void Show(const QString& sentence);
    void End(const QString& sentence);

    QLabel *elapsed_, *state_;
    QPushButton* close_;
    QElapsedTimer since_;
    QTimer clock_;
    bool isRunning_ = true;
};

}  // namespace weft::designer
