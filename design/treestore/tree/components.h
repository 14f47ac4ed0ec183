// Components of groups and categories.

#pragma once

#include <optional>
#include <string>

#include "design/treestore/tree/tree.h"

namespace weft::treestore {

struct ComponentSettings {
    int32_t minimum = 0, maximum = 0;
    std::optional<uint16_t> type;  ///< else the component is what its name denotes, seen from the group
    std::string name;
    std::string pathName;  ///< tells which type is meant when the name fits several
    std::string rule;
    bool isIdentifier = false, recovers = false, isSized = false, includesSelf = false;
};

/// Every type of that full name but the root, which is in no group.
std::vector<uint16_t> FindParts(const Tree& tree, std::string_view fullName);

/// Appends a component. With `resolve`, a name that fits no type near the group may be a full name.
bool AddComponent(Tree& tree, uint16_t group, const ComponentSettings& settings, bool resolve);
void DropComponent(Tree& tree, uint16_t group, uint16_t number);

/// What the settings say beside type, range and rule. A group has one identifier at most.
void SetComponentFlags(Tree& tree, uint16_t group, ComponentRecord& component, const ComponentSettings& settings);
/// The component refers to this type from now on.
void SetComponentType(Tree& tree, uint16_t group, ComponentRecord& component, uint16_t type);
void SetComponentRule(Tree& tree, uint16_t group, size_t position, std::string_view text);
/// The name as it is shown; the type's own name in a tree made from a schema.
std::string ComponentName(const Tree& tree, uint16_t group, const ComponentRecord& component);

/// Gives the type the source's components when it has none. Their names are looked up anew.
void CopyComponents(Tree& tree, uint16_t type, const Tree& sourceTree, uint16_t source);

}  // namespace weft::treestore
