// Where the steps of a rule stand, and how they go from object to object.
//
// A step stands on the first object that its place in the rule allows, and moves to the next one when its series asks
// for another combination; the steps that hang on it follow.

#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "engine/rules/plan.h"
#include "engine/rules/rules.h"
#include "engine/rules/selection.h"
#include "engine/run/run.h"

namespace weft::engine {

class RuleState;

class RuleSteps {
  public:
    RuleSteps(Run& stepsRun, RuleState& stepsState) : run(stepsRun), state(stepsState) {}

    Run& run;
    RuleState& state;
    const ComponentQuestionScope* component = nullptr;

    const RuleStep& StepOf(const RuleNode& reference) const { return rule_->steps[reference.step]; }
    const RuleStep& Step(uint16_t step) const { return rule_->steps[step]; }
    /// Where a step, or the last one of a reference, stands.
    const Place& At(uint16_t step) const { return places_[step]; }
    const Place& At(const RuleNode& reference) const { return places_[reference.step]; }
    /// What the step hangs on, for who looks for objects in it. `withCells` is the place for that of a row which came
    /// without them.
    const Place& WholeOf(uint16_t step, Place& withCells);
    /// For PageWalk, which knows where the next object is, and for functions that lead.
    Place& Mover(uint16_t step) { return places_[step]; }

    /// The only step of the series that goes through several objects, when nothing hangs on it; kNone without one.
    uint16_t OnlyRange(uint16_t series) const;
    /// The same whatever hangs on it.
    uint16_t OnlyMover(uint16_t series) const;
    /// Puts all steps of the series on their first objects but for one and those that hang on it.
    void BeginAround(uint16_t step, uint16_t series);
    /// Puts a step on an object and those of the series that hang on it on theirs.
    void Stand(uint16_t step, const Place& place, uint16_t series);
    /// The same when nobody asks for others of them than the one that `reference` names.
    void StandFor(const RuleNode& reference, uint16_t step, const Place& place);

    const Rule& CurrentRule() const { return *rule_; }
    /// Null in component rules.
    const Scope* CurrentScope() const { return scope_; }

  protected:
    void BeginSteps(const Rule& rule, const Scope* scope, const ComponentQuestionScope* question);
    const CardBinding* BindingOf(const RuleStep& step) const;
    void ResolveMembers(const RuleSeries::Members& members, size_t begin, size_t end);
    bool Advance(const RuleSeries::Members& members, size_t begin, size_t end);
    void FollowOutput();

    const Rule* rule_ = nullptr;
    const Scope* scope_ = nullptr;
    std::vector<Place> places_;
    std::deque<Selection> selections_;  ///< of functions that lead
    bool readsOpenCard_ = false;        ///< one that is being built
    bool takesFields_ = true;           ///< values of fields are enough for the rule, wherever it looks at some

  private:
    void ResolveCard(size_t step);
    void Resolve(uint16_t step);
    bool FindAtOnce(const RuleStep& step, const Place& whole, Place& place) const;
    void ResolveBelow(uint16_t step, uint16_t last);
    Place OpenAround(uint16_t step);
    bool IsTested(const RuleStep& step) const;
    bool IsBeside(const RuleStep& step) const;
    void PassOver(const RuleSeries::Members& members, size_t index);
    bool IsFilled(const RuleSeries::Members& members, size_t index) const;
    bool StepForward(uint16_t step);
    bool StepForward(const RuleSeries::Members& members, size_t index);

    std::vector<OpenObject> group_;  // of a component rule: the group that is being read
};

}  // namespace weft::engine
