/*
 * Finds the object of an output card that a map rule fills and attaches the compiled rule to it.
 * CompileMapRule lets FindTarget walk the card's node tree, which grows along the named path.
 * MapRuleCompiler then rewrites the parsed rule record by record, and FindPartition may move the
 * result down to a single partition. Node trees and the marks on types and cards belong to the
 * shared Compilation, and they stay changed when a later step throws.
 */
#include "design/compiler/model/map_rules.h"

#include <algorithm>

#include "design/compiler/model/object_references.h"
#include "design/compiler/model/rule_records.h"
#include "design/compiler/model/target_texts.h"
#include "design/compiler/model/type_names.h"
#include "design/ruleparse/ruleparse.h"
#include "host/blocks.h"

namespace weft::compiler {
namespace {

std::vector<uint8_t> Parse(const std::u16string& text) {
    ParsedRule* parsed = nullptr;
    const int32_t result = ParseMapRule(text.c_str(), &parsed);
    // Adopted before the result is checked, so that the parser's block is released on the failing
    // path as well.
    const Block block = Block::Adopt(parsed);
    if (result != kRuleValid || !parsed) throw CompileError{kCompileBadRule};
    const auto code = RuleBytes(parsed);
    // Copied, because the block goes away when this function returns.
    return {code.begin(), code.end()};
}

// The result is a view into `parsed`, which has to outlive it. It is empty when the rule cannot be
// opened.
ByteView ValueOf(ByteView parsed) {
    const std::optional<RuleBody> body = OpenRule(parsed);
    return body ? MapRuleValue(body->code) : ByteView();
}

// -------------------------------------------------------------------------------------------------------- objects

/// Makes nodes for all that the object consists of.
void Expand(const Compilation& c, ObjectNode& node) {
    // Nodes that exist may already carry rules, so a second call leaves them alone.
    if (!node.children.empty()) return;
    // Once parts of the object are addressed, a NONE for the whole of it no longer holds and is
    // reset.
    if (node.rule == c.noneRule) node.rule = 0;
    const CompiledType& type = c.types[node.type];
    if (type.Is(TypeClass::Partitioned)) {
        for (TypeId part = type.record.firstSubtype; part != kNoType; part = c.types[part].record.nextSibling) {
            // Component 0 marks a partition. Components count from 1, and FindChild relies on this
            // to tell the two apart.
            node.Add(part, 0);
        }
        return;
    }
    const GroupFields& group = type.record.group;
    for (uint16_t i = 0; i < group.componentCount; ++i) {
        node.Add(c.components[size_t{group.firstComponent} + i].type, static_cast<uint16_t>(i + 1));
    }
}

/// The node for one occurrence of a component, which has at most `most` of them; 0: no limit. Those with a number stand
/// in their order before the one for all others.
ObjectNode& FindOccurrence(ObjectNode& node, uint16_t component, uint16_t occurrence, uint32_t most) {
    // With a known maximum the last occurrence has a plain number: if `most` is 5, [LAST] and [5]
    // share one node.
    const auto placeOf = [most](uint16_t number) {
        return number == ObjectNode::kBehindAll && most != 0 ? most : uint32_t{number};
    };
    // Sorts numbered occurrences first, then 0 for all others, then the last one. With nodes for
    // 1, 3 and 0, a new 2 goes before 3 and a new last one goes behind 0.
    const auto rank = [](uint16_t number) {
        constexpr int kOthers = ObjectNode::kBehindAll, kLast = kOthers + 1;
        return number == 0 ? kOthers : number == ObjectNode::kBehindAll ? kLast : int{number};
    };
    // This search has no end check. It relies on Expand having made a node for each component
    // before.
    size_t at = 0;
    while (node.children[at]->component != component) ++at;
    const TypeId type = node.children[at]->type;
    for (; at < node.children.size() && node.children[at]->component == component; ++at) {
        ObjectNode& child = *node.children[at];
        if (placeOf(child.occurrence) == placeOf(occurrence)) return child;
        if (rank(child.occurrence) > rank(occurrence)) break;
    }
    // Here `at` is either the first node of higher rank or the place behind the component's last
    // node, so inserting keeps the order.
    return node.Insert(at, type, component, occurrence);
}

/// [n] of an output object. Null for [0].
std::optional<uint16_t> OccurrenceOf(const ObjectStep& step, const ComponentRecord& component) {
    switch (step.pick) {
        case Pick::Every:
            return 0;
        case Pick::First:
            return 1;
        case Pick::Last:
            // A component that occurs once has the same first and last occurrence, so both get the
            // number 1.
            return component.maximum == 1 ? uint16_t{1} : ObjectNode::kBehindAll;
        default:
            return step.occurrence == 0 ? std::nullopt : std::optional(step.occurrence);
    }
}

// Returns null when the name cannot be split, does not exist in the node's type, does not fit the
// kind of node, or has the index 0. FindTarget turns that into an error.
ObjectNode* FindChild(const Compilation& c, ObjectNode& node, const PathPart& part) {
    const std::optional<IndexedName> indexed = SplitIndex(part.name);
    if (!indexed) return nullptr;
    // Has to come before both searches, which look only at existing children.
    Expand(c, node);
    if (part.relation == Opcode::Partition) {
        const TypeId type = FindSubtype(c, node.type, indexed->name);
        const auto found = std::ranges::find_if(
            node.children, [type](const auto& child) { return child->component == 0 && child->type == type; });
        return found == node.children.end() ? nullptr : found->get();
    }
    if (part.relation != Opcode::StructureComponent || !node.HasComponents()) return nullptr;
    const std::optional<size_t> position = FindComponent(c, node.type, indexed->name);
    if (!position) return nullptr;
    // The position counts from 0 within the group. With firstComponent 40 and position 2 the
    // record is number 42, while the node's component number below is 3.
    const ComponentRecord& component = c.components[c.types[node.type].record.group.firstComponent + *position];
    const std::optional<uint16_t> occurrence = OccurrenceOf(indexed->step, component);
    if (!occurrence) return nullptr;
    return &FindOccurrence(node, static_cast<uint16_t>(*position + 1), *occurrence, component.maximum);
}

}  // namespace

RuleTarget FindTarget(Compilation& c, uint16_t map, const std::u16string& name) {
    // The name is parsed as the value of a small rule, so names of targets follow the same syntax
    // as references within rules.
    const std::vector<uint8_t> parsed = Parse(u"= " + name);
    RuleReader reader(ValueOf(parsed));
    const auto record = reader.Next();
    if (!record || !record->Is(Opcode::Type)) throw CompileError{kCompileNoCard};
    const std::vector<PathPart> path = ReadPath(record->data);
    // The source text names the card last, but the path starts with it.
    const std::optional<CardId> card = path.empty() ? std::nullopt : FindCard(c, map, ToUtf8(path.front().name));
    // Only output cards can be filled. The error carries the card's name, or the whole text when
    // there is no path.
    if (!card || c.cards[*card].record.IsInput())
        throw CompileError{kCompileNoCard, {}, UnknownName{path.empty() ? name : path.front().name}};
    if (path.size() > kMaxLevels || c.cards[*card].record.type == kNoType) throw CompileError{kCompileNoObject};

    ObjectNode* node = &c.cards[*card].objects;
    for (size_t i = 1; i < path.size(); ++i) {
        ObjectNode* const child = FindChild(c, *node, path[i]);
        // The unknown part is reported together with the type in which it was looked up.
        if (!child) throw CompileError{kCompileNoObject, {}, UnknownName{path[i].name, node->type}};
        node = child;
    }
    return {*card, node};
}

namespace {

// ---------------------------------------------------------------------------------------------------------- values

class MapRuleCompiler {
  public:
    // Both arguments are kept as references. CompileMapRule passes a temporary object, which lives
    // just long enough because Compile is called in the same expression.
    MapRuleCompiler(Compilation& c, const RuleObject& object) : c_(c), object_(object) {}

