/*
 * Turns the names in a rule into steps from a card down to one object. ReadPath splits the
 * parser's record into names and the operators before them; ResolveReference finds the card by the
 * first name and feeds the rest, outermost first, to a ReferenceResolver. Types are marked as used
 * along the way, so a path that fails at a later name has already changed the compilation.
 */
#include "design/compiler/model/object_references.h"

#include <utility>

#include "design/compiler/model/type_names.h"
#include "design/compiler/model/types.h"

namespace weft::compiler {
namespace {

// Keeps steps_ and type_ in line: when a step to a type is pushed, type_ moves to that type and
// the former one goes to before_. The extra step for InOp leads to no type and is followed at once
// by Add.
class ReferenceResolver {
  public:
    ReferenceResolver(Compilation& c, CardId card) : c_(c), tree_(*c.cards[card].tree), steps_{ObjectStep::To(card)} {
        CompiledCard& entry = c.cards[card];
        entry.record.flags.Clear(CardFlag::Unreferenced);
        type_ = entry.record.type;
        c.types[type_].isUsed = true;
    }

    /// The object that the rule fills, as a path of components and partitions.
    void AddNode(const ObjectNode& node) {
        // The root stands for the card, which the constructor has already put in steps_. Recursing
        // before adding makes the outermost type the first step.
        if (!node.parent) return;
        AddNode(*node.parent);
        Add(node.type);
    }

    bool AddPart(const PathPart& part) {
        const std::optional<IndexedName> indexed = SplitIndex(part.name);
        if (!indexed || !AddName(part.relation, indexed->name)) return false;
        Pick(indexed->step);
        return true;
    }
    // The index replaces the last step but keeps its number, so Pick has to come after the step it
    // belongs to.
    void Pick(ObjectStep index) {
        index.number = steps_.back().number;
        steps_.back() = index;
    }

    std::vector<ObjectStep> Steps() const { return steps_; }
    TypeId Type() const { return type_; }

  private:
    bool AddName(Opcode relation, const std::string& name) {
        const std::u16string wide = ToUtf16(name);
        const uint16_t source = c_.types[type_].source;
        switch (relation) {
            case Opcode::StructureComponent: {
                const std::optional<size_t> component = FindComponent(c_, type_, name);
                return component && Add(c_.components[c_.types[type_].record.group.firstComponent + *component].type);
            }
            case Opcode::Partition:
                return Add(FindSubtype(c_, type_, name));
            case Opcode::Comment: {
                if (const TypeId comment = FindComment(c_, type_, name); comment != kNoType) return Add(comment);
                // before_ is the object around the current one, so a comment that the object
                // itself lacks may still be found there. If neither has it, Add turns kNoType into
                // false.
                return Add(FindComment(c_, before_, name));
            }
            case Opcode::AbrevStructureComponent: {
                const std::vector<uint16_t> route = tree_.Route(source, wide);
                for (const uint16_t next : route) AddSource(next);
                return !route.empty();
            }
            case Opcode::InOp: {
                const uint16_t inside = TestINFuncEx(tree_.handle, wide.c_str(), source);
                if (inside == 0) return Add(FindComment(c_, type_, name));
                const TypeId type = CompileType(c_, tree_, inside);
                if (IsComponent(c_, type_, type)) steps_.push_back({0});  // else it would mean just the component
                return Add(type);
            }
            default:
                return false;
        }
    }

    bool Add(TypeId type) {
        if (type == kNoType) return false;
        c_.types[type].isUsed = true;
        steps_.push_back(ObjectStep::To(type));
        before_ = std::exchange(type_, type);
        return true;
    }
    void AddSource(uint16_t source) {
        AddStep(c_, steps_, type_, tree_, source);
        before_ = std::exchange(type_, steps_.back().Type());
    }

    Compilation& c_;
    SourceTree& tree_;
    std::vector<ObjectStep> steps_;
    TypeId type_{};    ///< the object reached so far
    TypeId before_{};  ///< ... and the one around it
};

}  // namespace

std::vector<PathPart> ReadPath(ByteView parsed) {
    std::vector<PathPart> path;
    // The first name has no operator before it, and ResolveReference ignores its relation. The
    // records A, Partition, B give {StructureComponent, A} and {Partition, B}.
    Opcode relation = Opcode::StructureComponent;
    for (RuleReader reader(parsed); const auto record = reader.Next();) {
        if (record->Is(Opcode::TypeName)) {
            path.push_back({relation, WideRuleText(record->data)});
        } else {
            relation = static_cast<Opcode>(record->code);
        }
    }
    return path;
}

std::vector<ObjectStep> ResolveReference(Compilation& c, const RuleObject& object, const std::vector<PathPart>& path) {
    if (path.empty()) throw CompileError{kCompileBadReference};
    const std::optional<IndexedName> first = SplitIndex(path.front().name);
    const bool isItself = first && first->name == "$";
    std::optional<CardId> card;
    // "$" needs a known node: without one, card stays empty and the name is rejected like that of
    // an unknown card.
    if (isItself && object.node) card = object.card;
    if (!isItself && first) card = FindCard(c, object.map, first->name);
    if (!card || c.cards[*card].record.type == kNoType)
        throw CompileError{kCompileBadReference, {}, UnknownName{path.front().name}};

    ReferenceResolver resolver(c, *card);
    if (isItself) resolver.AddNode(*object.node);
    resolver.Pick(first->step);
    for (size_t i = 1; i < path.size(); ++i) {
        // Taken before AddPart moves on, so that the error carries the type in which the name was
        // looked for.
        const TypeId around = resolver.Type();
        if (!resolver.AddPart(path[i])) throw CompileError{kCompileBadReference, {}, UnknownName{path[i].name, around}};
    }
    return resolver.Steps();
}

}  // namespace weft::compiler
