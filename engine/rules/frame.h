// A rule while it is being evaluated: the values of its expressions, and who leads through their series.
//
// Frames are kept by the run and used again, so that evaluating a rule allocates nothing.

#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "engine/rules/rule_steps.h"

namespace weft::engine {

/// The fields of rows that the steps of a rule name.
struct RowFields {
    static constexpr uint16_t kNone = UINT16_MAX;

    const uint16_t* bySteps = nullptr;  ///< kNone for steps that stand for all that the map is called with
    const std::string_view* texts = nullptr;
};

class RuleFrame : public RuleSteps {
  public:
    using RuleSteps::RuleSteps;

    TypeId type{};  ///< of the object that the rule fills
    uint32_t occurrence = 1;
    Filled filled = Filled::Once;

    /// Of a map rule with its scope, or of a component rule with its question.
    void Begin(const Rule& rule, const Scope* scope, const ComponentQuestionScope* question);

    /// Of a map that is called with rows (engine/output/row_plan.h). Such a frame is for rules of this kind only: their
    /// expressions need no objects.
    void BeginRow(const Rule& rule, const Scope& scope, const RowFields& fields) {
        rule_ = &rule;
        scope_ = &scope;
        fields_ = fields;
        if (places_.size() < rule.steps.size()) places_.resize(rule.steps.size());
    }

    Value Evaluate(const RuleNode& node) { return run.debugger || run.profiler ? Watch(node) : ValueOf(node); }
    bool Holds(const RuleNode& node);
    /// A member of a series as the value of the function that selected it.
    Value ReadMember(const Place& place, const RuleNode& function);

    // Series. After BeginSeries its steps stand on the first combination that counts; false when there is none.
    bool BeginSeries(uint16_t series);
    bool NextCombination(uint16_t series);
    /// Asked when the expression was evaluated: false when it is about members that a function did not find in a part
    /// of it, or about no copies.
    bool HasMember(uint16_t series) const {
        const RuleSeries& asked = rule_->series[series];
        return !asked.givesEach || HasAnyMember(asked);
    }
    /// Whether some objects of the series are passed over, as nothing is in them.
    bool PassesOver(uint16_t series) const { return rule_->series[series].passesOver; }
    /// Whether it has several combinations, or may have.
    bool IsSeries(uint16_t series) const {
        return !rule_->series[series].members.empty() || rule_->series[series].givesEach;
    }

    /// Whether Next does nothing but go from object to object of cards that are complete.
    bool GoesThroughObjects() const { return !rule_->GivesEach() && !readsOpenCard_; }
    /// For long ways over series.
    void CountMember(uint16_t series);
    /// The member of a function that takes the reference's objects: the one that stands there, or where a field is
    /// missing, the object that lacks it. Null without a member.
    ObjectRef MemberAt(const RuleNode& source, uint16_t series) const {
        const std::vector<uint16_t>& needed = rule_->series[series].needed;
        uint16_t step = source.step;
        // What was recorded beside the card counts as the row that it lies in.
        while (places_[step].object && places_[step].card->isBeside) step = Step(step).parent;
        const ObjectRef object = places_[step].object;
        return object || needed.empty() ? object : places_[needed[0]].object;
    }
    /// With what the map of the last MapCall was called.
    const Scope& Called() const { return called_; }

    // The rule's own walk.
    bool Next();
    /// Whether functions that lead would look at more objects. Nothing is evaluated for that; the walk is over then.
    bool MayGoOn();
    RuleResult Result();
    RuleResult OtherResult();
    const Selection& SelectionOf(const RuleNode& node) const { return selections_[node.selection - 1u]; }
    CopiedValue& CopiesOf(const RuleNode& node) { return copies_[node.selection - 1u]; }

  private:
    /// What a binding refers to when the argument is no object.
    struct KeptArgument {
        Value computed;
        std::vector<OpenObject> open;  ///< of a card that is being built, as they are now
    };

    Value ValueOf(const RuleNode& node);
    Value Watch(const RuleNode& node);
    Value CallFunction(const RuleNode& node, Value* first);
    bool AskCondition(const RuleNode& node, const bool* first);
    Value ReadReference(const RuleNode& reference);
    Value ReadField(const RuleNode& reference);
    Value ValueOf(const CardBinding& binding);

    void Start(const RuleSeries& series);
    bool GoOn(const RuleSeries& series);
    bool GoOnInside(const RuleSeries& series);
    bool IsLed(const RuleSeries& series) const {
        return !series.leads.empty() && selections_[series.leads[0].place].IsMade();
    }
    void Lead(const RuleSeries& series);
    void Follow(const RuleSeries& series);
    bool Counts(const RuleSeries& series) const;
    bool HasAnyMember(const RuleSeries& series) const;
    void EnterSeries(uint16_t branch);
    const RuleNode& Enter(const RuleNode& choice, size_t operand);

    RuleResult Tail(const RuleNode& node);
    RuleResult Copy(const RuleNode& node, Value value);
    RuleResult TailBehind(const RuleNode& either);
    bool BindCall(const RuleNode& node, RuleFrame& keeper, EmptyMember* member = nullptr);
    bool BindArgument(const RuleNode& argument, CardBinding& binding, KeptArgument& kept, bool takesEmpty);
    bool Bind(const RuleNode& argument, CardBinding& binding, KeptArgument& kept, bool takesEmpty);
    bool BindObject(const RuleNode& argument, const Place& place, CardBinding& binding, bool takesEmpty) const;
    bool IsBoundAsObject(const RuleNode& argument) const;
    bool HandsOut(const RuleNode& function) const;
    bool IsOfSeries(const RuleNode& node) const;
    Value BuildAside(const RuleNode& node);

    RowFields fields_;
    std::deque<CopiedValue> copies_;
    std::vector<bool> entered_;  // series of branches: those that were not left out
    bool begun_ = false;
    std::vector<const RuleNode*> alternatives_;  // each EITHER whose second operand was not needed so far
    Scope called_;
    std::vector<KeptArgument> kept_;        // of the call
    const RuleNode* objectOnly_ = nullptr;  // only a debugger looks at the text of this function's value
};

}  // namespace weft::engine
