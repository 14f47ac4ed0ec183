#include "engine/rules/key_plan.h"

#include <algorithm>

#include "engine/rules/expression_parts.h"
#include "engine/rules/key_numbers.h"
#include "engine/rules/row_fields.h"

namespace weft::engine {
namespace {

bool IsComputed(const RuleNode& node) {
    return !node.condition && node.operandCount != 0;
}

bool CallsMaps(const RuleNode& expression) {
    return HasPart(expression, [](const RuleNode& node) { return node.kind == NodeKind::MapCall; });
}

/// Whether the expression computes with the values that it names and with nothing else, so that it may be asked for
/// once more. One of them may be what another search finds, or the number of an object.
bool UsesValuesOnly(const RuleNode& expression) {
    return !HasPart(expression, [](const RuleNode& node) {
        const bool isCalculated = node.condition || node.kind == NodeKind::Function || node.kind == NodeKind::MapCall;
        const OpcodeInfo* info = FindOpcode(static_cast<uint16_t>(node.code));
        static constexpr Opcode kOthers[] = {Opcode::Lookup, Opcode::Index, Opcode::IndexAbs};
        const bool isOther = std::ranges::find(kOthers, node.code) != std::end(kOthers);
        const bool isValue = isOther || (info && info->reach == Reach::Values);
        return node.kind == NodeKind::TooDeep || (isCalculated && !isValue);
    });
}

/// Those that must hold for the whole condition to hold, in the order in which they are asked.
std::vector<const RuleNode*> PartsOf(const RuleNode& condition) {
    std::vector<const RuleNode*> parts, left = {&condition};
    while (!left.empty()) {
        const RuleNode* const part = left.back();
        left.pop_back();
        if (part->code == Opcode::BoolAndOp) {
            left.insert(left.end(), {&part->operands[1], &part->operands[0]});
        } else {
            parts.push_back(part);
        }
    }
    return parts;
}

class KeyPlan {
  public:
    KeyPlan(Rule& rule, const TextState& texts, const ById<TypeId, TypeForm>& forms)
        : rule_(rule), texts_(texts), forms_(forms) {}

    void Find();

  private:
    KeyedCondition ConditionOf(const RuleNode& call) const;
    const TypeForm& FormOf(const RuleNode& reference) const { return forms_[rule_.steps[reference.step].type]; }
    bool IsKey(const RuleNode& expression, uint16_t member) const;
    bool IsWanted(const RuleNode& expression, uint16_t member) const;
    bool AreFields(const KeyComparison& comparison) const;
    bool FindKey(const RuleNode& condition, bool takesLiterals, KeyedCondition& keyed) const;
    bool HasFieldAsKey(const KeyedCondition& search) const;
    bool AreFieldsOfRows(const KeyedCondition& search) const;

