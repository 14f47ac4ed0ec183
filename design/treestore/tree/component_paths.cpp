/*
 * Decides which type a component's name means when read from its group, and finds components again
 * by such names. ClassifyPath parses the name, keeps the matches whose surroundings join those of
 * the group, and turns to FindStandingFor when the name holds ANY and a match lies elsewhere.
 * Names run from the innermost word outwards, except in FindThroughComponents, which walks down
 * from the root along the colons. The tree is only read here.
 */
#include "design/treestore/tree/component_paths.h"

#include <algorithm>

namespace weft::treestore {

namespace {

bool IsSamePath(const Tree& tree, std::string_view text, const NameIds& path) {
    std::optional<NameIds> other = ParseName(tree, text);
    if (!other) return false;
    // The zeros that stand for ANY are dropped on both sides, so "Item ANY Part" and "Item Part"
    // count as the same path.
    NameIds names = path;
    std::erase(names, 0);
    std::erase(*other, 0);
    return names == *other;
}

bool BearsNames(const Tree& tree, const ComponentRecord& component, const NameIds& names) {
    const std::vector<uint16_t> chain = tree.ChainOf(component.type);
    const size_t levels = std::min<size_t>(component.level, chain.size());
    if (levels < names.size()) return false;
    // Compares with the outer end of the component's names: at level 3, one name is held against
    // chain[2], two names against chain[1] and chain[2].
    return std::equal(names.begin(), names.end(), chain.begin() + static_cast<ptrdiff_t>(levels - names.size()),
                      [&](uint16_t name, uint16_t type) { return tree.types[type].name == name; });
}

}  // namespace

uint16_t FindStandingFor(const Tree& tree, uint16_t group, uint16_t type, const NameIds& path) {
    const std::vector<uint16_t> components = tree.ComponentsOf(group);
    const std::vector<uint16_t> around = tree.ChainOf(type);
    // Without ANY only the types that the path itself covers may stand for it: two names look at
    // the first two of the chain.
    const size_t levels = HasAny(path) ? around.size() : std::min(around.size(), path.size());
    const auto end = around.begin() + static_cast<ptrdiff_t>(levels);
    for (size_t i = 0; i < components.size(); ++i) {
        const ComponentRecord& component = tree.components[components[i]];
        const bool stands = component.IsText() ? IsSamePath(tree, tree.Text(Pool::Texts, component.type), path)
                                               : std::find(around.begin(), end, component.type) != end;
        if (stands) return static_cast<uint16_t>(i + 1);
    }
    return 0;
}

ComponentPath ClassifyPath(const Tree& tree, uint16_t group, std::string_view path) {
    ComponentPath result;
    const std::optional<NameIds> names = ParseName(tree, path);
    if (!names) return {PathFit::UnknownName};
    result.hasAny = HasAny(*names);

    const Surroundings surroundings(tree, group);
    for (const NameMatch& match : FindMatches(tree, *names)) {
        if (match.type == 0) continue;
        const std::optional<uint16_t> shared = surroundings.SharedRightAbove(match.outermost, match.type);
        const uint16_t position =
            !shared && result.hasAny ? FindStandingFor(tree, tree.ParentOf(group), match.type, *names) : uint16_t{0};
        if (!shared && position == 0) continue;
        result.fit = result.fit == PathFit::None ? PathFit::One : PathFit::Several;
        // A second fit settles it. The type is still that of the first match then and must not be
        // used.
        if (result.fit == PathFit::Several) return result;
        result.type = match.type;
        result.parentPosition = position;
        // With ANY, a match right below the group's own parent ends the search, so the fit can be
        // One though a later match would fit too.
        if (result.hasAny && shared == tree.ParentOf(group)) return result;
    }
    return result;
}

std::optional<uint16_t> FindComponentByName(const Tree& tree, uint16_t group, std::string_view path) {
    const std::optional<NameIds> names = ParseName(tree, path);
    if (!names || HasAny(*names)) return std::nullopt;
    std::optional<uint16_t> found;
    for (uint16_t number : tree.ComponentsOf(group)) {
        const ComponentRecord& component = tree.components[number];
        if (component.IsText() || !BearsNames(tree, component, *names)) continue;
        // A name of full length wins at once. A shorter one counts only when no component bears
        // the name in full, and then the first is taken.
        if (component.level == names->size()) return component.type;
        if (!found) found = component.type;
    }
    return found;
}

std::optional<uint16_t> FindThroughComponents(const Tree& tree, std::string_view pathName) {
    const auto takeName = [&pathName] {
        const size_t end = std::min(pathName.find(':'), pathName.size());
        const std::string_view name = pathName.substr(0, end);
        pathName.remove_prefix(std::min(end + 1, pathName.size()));
        return name;
    };
    // "Root" alone gives 0, and one colon at the end adds no step.
    if (takeName() != tree.Name(0)) return std::nullopt;
    uint16_t type = 0;
    while (!pathName.empty()) {
        const std::vector<uint16_t> components = tree.ComponentsOf(type);
        const std::string_view name = takeName();
        const auto found = std::ranges::find_if(components, [&](uint16_t number) {
            return !tree.components[number].IsText() && tree.Name(tree.components[number].type) == name;
        });
        if (found == components.end()) return std::nullopt;
        type = tree.components[*found].type;
    }
    return type;
}

}  // namespace weft::treestore
