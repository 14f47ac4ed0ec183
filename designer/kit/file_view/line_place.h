// Tells in which line and column of a text file the caret is, as messages name them, and goes to another line: by a
// click or Ctrl+L in the text. Line ends are counted between events, so a caret far down in a large file is at once
// where the person put it, and its line follows.
#pragma once

#include <QBasicTimer>
#include <QToolButton>

#include "designer/model/base/long_work.h"

namespace weft::designer {

class CTextFileView;
class FileBytes;

/// Where that line begins, counted from 1; null: the file has fewer lines, or the work was stopped.
std::optional<quint64> StartOfLine(const FileBytes&, quint64 line, LongWork&);

class LinePlace : public QToolButton {
    Q_OBJECT
  public:
    /// Ends before the view does.
    explicit LinePlace(CTextFileView&);
    void GoTo(quint64 line);

  protected:
    void timerEvent(QTimerEvent*) override;

  private:
    void Follow(bool isSameFile);
    void AskLine();
    /// The caret's, from 1. Null: the line is so long that its columns are not counted.
    std::optional<quint64> Column() const;

    CTextFileView& view_;
    quint64 counted_ = 0;   ///< bytes from the file's start
    quint64 lineEnds_ = 0;  ///< among them
    QBasicTimer counting_;
};

}  // namespace weft::designer
