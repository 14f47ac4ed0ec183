// Find and replace in whole map sources, below the cards: results and cards are seen together.
#pragma once

#include <QWidget>
#include <span>

#include "designer/kit/command.h"
#include "designer/model/search/found_rows.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QPushButton;
class QTreeView;

namespace weft::designer {

class RuleCells;

class FindBar : public QWidget {
    Q_OBJECT
  public:
    explicit FindBar(MapFocus&);
    /// Brings its dock forward, ready to type.
    void Start();
    /// All maps that call this one.
    void ShowCallsOf(const QString& map);

  protected:
    void keyPressEvent(QKeyEvent*) override;  ///< Escape: the search is over

  private:
    QWidget* MakeFields();
    void ChangeKind();
    void ChooseScope(SearchScope, TextPattern::Options);
    void Find();
    void Replace();
    void GoTo(const QModelIndex&);
    void Refresh();
    SearchRequest Request() const;

    MapFocus& focus_;
    FoundRows rows_;
    QLineEdit *find_, *replace_, *by_;
    QComboBox *kind_, *scope_, *where_;
    std::optional<SearchRequest> usual_;  ///< what "Where used" has changed, until another kind is chosen
    QCheckBox *matchesCase_, *isWholeWord_;
    QPushButton *start_, *chooseAll_, *change_;
    QLabel* count_;
    QTreeView* list_;
    RuleCells* ruleCells_;
};

/// "Find in maps" and "Where used"; the window has one FindBar.
std::span<const Command> SearchCommands();

}  // namespace weft::designer
