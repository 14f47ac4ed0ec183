// Rules of components: the type tree has them parsed, with its own types.

#include "design/compiler/model/rule_records.h"
#include "design/compiler/model/target_texts.h"
#include "design/compiler/model/types.h"

namespace weft::compiler {
namespace {

// Rewrites one parsed rule, record by record, into the form of the compiled map: type numbers of
// the tree become those of the compilation, and texts are coded for the target. Only one rule goes
// through an instance, as out_ gathers its records. Damage gives nullopt, and the caller turns
// that into an error.
class ComponentRuleCompiler {
  public:
    ComponentRuleCompiler(Compilation& c, SourceTree& tree) : c_(c), tree_(tree) {}

    std::optional<std::vector<uint8_t>> Compile(ByteView parsed) {
        const std::optional<RuleBody> body = OpenRule(parsed);
        if (!body) return std::nullopt;
        const size_t frame = out_.Begin(Opcode::StartOfRule);
        // The tree's file may be damaged.
        for (RuleReader expressions(body->code); !expressions.AtEnd();) {
            // This pass goes over the whole code before Add sees a record, so an expression that
            // cannot be skipped ends the rule before types are compiled for it or a card's flag is
            // cleared.
            if (!expressions.SkipExpression()) return std::nullopt;
        }
        RuleReader reader(body->code);
        while (const auto record = reader.Next()) {
            if (!Add(*record, reader)) return std::nullopt;
        }
        out_.End(frame);
        // The loop ends both at the end of the code and at damage, so the reader must be asked
        // which it was.
        return reader.Damaged() ? std::nullopt : out_.Take();
    }

  private:
    bool Add(const RuleRecord& record, const RuleReader& rest) {
        const auto opcode = static_cast<Opcode>(record.code);
        switch (opcode) {
            case Opcode::TypeName: {
                auto steps = ReadObjectSteps(record.data);
                if (!steps) return false;
                // Each step of a path holds a type number of its own. A path of three steps goes
                // through Use three times.
                for (ObjectStep& step : *steps) step.SetType(Use(step.number));
                out_.AddObject(*steps);
                return true;
            }
            case Opcode::Type:
            case Opcode::ComponentOp: {
                const std::optional<uint16_t> type = ReadLe16(record.data, 0);
                // The data is too short to hold a type number.
                if (!type) return false;
                const auto word = static_cast<uint16_t>(Use(*type));
                out_.AddWords(opcode, {&word, 1});
                return true;
            }
            case Opcode::StringLiteral:
                AddStringLiteral(c_, out_, WideRuleText(record.data));
                return true;
            case Opcode::LiteralSeries:
                AddLiteralSeries(c_, out_, WideRuleText(record.data));
                return true;
            case Opcode::ExternalFunc:
                out_.AddText(opcode, ToUtf8(WideRuleText(record.data)));
                return true;
            case Opcode::Constant:
            case Opcode::DollarName:
            case Opcode::FloatConstant:
                out_.Add(opcode, record.data);
                return true;
            case Opcode::DbQueryOp:
            case Opcode::DbLookupOp:
                // The reader already stands behind this record, so the call can look at what
                // follows it. It is passed as const, and the loop in Compile still goes through
                // the records that follow.
                AddDatabaseCall(c_, out_, opcode, rest);
                return true;
            case Opcode::GetAndSet:
                tree_.usesGetAndSet = true;
                [[fallthrough]];
            default:
                // Only the code is written here; data that the record may have is not carried
                // over.
                out_.Add(opcode);
                return true;
        }
    }

    /// The tree's rules count its types from 0.
    TypeId Use(uint16_t type) {
        // The types are those of the card that is being compiled.
        CardRecord& card = c_.cards.back().record;
        // A rule that uses a type makes its input card a referenced one. The card must already be
        // the last in the table when its types are compiled.
        if (card.IsInput()) card.flags.Clear(CardFlag::Unreferenced);
        // Type 4 of a rule is type 5 of the tree.
        return CompileUsedType(c_, tree_, static_cast<uint16_t>(type + 1));
    }

    Compilation& c_;
    SourceTree& tree_;
    RuleWriter out_;
};

}  // namespace

// Lets a rule through only if each of its records is of a listed kind; a single other operator or
// function refuses the whole rule. A rule that cannot be opened is refused too.
bool RunsOnAppliance(ByteView parsedRule, const Component& component) {
    // The tree's rules count its types from 0.
    const auto componentType = static_cast<uint16_t>(component.type - 1);
    const std::optional<RuleBody> body = OpenRule(parsedRule);
    if (!body) return false;
    // With this start, a rule that begins with a type name is refused, as neither a DollarName nor
    // an EqOp precedes it.
    Opcode previous = Opcode::StartOfRule;
    for (RuleReader reader(body->code); const auto record = reader.Next();) {
        const auto opcode = static_cast<Opcode>(record->code);
        switch (opcode) {
            case Opcode::StringLiteral:
            case Opcode::Constant:
            case Opcode::FloatConstant:
            case Opcode::EqOp:
            case Opcode::LeOp:
            case Opcode::DollarName:
                break;
            case Opcode::TypeName: {
                const bool isComponent =
                    record->data.size() == sizeof(uint16_t) && LoadLe16(record->data.data()) == componentType;
                // A type name may follow a DollarName, whatever its path. Behind an EqOp it must
                // be a path of one step to the component itself: for component type 5 the record
                // holds just the number 4.
                if (previous != Opcode::DollarName && !(previous == Opcode::EqOp && isComponent)) return false;
                break;
            }
            default:
                return false;
        }
        previous = opcode;
    }
    return true;
}

// Gives the id of the component's rule in Pool::Rules, or 0 for no rule. The position is the
// component's index in its group, from 0, by which the tree finds the parsed form.
uint16_t CompileComponentRule(Compilation& c, const CompiledType& group, size_t position, const Component& component) {
    if (component.rule.empty()) return 0;
    SourceTree& tree = *group.tree;
    // This must not return: the code below reads the rule without another check.
    const auto fail = [&]() { FailType(tree, group.source, kCompileBadRule, component.name + u" " + component.rule); };
    const std::vector<uint8_t> parsed = tree.ParsedRule(group.source, position);
    // There is a rule text but no parsed form of it, so the rule cannot be compiled.
    if (parsed.empty()) fail();
    // The appliance does without a rule that it cannot run. The component stays in the group, and
    // the compilation goes on.
    if (c.platformNumber == kAppliancePlatform && !RunsOnAppliance(parsed, component)) return 0;
    try {
        const auto rule = ComponentRuleCompiler(c, tree).Compile(parsed);
        if (!rule) fail();
        return c.Intern(Pool::Rules, ByteView(*rule));
    } catch (const UnknownCharset&) {
        throw CompileError{kCompileBadTree, ToUtf16(tree.file)};
    }
}

}  // namespace weft::compiler
