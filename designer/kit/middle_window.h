// A window of the main window's middle: cards, results, comparisons.
#pragma once

#include <QMdiSubWindow>

namespace weft::designer {

class MiddleWindow : public QMdiSubWindow {
    Q_OBJECT
  public:
    using QMdiSubWindow::QMdiSubWindow;

  protected:
    /// Tab leads out of it again. With Qt alone it would go round in here for ever.
    bool focusNextPrevChild(bool isForward) override;
    /// Escape closes what only shows something. A file is closed by the menu, cards are never.
    void keyPressEvent(QKeyEvent*) override;
};

}  // namespace weft::designer
