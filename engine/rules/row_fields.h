// Which rules want nothing of a row's fields but their values: those can be cut out of its data, and nobody has to
// record objects for them (engine/output/row_plan.h).

#pragma once

#include "engine/rules/plan.h"

namespace weft::engine {

/// Tells which steps name fields of rows (RuleStep::field, isCut), and whether values are enough for the rule.
void PlanFields(Rule& rule, const InputPlan& types, const ById<TypeId, TypeForm>& forms);
/// The same of one step behind others; `form` is that of its type.
void PlanField(std::vector<RuleStep>& steps, RuleStep& step, const InputPlan& types, const TypeForm& form);

/// Whether the node's value may be a field itself, and one that `isWanted`, which gets its step.
template <class IsWanted>
bool MayBeField(const Rule& rule, const RuleNode& node, const IsWanted& isWanted) {
    if (node.kind == NodeKind::Reference) return rule.steps[node.step].isCut && isWanted(rule.steps[node.step]);
    const OpcodeInfo* const info = FindOpcode(static_cast<uint16_t>(node.code));
    const bool gives = info && (info->result == ValueKind::SameAsArgument || info->result == ValueKind::Branch);
    return gives && std::any_of(node.operands, node.operands + node.operandCount,
                                [&](const RuleNode& operand) { return MayBeField(rule, operand, isWanted); });
}
inline bool MayBeField(const Rule& rule, const RuleNode& node) {
    return MayBeField(rule, node, [](const RuleStep&) { return true; });
}

/// The step that stands on the row of a field.
inline uint16_t RowOfField(const std::vector<RuleStep>& steps, uint16_t field) {
    const uint16_t parent = steps[field].parent;
    return steps[field].field.IsInside() ? steps[parent].parent : parent;
}

}  // namespace weft::engine
