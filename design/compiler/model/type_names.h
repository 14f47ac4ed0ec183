// Names in rules and audits, looked up among the types of the compiled map.

#pragma once

#include <optional>

#include "design/compiler/model/compilation.h"
#include "formats/rule_code.h"

namespace weft::compiler {

/// A name with the occurrence behind it taken off: "Line[2]".
struct IndexedName {
    std::string name;
    ObjectStep step;  ///< without its type
};
/// Null for an occurrence above 65535.
std::optional<IndexedName> SplitIndex(std::u16string_view text);

/// Position among the group's components, from 0. A component's name is that of its type, then of types around it.
std::optional<size_t> FindComponent(const Compilation& compilation, TypeId group, std::string_view name);
bool IsComponent(const Compilation& compilation, TypeId group, TypeId type);
/// None when there is no such one.
TypeId FindSubtype(const Compilation& compilation, TypeId type, std::string_view name);
/// The type that may stand between the group's components, when it has this name.
TypeId FindComment(const Compilation& compilation, TypeId group, std::string_view name);

/// Index of a card of the map.
std::optional<CardId> FindCard(const Compilation& compilation, uint16_t map, std::string_view name);
std::string CardKey(uint16_t map, std::string_view name);  ///< the entry of a card in Pool::CardNames

/// Of the object at the end of a path that begins with its card.
TypeId TypeReached(const Compilation& compilation, const std::vector<ObjectStep>& steps);

/// Adds types below those that the steps have already. A partition gets its partitioned type in front unless that is
/// there or the partition is a component of its own.
void AddStep(Compilation& compilation, std::vector<ObjectStep>& steps, TypeId around, SourceTree& tree,
             uint16_t source);

}  // namespace weft::compiler
