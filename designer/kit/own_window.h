// A window beside the main one, such as a card on the second screen. It belongs to the main window: it closes with it,
// hears the same keys, and has a status bar for what is said while the person is there.
#pragma once

#include <QWidget>

class QMainWindow;

namespace weft::designer {

/// The main window to which `widget` belongs, also from a dock or a window that stands beside it; null without one.
QMainWindow* MainWindowOf(const QWidget* widget);

class OwnWindow : public QWidget {
    Q_OBJECT
  public:
    /// Takes the content and its title over. `name`: see KeepPlace. It is deleted when it closes.
    OwnWindow(QWidget* content, QMainWindow& main, const char* name, const QSize& firstSize);

  protected:
    /// Escape closes it, as it only shows something.
    void keyPressEvent(QKeyEvent*) override;
};

}  // namespace weft::designer
