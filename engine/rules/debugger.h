// Tells a debugger of the map's caller what the rules of a run do: that one is reached, that an expression in it
// begins, and what they give. The debugger's hooks may ask where the run is and look at the value (engine.h).

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/engine.h"
#include "engine/rules/plan.h"
#include "engine/rules/rules.h"
#include "engine/rules/value.h"
#include "engine/run/run.h"

namespace weft::engine {

class Debugger {
  public:
    /// Whether the caller has hooks for one.
    static bool IsWanted(const MapEnvironment& slots);

    Debugger(Run& run, std::vector<BreakpointRecord> breakpoints);

    /// The rule of an object of this type is reached; `number` is its place among the card's rules. See DebuggedRule.
    void BeginRule(const Scope& scope, const Card& card, TypeId type, int32_t number, uint32_t rule);
    void TellValue(const Value& value);
    /// The value is what the card has got since it ended at `start`.
    void TellBuilt(Card& card, uint32_t start);
    void EndRule() { visits_.pop_back(); }

    void BeginExpression(const Rule& rule, const RuleNode& node);
    void EndExpression(const Rule& rule, const Value& value);
    /// One whose value is the whole rule's, so that it ends with the rule ...
    void BeginLast(const Rule& rule, const RuleNode& node);
    /// ... unless it gives nothing to an EITHER around it, which then goes on.
    void EndInside(const Rule& rule, const RuleNode& either);

    void TellPlaced();

    // For hooks, while they are called. False when there is nothing to tell.
    bool Show(ObjectData& request);
    bool Locate(DebugPosition& position);

  private:
    bool IsPacked(const Value& value) const;
    std::string Readable(std::string_view text, TypeId type, CharsetCode charset) const;

    struct Visit {
        MapId map;
        uint16_t outputCard;  // from 1
        TypeId type;
        int32_t number;
        uint32_t rule;
        uint16_t event;    // the breakpoint that stops here
        size_t firstLast;  // in lasts_
    };
    /// What a hook gets to see.
    struct View {
        uint32_t rule = 0;
        uint16_t place = 0;
        const Value* value = nullptr;
        Card* built = nullptr;
        uint32_t start = 0;

        uint16_t Index() const;
    };

    uint16_t FindBreakpoint(const Visit& visit);
    void TellRuleValue(const View& view);
    void TellResult(const View& view);
    template <class Hook, class... Arguments>
    void Tell(const View& view, Hook hook, Arguments... arguments);

    Run& run_;
    std::vector<BreakpointRecord> breakpoints_;
    std::vector<Visit> visits_;           // rules that are being evaluated, one inside the other
    std::vector<const RuleNode*> lasts_;  // expressions in them that end with their rule
    const View* view_ = nullptr;
    std::string text_;
};

/// A rule while its object is being built. Costs nothing without a debugger.
class DebuggedRule {
  public:
    DebuggedRule(Run& run, const Scope& scope, const Card& card, TypeId type, int32_t number, uint32_t rule)
        : debugger_(run.debugger) {
        if (debugger_) debugger_->BeginRule(scope, card, type, number, rule);
    }
    ~DebuggedRule() {
        if (debugger_) debugger_->EndRule();
    }
    DebuggedRule(const DebuggedRule&) = delete;
    DebuggedRule& operator=(const DebuggedRule&) = delete;

    void Gives(const Value& value) {
        if (debugger_) debugger_->TellValue(value);
    }
    void HasBuilt(Card& card, uint32_t start) {
        if (debugger_) debugger_->TellBuilt(card, start);
    }

  private:
    Debugger* const debugger_;
};

}  // namespace weft::engine