    // Copies the records in their order, except where Add replaces one or takes further ones from
    // the reader. Damaged input and output that cannot be taken both end as kCompileBadReference.
    std::vector<uint8_t> Compile(ByteView value) {
        RuleReader reader(value);
        while (const auto record = reader.Next()) Add(*record, reader);
        const auto code = out_.Take();
        if (reader.Damaged() || !code) throw CompileError{kCompileBadReference};
        return *code;
    }

  private:
    void Add(const RuleRecord& record, RuleReader& rest) {
        const auto opcode = static_cast<Opcode>(record.code);
        switch (opcode) {
            case Opcode::Type:
                return AddReference(ReadPath(record.data));
            case Opcode::StringLiteral:
                return AddStringLiteral(c_, out_, WideRuleText(record.data));
            case Opcode::LiteralSeries:
                return AddLiteralSeries(c_, out_, WideRuleText(record.data));
            case Opcode::FloatConstant:
            case Opcode::ExternalFunc:
                return out_.AddText(opcode, ToUtf8(WideRuleText(record.data)));
            case Opcode::MapName: {
                // The name gives way to a map number. It is looked up relative to the source of
                // the map that the rule belongs to.
                const uint16_t map = c_.MapNumber(WideRuleText(record.data), c_.maps[object_.map].source);
                return out_.AddWords(opcode, {&map, 1});
            }
            case Opcode::DbQueryOp:
            case Opcode::DbLookupOp:
                // The call reads its operands from `rest` itself, so the loop in Compile goes on
                // behind them.
                return AddDatabaseCall(c_, out_, opcode, rest);
            case Opcode::Count:
            case Opcode::Index:
                if (!IsItself(rest)) return out_.Add(opcode);
                // COUNT($) and INDEX($) become one question without an operand, so the `$` has to
                // be swallowed here; otherwise AddReference would try to resolve it as an object.
                rest.Next();
                return out_.AddComponentQuestion(opcode == Opcode::Index ? ComponentQuestion::Index
                                                                         : ComponentQuestion::Count);
            case Opcode::MapParameter: {
                const auto operand = rest.Peek();
                // Set only when the operand is a plain reference. For a compound operand the mark
                // would stick to some reference inside it.
                isArgument_ = operand && operand->Is(Opcode::Type);
                return out_.Add(opcode);
            }
            case Opcode::PartitionOp:
                // The next reference is the first operand. AddReference then remembers its type
                // for the name that follows.
                isPartitioned_ = true;
                return out_.Add(opcode);
            case Opcode::GetAndSet:
                isChanged_ = true;
                return out_.Add(opcode);
            case Opcode::NumberToText: {
                const auto operand = rest.Peek();
                isWritten_ = operand && operand->Is(Opcode::Type);
                return out_.Add(opcode);
            }
            default:
                return out_.Add(opcode, record.data);
        }
    }