    Rule& rule_;
    const TextState& texts_;
    const ById<TypeId, TypeForm>& forms_;
};

/// Whether members of a series, which stand on that step, can be told by what the expression gives for each. Nothing is
/// searched for in it: all searches wait while one makes a table of the keys.
bool KeyPlan::IsKey(const RuleNode& expression, uint16_t member) const {
    const auto isOfMember = [&](const RuleNode& node) { return HangsOn(rule_.steps, node.step, member); };
    const auto isOther = [&](const RuleNode& node) {
        return node.code == Opcode::Lookup || (node.kind == NodeKind::Reference && !isOfMember(node));
    };
    if (!HasPart(expression, isOfMember) || HasPart(expression, isOther)) return false;
    return expression.kind == NodeKind::Reference ? HasKeyNumbers(texts_, FormOf(expression))
                                                  : !expression.condition && UsesValuesOnly(expression);
}

/// Whether the expression gives the same for all members.
bool KeyPlan::IsWanted(const RuleNode& expression, uint16_t member) const {
    // Wide letters of a literal also match narrow ones.
    const RuleLiteral* const text = expression.code == Opcode::StringLiteral ? expression.literal : nullptr;
    if (text && !(text->isPlainText && text->isAscii)) return false;
    const auto isOfMember = [&](const RuleNode& node) { return HangsOn(rule_.steps, node.step, member); };
    return !expression.condition && UsesValuesOnly(expression) && !HasPart(expression, isOfMember);
}

/// Whether both sides are fields that always have the same number when they are equal.
bool KeyPlan::AreFields(const KeyComparison& comparison) const {
    if (!comparison.HasField()) return false;
    const TypeForm& key = FormOf(*comparison.key);
    if (comparison.wanted->kind != NodeKind::Reference) return IsComputed(*comparison.wanted);
    const TypeForm& wanted = FormOf(*comparison.wanted);
    return HasKeyNumbers(texts_, wanted) && !key.number == !wanted.number && !key.date == !wanted.date;
}

/// Finds the comparisons by which members are told. False without any.
bool KeyPlan::FindKey(const RuleNode& condition, bool takesLiterals, KeyedCondition& keyed) const {
    const auto isLiteral = [](const KeyComparison& one) { return one.wanted->kind == NodeKind::Literal; };
    const std::vector<const RuleNode*> parts = PartsOf(condition);
    std::vector<KeyComparison> found;
    bool mayTell = false;  // something was computed before, and may have something to tell about every member
    const auto take = [&](const RuleNode& key, const RuleNode& wanted) {
        const KeyComparison one{&key, &wanted};
        if (!IsKey(key, keyed.steps[0]) || !IsWanted(wanted, keyed.steps[0])) return;
        if ((takesLiterals || !isLiteral(one)) && (one.HasField() || !mayTell)) found.push_back(one);
        if (AreFields(one) && !mayTell) keyed.others.push_back(one);
    };
    for (const RuleNode* const part : parts) {
        if (part->code == Opcode::EqOp) {
            take(part->operands[0], part->operands[1]);
            take(part->operands[1], part->operands[0]);
        }
        mayTell = mayTell || HasPart(*part, IsComputed);
    }
    if (found.empty()) return false;
    // A key that changes mostly tells more than one that is always the same, and a field always has a number.
    static_cast<KeyComparison&>(keyed) = *std::ranges::min_element(
        found, {}, [&](const KeyComparison& one) { return std::pair(isLiteral(one), !one.HasField()); });
    std::erase_if(keyed.others, [&](const KeyComparison& other) { return other.key == keyed.key; });
    const auto field = std::ranges::find_if(found, &KeyComparison::HasField);
    if (!keyed.HasField() && field != found.end()) keyed.instead = *field;
    const auto isOfMember = [&](const RuleNode& node) { return HangsOn(rule_.steps, node.step, keyed.steps[0]); };
    for (const RuleNode* const part : parts) {
        if (HasPart(*part, [&](const RuleNode& node) { return &node == keyed.key; })) break;
        if (UsesValuesOnly(*part) && !HasPart(*part, isOfMember)) keyed.guards.push_back(part);
    }
    return true;
}

/// What a call asks of the members of its series.
KeyedCondition KeyPlan::ConditionOf(const RuleNode& call) const {
    KeyedCondition keyed;
    const RuleNode& source = call.operands[0];
    if (call.code == Opcode::Unique && source.kind == NodeKind::Reference) {
        keyed.member = keyed.key = &source;
        return keyed;
    }
    if (call.code == Opcode::Lookup || call.code == Opcode::Extract) {
        if (call.operandCount != 2 || source.kind != NodeKind::Reference) return keyed;
        keyed.member = &source;
        keyed.condition = &call.operands[1];
        return keyed;
    }
    if (rule_.series[call.series].givesEach) return keyed;
    if (call.code == Opcode::MemberOp) {
        const RuleNode* list = &call.operands[1];
        if (list->code == Opcode::Unique) list = list->operands;
        if (list->code == Opcode::Extract) {
            keyed.selected = &list->operands[1];
            list = list->operands;
        }
        keyed.member = keyed.key = list;
        keyed.wanted = &source;
    }
    if (call.code == Opcode::Or) keyed.member = keyed.condition = &source;
    static constexpr Opcode kFolds[] = {Opcode::Count, Opcode::Sum, Opcode::MaxOp, Opcode::MinOp, Opcode::SeriesToText};
    const bool mayFold = std::ranges::find(kFolds, call.code) != std::end(kFolds) && source.kind == NodeKind::If;
    if (!mayFold) return keyed;
    const RuleNode& other = source.operands[2];
    const bool isZero = other.kind == NodeKind::Literal && other.literal->value.kind == Value::Kind::Number &&
                        other.literal->value.number.decimal.IsZero();
    if (other.kind != NodeKind::Nothing && !(isZero && call.code == Opcode::Sum)) return keyed;
    keyed.member = &source.operands[1];
    keyed.condition = &source.operands[0];
    return keyed;
}

/// Whether the key of a search is a field of the innermost members.
bool KeyPlan::HasFieldAsKey(const KeyedCondition& search) const {
    if (!search.HasField()) return false;
    const RuleStep& key = rule_.steps[search.key->step];
    return key.field.row != kNoType && !key.field.IsAround() && key.pick == Pick::Every &&
           RowOfField(rule_.steps, search.key->step) == search.steps.back();
}

/// Whether what is wanted is one of the same rows, which lie in one object.
bool KeyPlan::AreFieldsOfRows(const KeyedCondition& search) const {
    const RuleStep &row = rule_.steps[search.steps[0]], &key = rule_.steps[search.key->step],
                   &member = rule_.steps[search.member->step];
    return search.steps.size() == 1 && row.relation == Relation::Component && !row.seesInvalid &&
           member.field.row == key.field.row && !member.field.IsAround() && member.pick == Pick::Every &&
           RowOfField(rule_.steps, search.member->step) == RowOfField(rule_.steps, search.key->step);
}

void KeyPlan::Find() {
    for (RuleNode& node : rule_.nodes) {
        if (node.operandCount == 0) continue;
        KeyedCondition keyed = ConditionOf(node);
        if (!keyed.member) continue;
        bool areNested = true;
        for (const RuleSeries::Member& member : rule_.series[node.series].members) {
            if (!rule_.steps[member.step].Ranges()) continue;
            areNested = areNested && rule_.steps[member.step].beside == RuleStep::kNone &&
                        (keyed.steps.empty() || HangsOn(rule_.steps, member.step, keyed.steps.back()));
            keyed.steps.push_back(member.step);
        }
        if (keyed.steps.empty() || !areNested) continue;
        if (node.code == Opcode::MemberOp) {
            if (!IsKey(*keyed.key, keyed.steps[0]) || !IsWanted(*keyed.wanted, keyed.steps[0])) continue;
            // What is computed may have something to tell about each member.
            if (keyed.selected && (HasPart(*keyed.selected, IsComputed) || !UsesValuesOnly(*keyed.selected))) continue;
        } else if (const RuleNode* const condition = keyed.condition) {
            const bool isSearch = node.code == Opcode::Lookup || node.code == Opcode::Extract;
            if (CallsMaps(*condition)) continue;                  // they may come by the same search
            if (!FindKey(*condition, isSearch, keyed)) continue;  // totals for a literal last
            keyed.isAll = isSearch && condition->code == Opcode::EqOp && HasFieldAsKey(keyed) &&
                          std::ranges::count(rule_.nodes, keyed.key->step, &RuleNode::step) == 1;
            keyed.isOfRows = keyed.isAll && AreFieldsOfRows(keyed);
        } else {
            keyed.isOfRows = IsKey(*keyed.key, keyed.steps[0]) && HasFieldAsKey(keyed) && AreFieldsOfRows(keyed);
        }
        node.keyed = &rule_.keyed.emplace_back(std::move(keyed));
    }
}

}  // namespace

void FindKeys(Rule& rule, const TextState& texts, const ById<TypeId, TypeForm>& forms) {
    KeyPlan(rule, texts, forms).Find();
}

}  // namespace weft::engine
