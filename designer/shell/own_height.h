// The height of a dock as long as it has its place for itself. Others that share it for a while, such as Find and the
// debugger, may be higher: once they are gone it gets its own height back.
#pragma once

#include <QDockWidget>
#include <QMainWindow>

namespace weft::designer {

class OwnHeight : public QObject {
  public:
    /// Once all docks are there. `guest`: is gone at the next start.
    OwnHeight(QMainWindow& window, QDockWidget& dock, QDockWidget& guest);
    /// Takes the guest away first, if it shares the place: a window that closes remembers its sizes at once.
    void SendGuestAway();

  protected:
    bool eventFilter(QObject*, QEvent*) override;

  private:
    bool IsAlone() const;
    void GiveBack();

    QMainWindow& window_;
    QDockWidget &dock_, &guest_;
    int height_ = 0;
    bool isGuestLeaving_ = false;
};

}  // namespace weft::designer
