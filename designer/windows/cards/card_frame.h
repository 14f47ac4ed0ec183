// The window of the middle around the cards of one side. It is hidden by the menu, never closed.
#pragma once

#include "designer/kit/middle_window.h"

namespace weft::designer {

class CCardWnd;

class CardFrame : public MiddleWindow {
    Q_OBJECT
  public:
    explicit CardFrame(CCardWnd* cards);

  protected:
    bool event(QEvent*) override;
    void closeEvent(QCloseEvent*) override;
};

}  // namespace weft::designer