    static bool IsItself(const RuleReader& rest) {
        const auto operand = rest.Peek();
        if (!operand || !operand->Is(Opcode::Type)) return false;
        const std::vector<PathPart> path = ReadPath(operand->data);
        return path.size() == 1 && path.front().name == u"$";
    }

    void AddReference(const std::vector<PathPart>& path) {
        // Has to come first: the second operand of PARTITION is a name within a type and cannot be
        // resolved as an object.
        if (partitioned_ != kNoType) return AddPartition(path);
        const std::vector<ObjectStep> steps = ResolveReference(c_, object_, path);
        CompiledCard& card = c_.cards[steps.front().Card()];
        const TypeId type = TypeReached(c_, steps);
        // A called map asks for what it wants of its arguments itself.
        if (!std::exchange(isArgument_, false)) c_.types[type].isUsedWhole = true;
        // Each mark is cleared as it is read, so it applies to one reference only.
        if (std::exchange(isPartitioned_, false)) partitioned_ = type;
        if (std::exchange(isChanged_, false)) card.record.usesGetAndSet = 1;
        // The exchange stands first so that the mark is cleared for groups too, although only
        // items get the flag.
        if (std::exchange(isWritten_, false) && c_.types[type].record.IsItem()) {
            c_.types[type].record.item.flags.Set(ItemFlag::OwnLength);
        }
        out_.AddObject(steps);
    }

    /// The second operand of PARTITION: a partition of the first one's type.
    void AddPartition(const std::vector<PathPart>& path) {
        // Cleared at once, so that the next name is an ordinary reference again.
        TypeId type = std::exchange(partitioned_, kNoType);
        for (const PathPart& part : path) {
            // `type` moves down one level while `around` keeps the type that was searched, which
            // the error below reports.
            const TypeId around = std::exchange(type, FindSubtype(c_, type, ToUtf8(part.name)));
            if (type == kNoType) throw CompileError{kCompileBadReference, {}, UnknownName{part.name, around}};
            c_.types[type].isUsed = true;
        }
        const auto word = static_cast<uint16_t>(type);
        out_.AddWords(Opcode::Type, {&word, 1});
    }

