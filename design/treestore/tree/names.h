// Names of types: paths from the root, names relative to another type, and the way back to the type.
//
// A path name goes from the root down, "Root:Group:Item". All other names go from the inside out, "Item Group": the
// names of a type and of the types around it, separated by one blank. A relative name stops below what the two types
// have in common, but keeps the name of the type that it is relative to: a subtype C of A is "C A" there, a sibling S
// is "S". Everything is UTF-8; types are record numbers.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "design/treestore/tree/tree.h"

namespace weft::treestore {

std::string PathName(const Tree& tree, uint16_t type);
/// The name of the type and of everything around it, the root included.
std::string ReversePathName(const Tree& tree, uint16_t type);
/// The first `levels` of these names.
std::string EnclosingNames(const Tree& tree, uint16_t type, size_t levels);

/// Names in the relative name; 0 for the root, whose relative name is empty.
size_t RelativeLevels(const Tree& tree, uint16_t from, uint16_t type);
std::string RelativeName(const Tree& tree, uint16_t from, uint16_t type);
/// The type below which a relative name stops.
uint16_t CommonAncestor(const Tree& tree, uint16_t from, uint16_t type);

/// Ids of Pool::TypeNames, innermost first; 0 for the word ANY, which stands for any levels behind the first word.
using NameIds = std::vector<uint16_t>;
/// Null when a word is no type's name.
std::optional<NameIds> ParseName(const Tree& tree, std::string_view name);
bool HasAny(const NameIds& names);

struct NameMatch {
    uint16_t type;
    uint16_t outermost;  ///< the type that bears the last name
};
/// Every type that bears the names, the one named last first.
std::vector<NameMatch> FindMatches(const Tree& tree, const NameIds& names);

/// What lies around a type, to tell which of many types of one name is meant there.
class Surroundings {
  public:
    Surroundings(const Tree& tree, uint16_t type);
    /// What the type here and `type` share, when that is right above `outermost`, a type around `type`.
    std::optional<uint16_t> SharedRightAbove(uint16_t outermost, uint16_t type) const;

  private:
    const Tree& tree_;
    uint16_t type_;
    std::vector<uint16_t> names_;
};

/// The path may begin below the root; one that begins there goes before.
std::optional<uint16_t> FindByPath(const Tree& tree, std::string_view pathName);
/// Every type that bears the name as far as it goes; none for a name with ANY.
std::vector<uint16_t> FindByFullName(const Tree& tree, std::string_view name);

/// What a type is named for.
enum class Use : uint8_t { Comment, Delimiter, Initiator, Terminator, Release, Thousands, Decimal };
/// The type that the name denotes for this use, seen from `type`. What the types around use it for goes before: a name
/// from further out has to be the value, or lie inside the value, that they have.
std::optional<uint16_t> FindByRelativeName(const Tree& tree, uint16_t type, std::string_view name, Use use);

}  // namespace weft::treestore
