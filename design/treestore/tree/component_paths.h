// What the name of a component means, seen from its group.

#pragma once

#include "design/treestore/tree/names.h"

namespace weft::treestore {

enum class PathFit : int8_t {
    UnknownName = -1,  ///< no type fits, as a word is no type's name
    One = 0,
    None = 1,
    Several = 2,
};

struct ComponentPath {
    PathFit fit = PathFit::None;
    uint16_t type = 0;            ///< with PathFit::One
    bool hasAny = false;          ///< the component stays a text then, whatever fits
    uint16_t parentPosition = 0;  ///< 1-based: the component of the group around that it stands for; 0 none
};

ComponentPath ClassifyPath(const Tree& tree, uint16_t group, std::string_view path);

/// The component of `around`, a group above, that `type`, named by the path, stands for: its position from 1, or 0.
uint16_t FindStandingFor(const Tree& tree, uint16_t around, uint16_t type, const NameIds& path);

/// The type of the group's component that the path names; a component also goes by the name of a type around its own.
std::optional<uint16_t> FindComponentByName(const Tree& tree, uint16_t group, std::string_view path);

/// "Root:Group:Item" by the names of components, each of the type before it.
std::optional<uint16_t> FindThroughComponents(const Tree& tree, std::string_view pathName);

}  // namespace weft::treestore
