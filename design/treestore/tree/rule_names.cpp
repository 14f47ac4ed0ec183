/*
 * Turns the names in parsed rule code into type numbers while writing the rule anew, record by
 * record. Resolve sends a path through Split and ResolvePath, which goes from the outermost part
 * inwards; FindPart chooses the search by the mark between two parts, and the type found becomes
 * the context of the next. The first failure stays in failure_ and decides at the end whether the
 * rule or just its found types are returned. names_ and failure_ are not cleared, so a resolver
 * serves one rule.
 */
#include "design/treestore/tree/rule_names.h"

#include <algorithm>
#include <charconv>

#include "design/treestore/tree/component_paths.h"
#include "design/treestore/tree/reach.h"
#include "host/texts.h"

namespace weft::treestore {

namespace {

// The marks between two parts, which are also the relations that FindPart tells apart. kPartition
// merely stands for the two characters "<>": a lone '>' does not split a path.
constexpr char16_t kIn = u'\x01', kComponent = u':', kPartition = u'>', kComment = u'@';
constexpr std::u16string_view kPartitionMark = u"<>";
// kAnyDepth is used as a set of characters, so a part of several dots means the same as a single
// one.
constexpr std::string_view kItself = "$", kAnyDepth = ".", kLast = "LAST";

/// Takes "[2]" or "[LAST]" off the end of a name.
void TakeIndex(std::string& name, ObjectStep& step) {
    // "ITEM[12]" gives open 4 and close 7, so the index is the two characters from 5 on and the
    // name shrinks to "ITEM". Without a closing bracket the index runs to the end of the name.
    const size_t open = name.find('[');
    if (open == name.npos) return;
    const size_t close = std::min(name.find(']', open), name.size());
    const std::string_view index = std::string_view(name).substr(open + 1, close - open - 1);
    uint16_t number = 0;
    // Without digits, or with a value above 16 bits, number stays 0; unless the index is LAST, the
    // step is then Numbered with occurrence 0.
    std::from_chars(index.data(), index.data() + index.size(), number);
    if (EqualFolded(index, kLast)) {
        step.pick = Pick::Last;
    } else if (number == 1) {
        step.pick = Pick::First;
    } else {
        step.pick = Pick::Numbered;
        step.occurrence = number;
    }
    name.resize(open);
}

}  // namespace

std::vector<uint8_t> RuleNameResolver::Resolve(ByteView parsed) {
    const std::optional<RuleBody> body = OpenRule(parsed);
    if (!body) return {};
    RuleWriter code;
    std::vector<ObjectStep> found;
    std::optional<uint16_t> partitioned;  // the next name is one of its partitions
    bool namesPartitioned = false;        // the next name is what PARTITION asks about
    const size_t frame = code.Begin(Opcode::StartOfRule);
    RuleReader reader(body->code);
    while (auto record = reader.Next()) {
        const Opcode opcode = static_cast<Opcode>(record->code);
        const std::optional<RuleRecord> next = reader.Peek();
        const bool beforeName = next && next->Is(Opcode::TypeName);
        if (opcode == Opcode::FloatConstant) {
            code.AddText(opcode, ToUtf8(WideRuleText(record->data)));
        } else if ((opcode == Opcode::Index || opcode == Opcode::Count) && beforeName &&
                   WideRuleText(next->data) == u"$") {
            // Takes the "$" out of the input; left there, it would be resolved as a path and
            // written as an object of its own.
            reader.Next();
            code.AddComponentQuestion(opcode == Opcode::Index ? ComponentQuestion::Index : ComponentQuestion::Count);
        } else if (opcode == Opcode::ComponentOp && beforeName) {
            const std::u16string path = WideRuleText(reader.Next()->data);
            const std::optional<uint16_t> type = FindComponentAnywhere(path);
            // After a failure the word 0 just fills the place, as the code written so far is
            // dropped below.
            if (!type) Fail(NameError::Unknown, path, 0, path.size());
            const uint16_t word = type.value_or(0);
            code.AddWords(opcode, {&word, 1});
            if (type) names_.push_back({ToUtf8(path), *type});
        } else if (opcode == Opcode::TypeName) {
            const std::u16string path = WideRuleText(record->data);
            if (partitioned) {
                // The second name behind PARTITION is looked up among the partitions of the first
                // and written as a bare Type record. If the first was not found, partitioned is
                // unset and the name takes the ordinary way through ResolvePath.
                const Found partition = FindPart(ToUtf8(path), kPartition, partitioned, false);
                if (partition.types.empty()) Fail(partition.error, path, 0, path.size());
                const uint16_t word = partition.types.empty() ? uint16_t{0} : partition.types.back();
                code.AddWords(Opcode::Type, {&word, 1});
                if (!partition.types.empty()) names_.push_back({ToUtf8(path), word});
                partitioned.reset();
                continue;
            }
            const std::vector<ObjectStep> steps = ResolvePath(path);
            found.insert(found.end(), steps.begin(), steps.end());
            if (!steps.empty()) code.AddObject(steps);
            if (namesPartitioned && !steps.empty()) partitioned = steps.back().number;
            namesPartitioned = false;
        } else {
            if (opcode == Opcode::PartitionOp) namesPartitioned = true;
            code.Add(opcode, record->data);
        }
    }
    code.End(frame);
    if (!Ok()) {
        // Nothing to run; what was found stays, so that a type that goes is looked for here too.
        code = {};
        // This object stands without a StartOfRule frame, and StoredRule::IsComplete accepts
        // framed code only.
        if (!found.empty()) code.AddObject(found);
    }
    std::optional<std::vector<uint8_t>> result = code.Take();
    if (!result) throw TreeRefusal{};
    return std::move(*result);
}

// The loop runs one past the last character, so that the last part is closed too, with relation 0:
// "A<>B" gives {0, 1, '>'} and {3, 4, 0}. An empty path gives one empty part.
std::vector<RuleNameResolver::Part> RuleNameResolver::Split(std::u16string_view path) {
    std::vector<Part> parts;
    size_t begin = 0;
    for (size_t at = 0; at <= path.size(); ++at) {
        const bool isEnd = at == path.size();
        const bool isPartition = path.substr(at).starts_with(kPartitionMark);
        if (!isEnd && !isPartition && path[at] != kComponent && path[at] != kIn && path[at] != kComment) continue;
        parts.push_back({begin, at, isEnd ? u'\0' : isPartition ? kPartition : path[at]});
        if (isPartition) ++at;
        begin = at + 1;
    }
    return parts;
}

/// The outermost part stands last.
std::vector<ObjectStep> RuleNameResolver::ResolvePath(std::u16string_view path) {
    // Reversed, the path runs from the outside in, which is also the order of the steps. For
    // "B[2]:A", A is looked up in the rule's group and B among the components of A; the steps are
    // A, then B with occurrence 2.
    std::vector<Part> parts = Split(path);
    std::reverse(parts.begin(), parts.end());
    std::vector<ObjectStep> steps;
    bool atAnyDepth = false;
    for (const Part& part : parts) {
        std::string name = ToUtf8(path.substr(part.begin, part.end - part.begin));
        std::optional<uint16_t> context;
        if (!steps.empty()) context = steps.back().number;
        // Dots give no step of their own. They make the next part a search at any depth below the
        // context, so a type must have been found before them.
        if (!name.empty() && name.find_first_not_of(kAnyDepth) == name.npos) {
            if (!context) {
                Fail(NameError::NoContext, path, part.begin, part.end);
                return {};
            }
            atAnyDepth = true;
            continue;
        }
        ObjectStep step;
        // The index comes off before the lookup, so that the search and names_ get the bare name.
        TakeIndex(name, step);
        const Found found = FindPart(name, part.relation, context, atAnyDepth);
        if (found.types.empty()) {
            Fail(found.error, path, part.begin, part.end);
            return {};
        }
        // A search at any depth can return types on the way as well; they become plain steps, and
        // the index goes to the last one, which the path names.
        for (uint16_t type : found.types) steps.push_back({type});
        step.number = found.types.back();
        steps.back() = step;
        if (name != kItself) names_.push_back({name, step.number});
        atAnyDepth = false;
    }
    return steps;
}

// An empty list of types comes with an error other than None. Fail needs that, because Ok() tests
// nothing but the error.
RuleNameResolver::Found RuleNameResolver::FindPart(std::string_view name, char16_t relation,
                                                   std::optional<uint16_t> context, bool atAnyDepth) const {
    if (!context) return FindFirst(name);
    std::optional<uint16_t> type;
    if (atAnyDepth) {
        const std::optional<Route> route = FindOnlyRoute(tree_, *context, name);
        if (!route) return {NameError::NoRoute};
        Found found;
        // The route's first type is left out, as ResolvePath already has the context as its last
        // step. A partition is preceded by its parent, unless that is the context itself.
        found.types.assign(route->types.begin() + (route->types.empty() ? 0 : 1), route->types.end());
        const uint16_t parent = tree_.ParentOf(route->target);
        if (route->isPartition && parent != *context) found.types.push_back(parent);
        found.types.push_back(route->target);
        return found;
    }
    if (relation == kIn) {
        type = FindWithin(*context, name);
    } else if (relation == kPartition) {
        for (uint16_t child : tree_.ChildrenOf(*context)) {
            if (tree_.Name(child) == name) type = child;
        }
    } else if (relation == kComment) {
        const GroupRecord* group = tree_.GroupOf(*context);
        const bool isType = group && tree_.types[*context].marks.Has(TypeMark::CommentIsType);
        // The comment is compared as a type only under CommentIsType; without that mark its number
        // must not be taken for one.
        if (isType && RelativeName(tree_, *context, group->comment) == name) type = group->comment;
    } else {
        type = FindComponentByName(tree_, *context, name);
    }
    if (!type) return {NameError::Unknown};
    return {NameError::None, {*type}};
}

// "$" denotes nothing when the component is a text or position_ lies behind the last one.
RuleNameResolver::Found RuleNameResolver::FindFirst(std::string_view name) const {
    std::optional<uint16_t> type;
    if (name == kItself) {
        const std::vector<uint16_t> components = tree_.ComponentsOf(group_);
        if (position_ < components.size() && !tree_.components[components[position_]].IsText()) {
            type = tree_.components[components[position_]].type;
        }
    } else {
        type = FindComponentByName(tree_, group_, name);
    }
    if (!type || !tree_.Type(*type)) return {NameError::Unknown};
    return {NameError::None, {*type}};
}

// Returns the first match, depth first, so unlike the search behind "." it accepts a name that
// several ways lead to.
std::optional<uint16_t> RuleNameResolver::FindWithin(uint16_t context, std::string_view name) const {
    std::vector<bool> visited(tree_.types.Size());
    std::vector<uint16_t> left = {context};
    while (!left.empty()) {
        const uint16_t type = left.back();
        left.pop_back();
        // A type can be reached more than once; without visited, one that contains itself would
        // keep the loop running forever.
        if (!tree_.Type(type) || visited[type]) continue;
        visited[type] = true;
        std::vector<uint16_t> inside = TypesInside(type);
        if (!tree_.types[type].IsPartitioned()) {
            if (auto found = FindComponentByName(tree_, type, name)) return found;
        }
        // Pushed in reverse, so that the first inner type is popped first and searched to the
        // bottom before the next.
        left.insert(left.end(), inside.rbegin(), inside.rend());
    }
    return std::nullopt;
}

// Marks what can occur below the group, then returns the first marked candidate in the order of
// FindByFullName. The order of the walk does not matter.
std::optional<uint16_t> RuleNameResolver::FindComponentAnywhere(std::u16string_view path) const {
    const std::vector<uint16_t> candidates = FindByFullName(tree_, ToUtf8(path));
    if (candidates.empty()) return std::nullopt;
    // A component also counts as the types around its own that its name tells.
    std::vector<bool> canOccur(tree_.types.Size()), visited(tree_.types.Size());
    std::vector<uint16_t> left = {group_};
    while (!left.empty()) {
        const uint16_t type = left.back();
        left.pop_back();
        if (!tree_.Type(type) || visited[type]) continue;
        visited[type] = true;
        for (uint16_t number : tree_.ComponentsOf(type)) {
            const ComponentRecord& component = tree_.components[number];
            if (component.IsText()) continue;
            std::vector<uint16_t> chain = tree_.ChainOf(component.type);
            // With level 2 the first two types of the chain are marked and those behind them are
            // not. The minimum keeps resize from filling up a shorter chain with zeros, which
            // would mark type 0.
            chain.resize(std::min<size_t>(chain.size(), component.level));
            for (uint16_t around : chain) canOccur[around] = true;
            left.push_back(component.type);
        }
    }
    for (uint16_t type : candidates) {
        if (canOccur[type]) return type;
    }
    return std::nullopt;
}

std::vector<uint16_t> RuleNameResolver::TypesInside(uint16_t type) const {
    if (tree_.types[type].IsPartitioned()) return tree_.ChildrenOf(type);
    std::vector<uint16_t> inside;
    for (uint16_t number : tree_.ComponentsOf(type)) {
        if (!tree_.components[number].IsText()) inside.push_back(tree_.components[number].type);
    }
    return inside;
}

void RuleNameResolver::Fail(NameError error, std::u16string_view path, size_t begin, size_t end) {
    if (Ok()) failure_ = {error, std::u16string(path), begin, end};
}

}  // namespace weft::treestore