    Compilation& c_;
    const RuleObject& object_;
    RuleWriter out_;
    // What the next reference is for.
    bool isArgument_ = false;     ///< a map gets it
    bool isPartitioned_ = false;  ///< PARTITION asks about it
    bool isChanged_ = false;      ///< GETANDSET changes it
    bool isWritten_ = false;      ///< NUMBERTOTEXT writes it as it stands in the data
    TypeId partitioned_{};        ///< the next name is one of this type's partitions
};

/// The expressions of which one gives the rule's value: those of IF and EITHER, else the rule itself.
std::vector<ByteView> ResultsOf(ByteView rule) {
    // Works through nested choices with a stack. IF(c, a, EITHER(b, d)) gives d, b, a: the order
    // is not that of the rule, but there is at least one result.
    std::vector<ByteView> results, left = {rule};
    while (!left.empty()) {
        const ByteView code = left.back();
        left.pop_back();
        RuleReader reader(code);
        const auto record = reader.Next();
        const bool isIf = record && record->Is(Opcode::If);
        if (!isIf && !(record && record->Is(Opcode::Either))) {
            results.push_back(code);
            continue;
        }
        // The condition of IF never becomes the value; behind it IF has two expressions, just like
        // EITHER.
        if (isIf) reader.SkipExpression();
        const size_t first = reader.Position();
        reader.SkipExpression();
        left.push_back(code.subspan(first, reader.Position() - first));
        left.push_back(code.subspan(reader.Position()));
    }
    return results;
}

/// The way from the partitioned type to the partition that the expression names; empty when it names none.
std::vector<TypeId> NamedPartition(const Compilation& c, TypeId type, ByteView expression) {
    std::vector<TypeId> path;
    RuleReader reader(expression);
    for (auto record = reader.Next(); record && path.empty(); record = reader.Next()) {
        const auto steps = record->Is(Opcode::TypeName) ? ReadObjectSteps(record->data) : std::nullopt;
        if (!steps) continue;
        // The first step is the card and is passed over. The path starts at the step with the
        // wanted type and takes all steps behind it.
        auto step = std::ranges::find(steps->begin() + 1, steps->end(), type, &ObjectStep::Type);
        for (; step != steps->end(); ++step) path.push_back(step->Type());
    }
    for (size_t i = 1; i < path.size(); ++i) {
        // A step that is not a subtype of the one before leads to a component, so the expression
        // does not name a partition of the object itself.
        if (c.types[path[i]].record.parent != path[i - 1]) return {};
    }
    return path;
}

/// Where the rule of a partitioned object belongs. When it copies an object of the same type whose partition it names,
/// only that partition can come of it.
ObjectNode& FindPartition(const Compilation& c, ObjectNode& object, ByteView rule) {
    if (!c.types[object.type].Is(TypeClass::Partitioned)) return object;
    for (RuleReader reader(rule); const auto record = reader.Next();) {
        // NONE or a called map anywhere in the rule leaves open what the result is, so the rule
        // stays on the whole object.
        if (record->Is(Opcode::None) || record->Is(Opcode::MapName)) return object;
    }
    const std::vector<ByteView> results = ResultsOf(rule);
    const std::vector<TypeId> path = NamedPartition(c, object.type, results.front());
    for (const ByteView result : results) {
        // All alternatives have to name the same partition; a single one that differs keeps the
        // rule where it is.
        if (NamedPartition(c, object.type, result) != path) return object;
    }
    ObjectNode* node = &object;
    // path[0] is the object's own type. An empty path or one with that type alone therefore ends
    // at the object itself.
    for (size_t i = 1; i < path.size(); ++i) {
        Expand(c, *node);
        const auto child = std::ranges::find(node->children, path[i], [](const auto& next) { return next->type; });
        if (child == node->children.end()) return object;
        node = child->get();
    }
    return *node;
}

}  // namespace

void CompileMapRule(Compilation& c, uint16_t map, const MapRule& rule) {
    try {
        const RuleTarget target = FindTarget(c, map, rule.object);
        const std::vector<uint8_t> parsed = Parse(rule.text);
        const std::vector<uint8_t> code = MapRuleCompiler(c, {map, target.card, target.node}).Compile(ValueOf(parsed));
        // Works on the compiled code, because NamedPartition looks for the resolved object steps
        // in it.
        ObjectNode& node = FindPartition(c, *target.node, code);
        // A further rule for the same node replaces the one before, together with its number.
        node.rule = c.Intern(Pool::Rules, ByteView(code));
        node.ruleNumber = rule.number;
    } catch (const CompileError& error) {
        // An error that already names its object goes on unchanged; the others get the text of the
        // rule here.
        if (!error.object.empty()) throw;
        throw CompileError{error.status, rule.object + rule.text, error.unknown};
    } catch (const UnknownCharset&) {
        throw CompileError{kCompileBadReference, rule.object + rule.text};
    }
}

}  // namespace weft::compiler
