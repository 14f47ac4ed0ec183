/*
 * Finds the first reference in a rule that gives several values which also reach the rule's
 * result. SeriesSearch goes through the expression once with a single RuleReader: Find takes a
 * record and then its operands, searching those whose values pass through and skipping the rest.
 * At a reference it walks from the card inwards and asks MostInside how often each step can be
 * there.
 */
#include "design/mapcheck/several_values.h"

#include <algorithm>

namespace weft::mapcheck {
namespace {

using compiler::PathPart;

/// Functions that give something for each of their first argument's objects, or for some of them.
constexpr Opcode kSelections[] = {Opcode::Extract,  Opcode::Unique, Opcode::SortUp,
                                  Opcode::SortDown, Opcode::Index,  Opcode::IndexAbs};

class SeriesSearch {
  public:
    SeriesSearch(const CheckedRule& rule, const std::set<CardId>& singles)
        : rule_(rule), c_(rule.compilation), singles_(singles) {}

    /// In the next operand; the reader goes behind it.
    std::optional<SeveralValues> Find(RuleReader& in) {
        const std::optional<RuleRecord> record = in.Next();
        if (!record) return std::nullopt;
        if (record->Is(Opcode::Type)) return FindInReference(*record);
        std::optional<SeveralValues> found;
        // Goes on after a find, because whoever called Find reads its own next operand from the
        // same reader, which must stand behind this whole expression.
        for (unsigned i = 0; i < OperandCount(record->code); ++i) {
            // A condition chooses a value, but is none.
            const bool isValue = !record->Is(Opcode::If) || i != 0;
            if (found || !isValue || !PassesOn(*record, i)) {
                in.SkipExpression();
            } else {
                found = Find(in);
            }
        }
        // The [1] proposed at the reference would pick before this function selects, so it gives
        // way. The outermost selection decides: Extract around Unique ends with LOOKUP, SortUp
        // around Extract with nothing.
        if (found && IsSelection(*record))
            found->onlyOne = record->Is(Opcode::Extract) ? u"LOOKUP in place of EXTRACT" : u"";
        return found;
    }

  private:
    static bool IsSelection(const RuleRecord& function) {
        return std::ranges::any_of(kSelections, [&function](Opcode code) { return function.Is(code); });
    }
    /// Whether the function has a value for each that the operand has.
    static bool PassesOn(const RuleRecord& function, unsigned operand) {
        const OpcodeInfo* info = FindOpcode(function.code);
        if (IsSelection(function)) return operand == 0;
        return info && info->family != OpcodeFamily::Series && info->reach != Reach::Series;
    }

    std::optional<SeveralValues> FindInReference(const RuleRecord& record) {
        std::vector<PathPart> path = compiler::ReadPath(record.data);
        std::vector<ObjectStep> steps;
        try {
            steps = compiler::ResolveReference(c_, rule_.target, path);
        } catch (const compiler::CompileError&) {
            return std::nullopt;
        }
        TypeId around = c_.cards[steps.front().Card()].record.type;
        for (size_t i = 1; i < steps.size(); ++i) {
            const ObjectStep& step = steps[i];
            // Only the step right inside the card is excused; a repeating one further in still
            // makes several values.
            const bool isSingle = i == 1 && singles_.contains(steps.front().Card());
            // Every maximum but 1 counts, also the 0 that stands for any number.
            if (!isSingle && step.pick == Pick::Every && MostInside(c_, around, step.Type()) != 1) {
                SeveralValues found = {record, ReferenceText(path), {}};
                // Only with as many names as steps does path[i] stand for steps[i] and can take
                // the index.
                if (steps.size() == path.size()) {
                    path[i].name += u"[1]";
                    found.onlyOne = ReferenceText(path);
                }
                return found;
            }
            around = step.Type();
        }
        return std::nullopt;
    }

    const CheckedRule& rule_;
    compiler::Compilation& c_;
    const std::set<CardId>& singles_;
};

}  // namespace

int32_t MostInside(const compiler::Compilation& c, TypeId around, TypeId type) {
    if (type == kNoType) return 0;
    const GroupFields& group = c.types[around].record.group;
    if (!c.types[around].Is(TypeClass::Group) || c.types[around].Is(TypeClass::Partitioned)) return 1;
    for (uint16_t i = 0; i < group.componentCount; ++i) {
        const ComponentRecord& component = c.components[size_t{group.firstComponent} + i];
        if (component.type == type) return component.maximum;
    }
    // A type that is no direct component counts as there once.
    return 1;
}

std::optional<SeveralValues> FindSeveralValues(const CheckedRule& rule, const std::set<CardId>& singles) {
    RuleReader in(rule.text.Value());
    return SeriesSearch(rule, singles).Find(in);
}

}  // namespace weft::mapcheck
