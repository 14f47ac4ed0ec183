#include "design/treestore/entries/copy_types.h"

#include <string>

#include "design/treestore/entries/new_types.h"
#include "design/treestore/tree/components.h"

namespace weft::treestore {

namespace {

struct Copied {
    uint16_t source, copy;
};

uint16_t CopyWithoutComponents(Tree& tree, const Place& place, const Tree& sourceTree, uint16_t source) {
    const std::string name(sourceTree.Name(source));
    return CreateType(tree, name, place, sourceTree.types[source].format, sourceTree, source);
}

/// What is below the source, each type before its own subtypes.
std::vector<uint16_t> Descendants(const Tree& tree, uint16_t source) {
    std::vector<uint16_t> found, left = {source};
    while (!left.empty() && found.size() <= tree.types.Size()) {
        const uint16_t type = left.back();
        left.pop_back();
        found.push_back(type);
        const std::vector<uint16_t> children = tree.ChildrenOf(type);
        left.insert(left.end(), children.rbegin(), children.rend());
    }
    found.erase(found.begin());
    return found;
}

/// The list is complete before the first copy: the target may lie inside the source.
bool CopyDescendants(Tree& tree, uint16_t target, const Tree& sourceTree, uint16_t source) {
    std::vector<Copied> copied = {{source, target}};
    std::vector<uint16_t> copyOf(sourceTree.types.Size());
    copyOf[source] = target;
    const std::vector<uint16_t> types = Descendants(sourceTree, source);
    std::vector<uint16_t> parents;
    for (uint16_t type : types) parents.push_back(sourceTree.ParentOf(type));
    for (size_t i = 0; i < types.size(); ++i) {
        const uint16_t copy = CopyWithoutComponents(tree, {copyOf[parents[i]]}, sourceTree, types[i]);
        if (copy == 0) return false;
        copyOf[types[i]] = copy - 1;
        copied.push_back({types[i], static_cast<uint16_t>(copy - 1)});
    }
    for (const Copied& pair : copied) CopyComponents(tree, pair.copy, sourceTree, pair.source);
    return true;
}

}  // namespace

uint16_t CopyOneType(Tree& tree, const Place& place, const Tree& sourceTree, uint16_t source) {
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
        tree.lastError = kTreeErrorArgument;
        const Tree* sourceTree = FindTypeDBState(sourceHandle, Access::Read);
        if (!sourceTree || source == 0 || !sourceTree->Type(source - 1u)) return 0;
        if (sourceTree == &tree && source == target) return 0;
        const uint16_t from = source - 1;
        const Place place{index, byOrder != 0, before != 0};
        tree.lastError = kTreeErrorNone;
        switch (mode) {
            case kTypeOnly:
                return CopyOneType(tree, place, *sourceTree, from);
            case kWithSubtypes: {
                const uint16_t copy = CopyWithoutComponents(tree, place, *sourceTree, from);
                return copy != 0 && CopyDescendants(tree, copy - 1, *sourceTree, from) ? copy : 0;
            }
            case kSubtypesOnly:
                return CopyDescendants(tree, index, *sourceTree, from) ? target : 0;
            default:
                CopyComponents(tree, index, *sourceTree, from);
                tree.MarkEdited();
                return target;
        }
    });
}
