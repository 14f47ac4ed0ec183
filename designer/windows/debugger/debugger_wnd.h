// Where a debugged run is held: the rules that are being evaluated, one inside the other, and what the chosen one has
// given so far. It shows and steps; whoever owns the run hears its signals.
#pragma once

#include <QWidget>
#include <vector>

#include "designer/model/debug/break_point_stack.h"
#include "designer/model/debug/debugged_rule.h"
#include "formats/calls/map_status.h"

class QLabel;
class QTreeWidget;
class QTreeWidgetItem;

namespace weft::designer {

class RuleEdit;

class DebuggerWnd : public QWidget {
    Q_OBJECT
  public:
    DebuggerWnd();

    void ShowRunning(const QString& what);
    void ShowStatus(const MAPSTATUS&);
    /// `rules`: of the map that runs, with their texts.
    void ShowHeld(const DebuggedRules& rules, const std::vector<BPStackEntry>& stack, bool isBreakpoint);
    void ShowEnded();
    bool IsHeld() const { return isHeld_; }
  signals:
    void Released(weft::designer::DebugStep);
    void Stopped();
    void Chosen(const weft::designer::DebuggedRule&);  ///< the person wants to see it among its card's

  private:
    QAction* MakeStep(const QString& text, const char* icon, const QKeySequence&, DebugStep);
    const DebuggedRule* RuleOf(const BPStackEntry&) const;
    void ShowText(const QString& rule);
    void ShowValues(int entry);
    void SetHeld(bool);
    void SetRunning(bool);

    std::vector<QAction*> steps_;
    QAction* stop_;
    QLabel *state_, *counts_;
    QTreeWidget *rules_, *values_;
    RuleEdit* text_;
    DebuggedRules known_;
    std::vector<BPStackEntry> stack_;
    bool isHeld_ = false;
};

}  // namespace weft::designer
