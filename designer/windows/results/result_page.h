// One file that a build or a run has left, or that a run will read: as text or as bytes, or the reason why there is
// none. It is read again when it has changed, as long as the person sees it.
#pragma once

#include <QBasicTimer>
#include <QWidget>
#include <functional>
#include <optional>

#include "designer/model/base/outcome.h"
#include "designer/model/settings/card.h"
#include "designer/model/settings/designer_options.h"

class QCheckBox;
class QLabel;
class QVBoxLayout;

namespace weft::designer {

class FileView;

struct Result {
    QString tab;
    std::optional<Side> side;  ///< of a card's data
    TextLook (*look)(const DesignerOptions&);
    std::function<Outcome(QString* path)> find;
    QString compiledMap;  ///< of files that a run writes: they are old when this is newer. Empty: no such file
};

class ResultPage : public QWidget {
    Q_OBJECT
  public:
    explicit ResultPage(const Result&);

  protected:
    void showEvent(QShowEvent*) override;
    void hideEvent(QHideEvent*) override;
    void timerEvent(QTimerEvent*) override;

  private:
    /// Tells whether a file is another one, or has another content.
    struct Seen {
        QString path, whyNot;
        qint64 modified = 0;  ///< nanoseconds since 1970
        quint64 size = 0, number = 0;
        bool isOld = false;
        bool operator==(const Seen&) const = default;
    };
    Seen Look() const;
    void Refresh();
    void MakeView();

    Result result_;
    std::optional<Seen> seen_;
    QBasicTimer looking_;
    QLabel *place_, *whyNot_;
    QCheckBox* asBytes_;
    FileView* view_ = nullptr;
    QVBoxLayout* parts_;
};

}  // namespace weft::designer
