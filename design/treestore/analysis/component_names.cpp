// What the names of components, and those in their rules, denote.

#include <algorithm>
#include <set>

#include "design/treestore/analysis/checks.h"
#include "design/treestore/tree/component_paths.h"
#include "design/treestore/tree/component_rules.h"
#include "design/treestore/tree/components.h"
#include "design/treestore/tree/stored_rule.h"
#include "formats/rule_code.h"

namespace weft::treestore {

namespace {

enum Message : uint32_t {
    kNameTask = 1301,
    kRuleTask = 1302,
    kNeitherNearNorInherited = 3000,
    kNotInGroup = 3129,
    kRuleNamesNothing = 3130,
    kUnknownType = 3133,
    kAnyInGroup = 3134,
    kIsCategory = 3135,
    kTwice = 3136,
    kSeveralTypes = 3183,
    kNoTypeName = 3186,
    kInvalidRule = 3209,
    kSeveralNames = 3251,
};

bool HasComponentsAround(const Tree& tree, uint16_t group) {
    // Begins at the parent, so the group's own components do not count.
    const std::vector<uint16_t> around = tree.ChainOf(tree.ParentOf(group));
    return std::any_of(around.begin(), around.end(), [&](uint16_t type) { return tree.types[type].HasComponents(); });
}

/// The only type of that name anywhere. A name without the whole way to the root may only lead out of a group whose
/// surroundings have no components: those of its own would be parts of theirs.
std::optional<uint16_t> FindFar(const Tree& tree, std::string_view name, bool mayLeadOut) {
    const std::vector<uint16_t> types = FindParts(tree, name);
    if (types.size() != 1) return std::nullopt;
    return mayLeadOut || ReversePathName(tree, types.front()) == name ? std::optional(types.front()) : std::nullopt;
}

// Takes a component that is still text, or checks again one that already refers to a type. A
// single fit sets the type of a text; a name that fits nothing near is looked up in the whole
// tree. Several fits are an error for a text, but only a warning when the type is already known.
void ResolveComponent(Analysis& analysis, uint16_t group, ComponentRecord& component, const std::string& name) {
    Tree& tree = analysis.tree;
    const bool wasText = component.IsText();
    const ComponentPath path = ClassifyPath(tree, group, name);
    if (wasText && path.hasAny) {
        component.flags.Set(ComponentFlag::HasAny);
        // Off when the path fits exactly one type, on for any other fit.
        component.flags.Set(ComponentFlag::ByText, path.fit != PathFit::One);
        component.flags.Set(ComponentFlag::OfParent, path.parentPosition != 0);
        component.parentPosition = path.parentPosition;
    }
    switch (path.fit) {
        case PathFit::UnknownName:
            return analysis.Error(kNoTypeName, group, name);
        case PathFit::One:
            if (wasText && !path.hasAny) SetComponentType(tree, group, component, path.type);
            return;
        case PathFit::Several:
            // Such a path may fit several types, so that is no finding.
            if (path.hasAny) return;
            return wasText ? analysis.Error(kSeveralTypes, group, name) : analysis.Warning(kSeveralNames, group, name);
        case PathFit::None:
            const bool isInherited = HasComponentsAround(tree, group);
            // With components around the group only a name with the whole way to the root is
            // accepted; the choice of message follows the same answer.
            const std::optional<uint16_t> type = FindFar(tree, name, !isInherited);
            if (type) return SetComponentType(tree, group, component, *type);
            return analysis.Error(isInherited ? kNeitherNearNorInherited : kUnknownType, group, name);
    }
}

std::string NameOf(const Tree& tree, const ComponentRecord& component) {
    // The field holds the number of a text here, and that of a type otherwise.
    if (component.IsText()) return std::string(tree.Text(Pool::Texts, component.type));
    if (!tree.Type(component.type)) return MessageText(kMessageUnknownType);
    return EnclosingNames(tree, component.type, component.level);
}

void ResolveComponentsOf(Analysis& analysis, uint16_t group) {
    Tree& tree = analysis.tree;
    std::set<std::string> names;
    // Only subtypes of such a group stand in the data, so the two checks at the end of the loop do
    // not apply to it.
    const bool mayBeOpen = !HasOwnData(tree, group);
    bool endsWithIdentifier = false;
    size_t position = 0;
    for (uint16_t number : tree.ComponentsOf(group)) {
        ++position;
        ComponentRecord& component = tree.components[number];
        // Stays true from the identifier on: in a group with subtypes and the components A, B and
        // C, where B is the identifier, A goes through the checks at the end of the loop but B and
        // C do not.
        endsWithIdentifier |= component.flags.Has(ComponentFlag::Identifier) && tree.types[group].firstChild != 0;
        const std::string name = NameOf(tree, component);
        // The first of two equal names is resolved as usual; the second is only reported.
        if (!names.insert(name).second) {
            analysis.Error(kTwice, group, name);
            continue;
        }
        const bool wasText = component.IsText();
        ResolveComponent(analysis, group, component, name);
        // CheckSizing counts from 0, the messages from 1.
        if (wasText) CheckSizing(analysis, group, position - 1);
        if (mayBeOpen || endsWithIdentifier || component.flags.Has(ComponentFlag::ByText)) continue;
        if (component.flags.Has(ComponentFlag::HasAny)) {
            analysis.Error(kAnyInGroup, group, position);
        } else if (tree.Type(component.type) && tree.types[component.type].IsCategory()) {
            analysis.Error(kIsCategory, {group, component.type}, position);
        }
    }
}

// ---- Rules

/// The types that a rule's paths begin with.
std::vector<uint16_t> FirstTypes(const StoredRule& rule) {
    std::vector<uint16_t> types;
    // The rule must be complete, as the result of OpenRule is used at once.
    RuleReader reader(OpenRule(rule.code)->code);
    while (auto record = reader.Next()) {
        if (!record->Is(Opcode::TypeName)) continue;
        const std::optional<std::vector<ObjectStep>> steps = ReadObjectSteps(record->data);
        // A path of the steps 7 and 9 gives 7. A type that begins two paths is listed twice.
        if (steps && !steps->empty()) types.push_back(steps->front().number);
    }
    return types;
}

// A rule that is not complete is set again from its text, so that its names are looked up among
// the types as they are now. If the tree refuses it, the old rule comes back and the caller
// reports it.
StoredRule ResolveRule(Tree& tree, uint16_t group, size_t position, uint16_t id) {
    StoredRule rule = StoredRule::Read(tree.Text(Pool::Rules, id));
    if (rule.IsComplete()) return rule;
    try {
        SetComponentRule(tree, group, position, RuleText(tree, id));
    } catch (const TreeRefusal&) {
        return rule;  // too long with its code
    }
    // The rule may have another number now, so the component is asked again.
    const uint16_t made = tree.components[tree.ComponentsOf(group)[position]].rule;
    return StoredRule::Read(tree.Text(Pool::Rules, made));
}

void ResolveRulesOf(Analysis& analysis, uint16_t group) {
    Tree& tree = analysis.tree;
    const std::vector<uint16_t> components = tree.ComponentsOf(group);
    const auto isComponent = [&](uint16_t type) {
        return std::any_of(components.begin(), components.end(), [&](uint16_t number) {
            // In a text component the field is the number of a text, which could equal that of a
            // type by chance. So components must be resolved before rules.
            return !tree.components[number].IsText() && tree.components[number].type == type;
        });
    };
    for (size_t i = 0; i < components.size(); ++i) {
        const ComponentRecord& component = tree.components[components[i]];
        if (component.rule == 0) continue;
        const StoredRule rule = ResolveRule(tree, group, i, component.rule);
        if (!rule.isParsed) {
            analysis.Error(kInvalidRule, group, i + 1);
        } else if (!rule.IsComplete()) {
            analysis.Error(kRuleNamesNothing, group, i + 1);
        } else {
            for (uint16_t type : FirstTypes(rule)) {
                if (isComponent(type)) continue;
                // A rule may hold the number of a type that is gone, which has no name to show.
                const bool isType = tree.Type(type) != nullptr;
                analysis.Error(kNotInGroup, group,
                               isType ? RelativeName(tree, group, type) : MessageText(kMessageUnknownType));
            }
        }
    }
}

template <class Work>
void ForEachGroup(Analysis& analysis, Work&& work) {
    analysis.ForEachType([&](uint16_t type) {
        if (!analysis.tree.types[type].HasComponents()) return;
        // A type that has components needs its group; without it the whole analysis ends here.
        if (!analysis.tree.GroupOf(type)) throw Analysis::Stopped{};
        work(analysis, type);
    });
}

}  // namespace

void ResolveComponents(Analysis& analysis) {
    analysis.BeginTask(kNameTask, analysis.tree.types.used);
    ForEachGroup(analysis, ResolveComponentsOf);
}

void ResolveRules(Analysis& analysis) {
    analysis.BeginTask(kRuleTask, analysis.tree.types.used);
    ForEachGroup(analysis, ResolveRulesOf);
}

}  // namespace weft::treestore
