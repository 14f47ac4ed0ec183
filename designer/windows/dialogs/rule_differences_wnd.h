// Two texts of one rule, one above the other. What one of them has for itself stands out in its colour; F8 and F7 go
// from one such passage to the next in the text that has the keys.
#pragma once

#include <array>

#include "designer/kit/middle_window.h"
#include "designer/model/text/rule_differences.h"

namespace weft::designer {

class RuleEdit;

class RuleDifferencesWnd : public MiddleWindow {
    Q_OBJECT
  public:
    RuleDifferencesWnd(const QString& first, const QString& second);

  protected:
    bool event(QEvent*) override;
    void keyPressEvent(QKeyEvent*) override;

  private:
    struct Pane {
        RuleEdit* text;
        QList<Passage> own;  ///< what the other text lacks
    };
    Pane MakePane(const QString& rule, const char* name);
    void Compare();
    void Mark(Pane&, const QList<Passage>& own);
    /// Null: there is none in this direction.
    static const Passage* Next(const Pane&, int step);
    void Go(int step);
    void ShowMenu(const Pane&, const QPoint& at);

    std::array<Pane, 2> panes_;  ///< the upper one first
};

/// In the middle of the main window in which `from` lies.
void ShowRuleDifferences(QWidget* from, const QString& first, const QString& second);

}  // namespace weft::designer
