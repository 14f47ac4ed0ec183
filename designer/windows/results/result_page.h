// One file that a build or a run has left, or that a run will read: as text, as XML or as bytes, or the reason why
// there is none. It is read again when it has changed, as long as the person sees it.
#pragma once

#include <QBasicTimer>
#include <QWidget>
#include <functional>
#include <optional>

#include "designer/model/base/outcome.h"
#include "designer/model/settings/designer_options.h"

class QComboBox;
class QHBoxLayout;
class QLabel;
class QVBoxLayout;

namespace weft::designer {

class FileBytes;
class FileView;
class LinePlace;
class XmlView;

struct Result {
    TextLook (*look)(const DesignerOptions&);
    std::function<Outcome(QString* path)> find;
    bool isData = false;  ///< of a card
    /// Whether texts in it are in EBCDIC; null: no.
    std::function<bool()> isEbcdic = {};
    bool isText = false;  ///< at first also when it could be shown as XML: a text can be searched
    /// Of files that a run writes: why this one, with its time, is not of the last run; empty: it is. Null: no such
    /// file
    std::function<QString(qint64 modified)> whyOld = {};
};

class ResultPage : public QWidget {
    Q_OBJECT
  public:
    explicit ResultPage(const Result&);
    /// Whether data of cards are shown as bytes at first: as the person saw the last ones.
    static bool ShowsBytes();
    static void SetShowsBytes(bool);
    /// Shows the file as text for that.
    void GoToLine(quint64 line);

  protected:
    void showEvent(QShowEvent*) override;
    void hideEvent(QHideEvent*) override;
    void timerEvent(QTimerEvent*) override;
    void contextMenuEvent(QContextMenuEvent*) override;

  private:
    /// Tells whether a file is another one, or has another content.
    struct Seen {
        QString path, whyNot, whyOld;
        qint64 modified = 0;  ///< nanoseconds since 1970
        quint64 size = 0, number = 0;
        bool operator==(const Seen&) const = default;
    };
    enum class As { Text, Ebcdic, Xml, Bytes };

    Seen Look() const;
    As AsText() const;
    QWidget* View() const;
    void Refresh();
    QString Show(const std::shared_ptr<const FileBytes>&);
    QString HeadOf(const Seen&, const QString& whyNoXml) const;
    void MakeView(As);
    void MakeTextView();

    Result result_;
    std::optional<Seen> seen_;
    std::optional<As> chosen_;  ///< by the person; else as the file is
    As made_ = As::Text;        ///< the view that is there
    QBasicTimer looking_;
    QLabel *place_, *whyNot_;
    QComboBox* as_;
    QVBoxLayout* parts_;
    QHBoxLayout* head_;
    FileView* file_ = nullptr;  ///< one of these two
    XmlView* xml_ = nullptr;
    LinePlace* line_ = nullptr;  ///< of a text
};

}  // namespace weft::designer
