// What a person may have meant by a name that denotes nothing.

#pragma once

#include <string>
#include <vector>

#include "design/compiler/model/compilation.h"

namespace weft::mapcheck {

/// Looks like a blank, but rules take it for a letter.
inline constexpr char16_t kNoBreakSpace = 0xA0;

/// The parts that a type has: components, or the partitions of a partitioned type.
std::vector<std::string> PartsOf(const compiler::Compilation& compilation, TypeId type);

/// The type's name with those of the types around it, but for the tree's root: "Name Buyer".
std::string FullNameOf(const compiler::SourceTree& tree, uint16_t type);

/// Where an object of this name lies inside the type, as a rule would write it: "Price:Line:Order" without the type's
/// own name. Empty when it is nowhere.
std::string WayTo(const compiler::Compilation& compilation, TypeId type, std::string_view name);

enum class ValueUse : uint8_t { Read, Written };
/// Where the value of a group lies that holds one item only, as a rule would write it: "Text:" without the group's own
/// name. One that is partitioned is written as a partition, the first here: "Quoted<>Text:". Empty for other groups.
std::string WayToValue(const compiler::Compilation& compilation, TypeId group, ValueUse use);

/// The name that is written most like this one; empty when none is.
std::string Closest(const std::vector<std::string>& names, std::string_view name);

/// "A, B, C"; of many names those that are like `name`.
std::string List(const std::vector<std::string>& names, std::string_view name);

/// Why the name denotes nothing, and what would. `within` is the type whose parts were looked through, `around` how the
/// rule writes that object.
std::u16string WhyUnknownPart(const compiler::Compilation& compilation, TypeId within, std::u16string_view around,
                              std::u16string_view name);
/// The same for the name of a card; `wantsOutput` leaves out input cards.
std::u16string WhyUnknownCard(const compiler::Compilation& compilation, uint16_t map, std::u16string_view name,
                              bool wantsOutput);
/// Why a rule of the map `caller` calls nothing: `maps` are all there are.
std::u16string WhyUnknownMap(const std::vector<std::string>& maps, const std::string& caller, std::u16string_view name);

}  // namespace weft::mapcheck
