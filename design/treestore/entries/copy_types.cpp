/*
 * Copies a type within a tree or from one tree to another: alone, with all that lies below it, or
 * just its subtypes or components. CopyType checks both handles and picks the way by mode. Whole
 * subtrees are first listed, then created type by type without components, and only then given
 * their components. Handles are indexes plus one, with 0 for failure, so code here subtracts one
 * before it uses a new handle as an index.
 */
#include "design/treestore/entries/copy_types.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>

#include "design/treestore/entries/new_types.h"
#include "design/treestore/tree/components.h"

namespace weft::treestore {

namespace {

struct Copied {
    uint16_t source, copy;
};

/// A copy of some subtype of the source would find its name taken.
bool WouldClash(const Tree& tree, uint16_t target, const Tree& sourceTree, uint16_t source) {
    std::set<std::string_view> taken;
    for (uint16_t child : tree.ChildrenOf(target)) taken.insert(tree.Name(child));
    const std::vector<uint16_t> children = sourceTree.ChildrenOf(source);
    return std::any_of(children.begin(), children.end(),
                       [&](uint16_t child) { return taken.contains(sourceTree.Name(child)); });
}

uint16_t CopyWithoutComponents(Tree& tree, const Destination& place, const Tree& sourceTree, uint16_t source) {
    // The name is copied out first because the source tree may be the very tree that CreateType is
    // about to change.
    const std::string name(sourceTree.Name(source));
    return CreateType(tree, name, place, sourceTree.types[source].format, sourceTree, source);
}

struct Descendant {
    uint16_t type, parent;
};

/// What is below the source, each type before its own subtypes, which come in the order in which their copies get the
/// same one. The list is made before the first copy: the target may lie inside the source.
std::vector<Descendant> Descendants(const Tree& tree, uint16_t source) {
    std::vector<Descendant> found, left = {{source, source}};
    // The limit on the size ends the walk even if the links between types form a ring.
    while (!left.empty() && found.size() <= tree.types.Size()) {
        const uint16_t type = left.back().type;
        found.push_back(left.back());
        left.pop_back();
        std::vector<uint16_t> children = tree.ChildrenOf(type);
        // The list is a stack, so what is pushed last is copied first. Children A, B, C are
        // normally pushed in reverse and copied as A, B, C. Where new types go to the front, they
        // are pushed as they stand and copied as C, B, A, which again ends as A, B, C.
        if (tree.types[type].order != kOrderAddFirst) std::reverse(children.begin(), children.end());
        for (uint16_t child : children) left.push_back({child, type});
    }
    found.erase(found.begin());
    return found;
}

bool CopyDescendants(Tree& tree, uint16_t target, const Tree& sourceTree, uint16_t source,
                     const std::vector<Descendant>& descendants) {
    // The pair of source and target is entered first, so the target also receives the source's own
    // components in the last step.
    std::vector<Copied> copied = {{source, target}};
    std::vector<uint16_t> copyOf(sourceTree.types.Size());
    copyOf[source] = target;
    for (const auto& [type, parent] : descendants) {
        // Each parent comes before its subtypes in the list, so its entry in `copyOf` is already
        // filled here.
        const uint16_t copy = CopyWithoutComponents(tree, {copyOf[parent]}, sourceTree, type);
        if (copy == 0) return false;
        copyOf[type] = copy - 1;
        copied.push_back({type, static_cast<uint16_t>(copy - 1)});
    }
    // Components wait until all types are there, so that one can refer to a type copied later than
    // its own group.
    for (const Copied& pair : copied) CopyComponents(tree, pair.copy, sourceTree, pair.source);
    return true;
}

}  // namespace

uint16_t CopyOneType(Tree& tree, const Destination& place, const Tree& sourceTree, uint16_t source) {
    const uint16_t copy = CopyWithoutComponents(tree, place, sourceTree, source);
    if (copy != 0) CopyComponents(tree, copy - 1, sourceTree, source);
    return copy;
}

}  // namespace weft::treestore

using namespace weft::treestore;

extern "C" uint16_t CopyType(TypeTreeHandle handle, uint16_t target, TypeTreeHandle sourceHandle, uint16_t source,
                             uint16_t mode, int byOrder, int before) {
    enum Mode : uint16_t { kTypeOnly = 0, kWithSubtypes = 1, kSubtypesOnly = 2 };
    return WithType(handle, Access::Write, target, [&](Tree& tree, uint16_t index) -> uint16_t {
        // The error is set ahead of the checks, so each early return below reports a bad argument;
        // it is cleared once they have passed.
        tree.lastError = kTreeErrorArgument;
        const Tree* sourceTree = FindTypeDBState(sourceHandle, Access::Read);
        if (!sourceTree || source == 0 || !sourceTree->Type(source - 1u)) return 0;
        if (sourceTree == &tree && source == target) return 0;
        const uint16_t from = source - 1;
        const Destination place{index, byOrder != 0, before != 0};
        tree.lastError = kTreeErrorNone;
        switch (mode) {
            case kTypeOnly:
                return CopyOneType(tree, place, *sourceTree, from);
            case kWithSubtypes: {
                const std::vector<Descendant> below = Descendants(*sourceTree, from);
                const uint16_t copy = CopyWithoutComponents(tree, place, *sourceTree, from);
                return copy != 0 && CopyDescendants(tree, copy - 1, *sourceTree, from, below) ? copy : 0;
            }
            case kSubtypesOnly:
                if (WouldClash(tree, index, *sourceTree, from)) {
                    tree.lastError = kTreeErrorDuplicate;
                    return 0;
                }
                return CopyDescendants(tree, index, *sourceTree, from, Descendants(*sourceTree, from)) ? target : 0;
            // Any other mode creates no type: the target takes over the source's components and
            // has to be marked as edited here.
            default:
                CopyComponents(tree, index, *sourceTree, from);
                tree.MarkEdited();
                return target;
        }
    });
}
