#include "engine/output/output_plan.h"

#include "engine/rules/plan.h"

namespace weft::engine {
namespace {

/// Finds the types whose objects the rules of the map read from output cards.
class ReadTypes {
  public:
    ReadTypes(const LoadedMap& map, ById<TypeId, bool>& isRead)
        : map_(map), isRead_(isRead), hasContent_(isRead.size()) {}

    void AddRule(uint32_t id) {
        const Rule* rule = map_.rules->Find(id);
        if (!rule) return;
        for (const RuleStep& step : rule->steps)
            if (IsInOutput(*rule, step)) isRead_[step.type] = true;
        // Whoever reads a group may ask for everything inside.
        for (const RuleNode& node : rule->nodes) {
            if (node.kind != NodeKind::Reference || node.step >= rule->steps.size()) continue;
            const RuleStep& step = rule->steps[node.step];
            if (!IsInOutput(*rule, step)) continue;
            ForEachInside(map_.input->Type(step.type), hasContent_,
                          [this](const InputType& type) { isRead_[type.number] = true; });
        }
    }

  private:
    static bool IsInOutput(const Rule& rule, const RuleStep& step) {
        const RuleStep* root = &step;
        while (root->parent != RuleStep::kNone) root = &rule.steps[root->parent];
        return root->relation == Relation::Card && !root->isInput && root->type != kNoType;
    }

    const LoadedMap& map_;
    ById<TypeId, bool>& isRead_;
    ById<TypeId, bool> hasContent_;  // all inside is recorded
};

}  // namespace

bool IsOfType(const LoadedMap& map, TypeId type, TypeId wanted) {
    if (map.input->Type(type).Is(wanted)) return true;
    const ById<TypeId, TypeRecord>& types = map.file.Types();
    return types[type].name == types[wanted].name && types[type].IsGroup() == types[wanted].IsGroup();
}

OutputPlan::OutputPlan(const LoadedMap& map)
    : types_(*map.outputTypes), isRecorded_(map.outputTypes->Count()), cards_(map.file.Cards().size()) {
    for (const CardId card : cards_.Ids())
        if (!map.file.Cards()[card].IsInput()) cards_[card] = ReadProgram(map, card);

    ReadTypes readTypes(map, isRecorded_);
    for (const OutputPart& card : cards_)
        ForEachRule(card, [&](const OutputPart& part) { readTypes.AddRule(part.rule); });
    rows_ = std::make_unique<const RowPlan>(map, *this);
    slices_ = std::make_unique<const SlicePlan>(map, *this);
}

std::shared_ptr<const OutputPlan> PlanOutput(const LoadedMap& map) {
    return std::make_shared<const OutputPlan>(map);
}

}  // namespace weft::engine
