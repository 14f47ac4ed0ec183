#pragma once

// Names of types: paths from the root, names relative to another type, and the way back to the type.
//
// A path name goes from the root down, "Root:Group:Item". All other names go from the inside out, "Item Group": the
// names of a type and of the types around it, separated by one blank. A relative name stops below what the two types
// have in common. Everything is UTF-8; types are record numbers.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "design/treestore/tree.h"

namespace weft::treestore {

std::string PathName(const Tree& tree, uint16_t type);
/// The name of the type and of everything around it, the root included.
std::string ReversePathName(const Tree& tree, uint16_t type);
/// The first `levels` of these names.
std::string EnclosingNames(const Tree& tree, uint16_t type, size_t levels);

/// Names in the relative name; 0 for the root, whose relative name is empty.
size_t RelativeLevels(const Tree& tree, uint16_t from, uint16_t type);
std::string RelativeName(const Tree& tree, uint16_t from, uint16_t type);

/// Ids of Pool::TypeNames, innermost first. ANY, behind the first word only, is 0; null when a word is no type's name.
using NameIds = std::vector<uint16_t>;
std::optional<NameIds> ParseName(const Tree& tree, std::string_view name);

struct NameMatch {
    uint16_t type;
    uint16_t outermost;  ///< the type that bears the last name
};
/// Every type that bears the names, the one named last first.
std::vector<NameMatch> FindMatches(const Tree& tree, const NameIds& names);

std::optional<uint16_t> FindByPath(const Tree& tree, std::string_view pathName);
/// Types that bear the name in full: every word in order, as far as the name goes.
std::vector<uint16_t> FindByFullName(const Tree& tree, std::string_view name);

/// What a type is named for.
enum class Use : uint8_t { Comment, Delimiter, Initiator, Terminator, Release, Thousands, Decimal };
/// The type that the name denotes for this use, seen from `type`; it has to agree with what the types around use.
std::optional<uint16_t> FindByRelativeName(Tree& tree, uint16_t type, std::string_view name, Use use);

}  // namespace weft::treestore
