// A sentence in a dialog: what OK would do, or why it cannot. It has its place also when it is empty, so nothing jumps.
#pragma once

#include <QWidget>

class QHBoxLayout;
class QLabel;

namespace weft::designer {

class HintLine : public QWidget {
  public:
    /// `lines`: how many a sentence may need.
    explicit HintLine(int lines = 1);
    /// `icon`: "information", "warning", "error"; null: none.
    void Tell(const QString& sentence, const char* icon = nullptr);
    QString Sentence() const;

  private:
    QHBoxLayout* parts_;
    QWidget* icon_ = nullptr;
    QLabel* text_;
};

}  // namespace weft::designer
