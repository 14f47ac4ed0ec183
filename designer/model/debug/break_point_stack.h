// The rules that a debugged run is evaluating, one inside the other, and where it is held.
//
// The engine tells every rule and every expression in it, perfectly nested. Peers on other machines tell less: an end
// without a beginning is dropped, and the end of a rule closes what is open in it.
#pragma once

#include <QByteArray>
#include <QString>
#include <map>
#include <optional>
#include <vector>

#include "designer/model/debug/debugged_rule.h"

namespace weft::designer {

/// What a value of the debugger shows: its beginning, and the length of the whole.
struct ShownValue {
    QByteArray start;   ///< UTF-8
    qint64 length = 0;  ///< as the card has it, where a character may have more bytes or fewer
    bool isNone = false;
    bool isCut = false;
    bool operator==(const ShownValue&) const = default;
};

/// A rule that is being evaluated, and what it has given so far.
struct BPStackEntry {
    static constexpr int kRule = -1;  ///< the place of the rule's own value

    QString map;
    int outputCard = 0, number = 0;  ///< from 1
    QString type = {};               ///< of its object; empty: a peer does not tell it
    QByteArray code;                 ///< compiled, formats/rule_code.h
    std::vector<int> open;           ///< expressions that began, by their place in the code
    int at = kRule;                  ///< the one that began or ended last
    std::map<int, ShownValue> values;
    bool IsOver() const { return values.contains(kRule); }
    /// Whether it has the text of that one. In an older build the rule with its number may be that of another object.
    bool Is(const DebuggedRule& rule) const {
        const bool isType = type.isEmpty() || rule.type.isEmpty() || type == rule.type;
        return number == rule.number && outputCard == rule.outputCard && isType && map == rule.map;
    }
};

/// What can be of interest to a person who steps.
enum class DebugEvent { RuleBegins, FunctionBegins, HasValue, RuleHasValue };

enum class DebugStep {
    Into,  ///< to whatever comes
    Over,  ///< to the value of the next rule that lies no deeper
    Out,   ///< to the end of this rule and on to where the next one begins
    Go     ///< to a breakpoint
};
/// Whether the run is held at this event. `depth` is how many rules lay around each other where the person gave the
/// command.
bool Holds(DebugStep, DebugEvent, size_t depthNow, size_t depth, bool isBreakpoint);

class CBreakPointStack {
  public:
    // Each answers what has happened; null: nothing that anybody wants to see.

    std::optional<DebugEvent> RuleBegins(BPStackEntry rule);
    std::optional<DebugEvent> ExpressionBegins(int place);
    std::optional<DebugEvent> ExpressionEnds(const ShownValue&);
    /// The rule stays until something else begins or ends, so that its value can be shown.
    std::optional<DebugEvent> RuleEnds(const ShownValue&);

    /// The outermost one first.
    const std::vector<BPStackEntry>& Rules() const { return rules_; }
    void Clear() { rules_.clear(); }

  private:
    void LeaveRule();

    std::vector<BPStackEntry> rules_;
};

}  // namespace weft::designer
