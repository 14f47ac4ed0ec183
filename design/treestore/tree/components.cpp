/*
 * Adds, changes, drops and copies the components of a group. AddComponent asks FindTarget whether
 * the settings lead to one type; if so the component refers to it, else the name is kept in
 * Pool::Texts and the component's type field holds the id of that text. CopyComponents sends the
 * components of another type through the same steps by their names. AddComponent and DropComponent
 * also maintain the marks on the group's type record, so the list must not be changed without
 * them.
 */
#include "design/treestore/tree/components.h"

#include <algorithm>

#include "design/treestore/tree/component_paths.h"
#include "design/treestore/tree/component_rules.h"
#include "design/treestore/tree/properties.h"

namespace weft::treestore {

namespace {

struct Target {
    std::optional<uint16_t> type;
    ComponentPath path;
};

// A type given in the settings wins without a look at the name. Next comes a single fit near the
// group, then, with `resolve`, a single full name; when several types fit, pathName has to decide.
// With ANY, with an unknown word or when it is still unclear, the type stays unset and the
// component becomes a text.
Target FindTarget(const Tree& tree, uint16_t group, const ComponentSettings& settings, bool resolve) {
    if (settings.type) return {settings.type, {}};
    Target target{std::nullopt, ClassifyPath(tree, group, settings.name)};
    const PathFit fit = target.path.fit;
    if (target.path.hasAny) return target;
    if (fit == PathFit::One) target.type = target.path.type;
    std::vector<uint16_t> found;
    if (fit == PathFit::None && resolve) found = FindParts(tree, settings.name);
    if (fit == PathFit::Several || found.size() > 1) found = FindParts(tree, settings.pathName);
    if (found.size() == 1) target.type = found.front();
    return target;
}

void SetIdentifier(Tree& tree, uint16_t group, ComponentRecord& component, bool isIdentifier) {
    Flags<TypeMark>& marks = tree.types[group].marks;
    if (isIdentifier) {
        // This also clears the flag of the component itself when it is in the list already; the
        // last line of the function sets it again.
        for (uint16_t other : tree.ComponentsOf(group)) tree.components[other].flags.Clear(ComponentFlag::Identifier);
        marks.Set(TypeMark::HasIdentifier);
    } else if (component.flags.Has(ComponentFlag::Identifier)) {
        marks.Clear(TypeMark::HasIdentifier);
    }
    component.flags.Set(ComponentFlag::Identifier, isIdentifier);
}

}  // namespace

std::vector<uint16_t> FindParts(const Tree& tree, std::string_view fullName) {
    std::vector<uint16_t> types = FindByFullName(tree, fullName);
    std::erase(types, 0);
    return types;
}

void SetComponentFlags(Tree& tree, uint16_t group, ComponentRecord& component, const ComponentSettings& settings) {
    SetIdentifier(tree, group, component, settings.isIdentifier);
    component.flags.Set(ComponentFlag::Recover, settings.recovers);
    component.flags.Set(ComponentFlag::Sized, settings.isSized);
    component.flags.Set(ComponentFlag::IncludeSelf, settings.includesSelf);
}

void SetComponentType(Tree& tree, uint16_t group, ComponentRecord& component, uint16_t type) {
    // This has to come first: the type field is the id of the text until it is overwritten below,
    // and after that the text could not be found.
    if (component.IsText()) tree.ClearText(Pool::Texts, component.type);
    for (ComponentFlag flag : {ComponentFlag::ByText, ComponentFlag::HasAny, ComponentFlag::OfParent}) {
        component.flags.Clear(flag);
    }
    component.type = type;
    component.parentPosition = 0;
    component.level = static_cast<uint8_t>(std::min<size_t>(RelativeLevels(tree, group, type), UINT8_MAX));
}

void SetComponentRule(Tree& tree, uint16_t group, size_t position, std::string_view text) {
    ComponentRecord& component = tree.components[tree.ComponentsOf(group)[position]];
    // The flag picks the mode in which the rule is parsed, so the flags have to be set before the
    // rule.
    const bool isIdentifier = component.flags.Has(ComponentFlag::Identifier);
    tree.SetText(Pool::Rules, component.rule,
                 text.empty() ? std::string() : MakeStoredRule(tree, text, isIdentifier, group, position));
}

std::string ComponentName(const Tree& tree, uint16_t group, const ComponentRecord& component) {
    if (component.IsText()) return std::string(tree.Text(Pool::Texts, component.type));
    if (tree.types[group].documentType >= kFirstSchemaDocument) return std::string(tree.Name(component.type));
    return RelativeName(tree, group, component.type);
}

bool AddComponent(Tree& tree, uint16_t group, const ComponentSettings& settings, bool resolve) {
    const bool isNothing = !settings.type && settings.name.find_first_not_of(' ') == std::string::npos;
    if (!tree.GroupOf(group) || settings.type == group || isNothing) return false;
    const Target target = FindTarget(tree, group, settings, resolve);
    // The text is added before a record is taken, so an exception here leaves no record in use.
    const uint16_t name = target.type ? 0 : tree.AddText(Pool::Texts, settings.name);
    const uint16_t number = tree.components.Take();
    ComponentRecord& component = tree.components[number];
    component.flags.Set(ComponentFlag::InUse);
    if (target.type) {
        SetComponentType(tree, group, component, *target.type);
    } else {
        component.type = name;
        component.flags.Set(ComponentFlag::HasAny, target.path.hasAny);
        // Only a text with ANY that fits one type goes without ByText.
        component.flags.Set(ComponentFlag::ByText, !target.path.hasAny || target.path.fit != PathFit::One);
        component.flags.Set(ComponentFlag::OfParent, target.path.parentPosition != 0);
        component.parentPosition = target.path.parentPosition;
        // Blanks plus one give the level: "Item Sub Part" has 3. Doubled blanks count as well.
        const std::ptrdiff_t blanks = std::count(settings.name.begin(), settings.name.end(), ' ');
        component.level = static_cast<uint8_t>(std::min<std::ptrdiff_t>(blanks + 1, UINT8_MAX));
    }
    component.minimum = settings.minimum;
    component.maximum = settings.maximum;

    Flags<TypeMark>& marks = tree.types[group].marks;
    std::vector<uint16_t>& components = tree.GroupOf(group)->components;
    // Without the mark, whatever the list still holds does not count and is thrown away.
    if (!marks.Has(TypeMark::HasComponents)) components.clear();
    // Checked before the new number is added: the first component leaves the mark alone, the
    // second sets it.
    if (!components.empty()) marks.Set(TypeMark::ComponentList);
    components.push_back(number);
    marks.Set(TypeMark::HasComponents);
    // The component must be in the list by now, as SetComponentRule finds its record by the
    // position there.
    SetComponentFlags(tree, group, component, settings);
    try {
        SetComponentRule(tree, group, tree.ComponentsOf(group).size() - 1, settings.rule);
    } catch (const TreeRefusal&) {
        // A refused rule takes the new component out again before the caller sees the exception.
        DropComponent(tree, group, number);
        throw;
    }
    tree.MarkEdited();
    return true;
}

void DropComponent(Tree& tree, uint16_t group, uint16_t number) {
    Flags<TypeMark>& marks = tree.types[group].marks;
    // The flag must be read before the record is freed.
    if (tree.components[number].flags.Has(ComponentFlag::Identifier)) marks.Clear(TypeMark::HasIdentifier);
    FreeComponentRecord(tree, number);
    std::erase(tree.GroupOf(group)->components, number);
    // A type marked ComponentList keeps HasComponents even when its last component goes.
    if (!marks.Has(TypeMark::ComponentList)) marks.Clear(TypeMark::HasComponents);
}

void CopyComponents(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source) {
    const std::vector<uint16_t> components = sourceTree.ComponentsOf(source);
    if (tree.types[type].HasComponents() || !tree.GroupOf(type)) return;
    for (uint16_t number : components) {
        // A copy and not a reference, as AddComponent takes new records and both types may lie in
        // the same tree.
        const ComponentRecord from = sourceTree.components[number];
        ComponentSettings settings;
        settings.minimum = from.minimum;
        settings.maximum = from.maximum;
        settings.name = from.IsText() ? std::string(sourceTree.Text(Pool::Texts, from.type))
                                      : RelativeName(sourceTree, source, from.type);
        if (!from.IsText() && ClassifyPath(sourceTree, source, settings.name).fit == PathFit::Several) {
            // The names all the way up, closed by the root name of the target tree, which may
            // differ from that of the source. It comes into use only when the name fits several
            // types in the target too.
            const size_t levels = sourceTree.ChainOf(from.type).size();
            settings.pathName = EnclosingNames(sourceTree, from.type, levels) + ' ' + std::string(tree.Name(0));
        }
        if (tree.types[type].IsGroup()) settings.rule = RuleText(sourceTree, from.rule);
        settings.isIdentifier = from.flags.Has(ComponentFlag::Identifier);
        settings.recovers = from.flags.Has(ComponentFlag::Recover);
        settings.isSized = from.flags.Has(ComponentFlag::Sized);
        settings.includesSelf = from.flags.Has(ComponentFlag::IncludeSelf);
        // With resolve off, a name that fits nothing near the target stays a text and is not
        // searched for in the rest of the tree.
        AddComponent(tree, type, settings, false);
    }
}

}  // namespace weft::treestore
