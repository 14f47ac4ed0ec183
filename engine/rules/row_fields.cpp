#include "engine/rules/row_fields.h"

#include <algorithm>

#include "engine/types/input_plan.h"

namespace weft::engine {
namespace {

/// Whether a row's data are enough to read the field that the step names.
bool IsCut(const RuleStep& parent, const RuleStep& step, const InputPlan& types, const TypeForm& form) {
    if (step.field.row == kNoType || step.pick != Pick::Every || step.seesInvalid ||
        !types.Type(step.type).isRecorded || types.Type(step.field.row).whole)
        return false;
    // Other items of the card may say what separates its digits.
    const NumberFormat* const number = form.number.get();
    if (number && (number->style.thousands.type != kNoType || number->style.decimal.type != kNoType)) return false;
    return !step.field.IsInside() || parent.isCut;
}

/// Whether the node looks at nothing but the values of the fields that it gets.
bool TakesValues(const Rule& rule, const RuleNode& node) {
    // A group has more than a value: what is in it.
    if (node.kind == NodeKind::Reference) return !rule.steps[node.step].field.IsAround();
    static constexpr Opcode kOthers[] = {Opcode::TextOp, Opcode::CTextOp, Opcode::SizeOp, Opcode::CSizeOp};
    const OpcodeInfo* const info = FindOpcode(static_cast<uint16_t>(node.code));
    const bool takesAny =
        info && (info->reach == Reach::Values || info->reach == Reach::Clock || info->reach == Reach::Series ||
                 std::ranges::find(kOthers, node.code) != std::end(kOthers));
    if (takesAny && node.code != Opcode::RejectOp) return true;
    return std::none_of(node.operands, node.operands + node.operandCount, [&](const RuleNode& operand) {
        // What a function gives to a map is a value there.
        const bool isValue = node.kind == NodeKind::MapCall && operand.kind == NodeKind::Function;
        return !isValue && MayBeField(rule, operand);
    });
}

}  // namespace

void PlanField(std::vector<RuleStep>& steps, RuleStep& step, const InputPlan& types, const TypeForm& form) {
    if (step.relation != Relation::Component) return;
    const RuleStep& parent = steps[step.parent];
    step.field = parent.field.IsAround() ? parent.field.Inside(types.Type(parent.field.row), step.type)
                                         : RowField::Find(types.Type(parent.type), step.type);
    step.isCut = IsCut(parent, step, types, form);
}

void PlanFields(Rule& rule, const InputPlan& types, const ById<TypeId, TypeForm>& forms) {
    for (RuleStep& step : rule.steps) PlanField(rule.steps, step, types, forms[step.type]);
    rule.takesFields = std::ranges::all_of(rule.nodes, [&](const RuleNode& node) { return TakesValues(rule, node); });
    rule.givesPartition = MayBeField(rule, rule.nodes[0],
                                     [&](const RuleStep& field) { return !types.Type(field.type).partitions.empty(); });
}

}  // namespace weft::engine
