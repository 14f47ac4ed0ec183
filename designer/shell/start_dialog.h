// What the designer begins with when it got no file: the map sources of last time, a new one, or another one.
#pragma once

#include <QDialog>

class QListWidget;

namespace weft::designer {

class MainWindow;

class StartDialog : public QDialog {
    Q_OBJECT
  public:
    explicit StartDialog(MainWindow&);
    /// Unless the person wants none, or there is no source of last time: an empty window says what to do.
    static void Show(MainWindow&);

  private:
    void OpenChosen();
    void Leave(const char* command);

    MainWindow& window_;
    QListWidget* recent_;
};

}  // namespace weft::designer
