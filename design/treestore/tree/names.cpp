/*
 * Writes the names of types and finds types by such names. A chain runs from a type outwards and
 * ends below the root, which has index 0 and is added where it is needed; a name lists its words
 * in the same order, while a path with colons starts at the root. ParseName turns words into ids,
 * FindMatches climbs from the types that bear the first name, and FindByRelativeName keeps the
 * matches that Surroundings accepts and lets Judge weigh them. Names are compared by their ids in
 * Pool::TypeNames.
 */
#include "design/treestore/tree/names.h"

#include <algorithm>

#include "design/treestore/tree/references.h"

namespace weft::treestore {

namespace {

constexpr std::string_view kAnyWord = "ANY";

std::string JoinNames(const Tree& tree, const std::vector<uint16_t>& types, char separator) {
    std::string joined;
    for (uint16_t type : types) {
        if (!joined.empty()) joined += separator;
        joined += tree.Name(type);
    }
    return joined;
}

std::vector<uint16_t> ChainWithRoot(const Tree& tree, uint16_t type) {
    std::vector<uint16_t> chain = tree.ChainOf(type);
    chain.push_back(0);
    return chain;
}

// The first name is not compared here, as the callers pass types that TypesNamed gave for it. The
// outermost type of the result is the one where the climb ended.
std::optional<NameMatch> Match(const Tree& tree, uint16_t type, const NameIds& names) {
    uint16_t at = type;
    size_t steps = tree.types.Size();  // parents may lead in a circle in a damaged tree
    for (size_t i = 1; i < names.size(); ++i) {
        const bool skipsLevels = names[i] == 0;
        // ANY at the end asks for nothing more, so the climb ends where it stands.
        if (skipsLevels && ++i == names.size()) break;
        // Climbs one level at least, and after ANY on to the nearest type of the next name. So
        // "Item ANY Part" also fits an Item right below Part.
        do {
            if (at == 0 || steps-- == 0) return std::nullopt;
            at = tree.ParentOf(at);
        } while (skipsLevels && tree.types[at].name != names[i]);
        if (tree.types[at].name != names[i]) return std::nullopt;
    }
    return NameMatch{type, at};
}

// A use that is neither delimiter, initiator nor terminator gives the release, so ValueOf has to
// deal with comments and separators before it asks here.
const SyntaxObject* ObjectOf(const Tree& tree, uint16_t type, Use use) {
    if (use == Use::Delimiter) {
        const GroupRecord* group = tree.GroupOf(type);
        return group ? &group->delimiter : nullptr;
    }
    const SyntaxRecord* syntax = tree.SyntaxOf(type);
    if (!syntax) return nullptr;
    return use == Use::Initiator ? &syntax->initiator : use == Use::Terminator ? &syntax->terminator : &syntax->release;
}

// Tells a missing value from one that is no type: Judge climbs on past the first, but stops at the
// second.
struct UsedValue {
    bool isSet = false;
    uint16_t type = 0;  ///< 0 when the value is no type
};

UsedValue ValueOf(const Tree& tree, uint16_t type, Use use) {
    if (use == Use::Comment) {
        const GroupRecord* group = tree.GroupOf(type);
        if (!group || group->comment == 0) return {};
        return {true, tree.types[type].marks.Has(TypeMark::CommentIsType) ? group->comment : uint16_t{0}};
    }
    if (use == Use::Thousands || use == Use::Decimal) {
        const NumberRecord* number = tree.NumberOf(type);
        if (!number) return {};
        const Separator& separator = use == Use::Thousands ? number->thousands : number->decimal;
        return {separator.value != 0, SeparatorType(tree, separator)};
    }
    const SyntaxObject* object = ObjectOf(tree, type, use);
    if (!object || object->value == 0) return {};
    return {true, object->flags.IsType() ? object->value : uint16_t{0}};
}

/// The type lies below `common`, a type around `from`. Between the two, whoever has a value of this use decides.
enum class Verdict { Fits, Differs, NoneAtAll };

// Right below the same parent, anything but the type itself fits. Further off, a value at the
// parent decides, and the type has to lie inside it. Without one, a value on the way up to
// `common` hides what lies beyond. A climb that never meets `common` gives NoneAtAll, unless that
// is the root, which the chain does not hold.
Verdict Judge(const Tree& tree, uint16_t from, uint16_t common, uint16_t type, Use use) {
    const uint16_t parent = tree.ParentOf(from);
    if (common == parent) return type == from ? Verdict::Differs : Verdict::Fits;
    const UsedValue near = ValueOf(tree, parent, use);
    if (near.isSet) return near.type != 0 && tree.IsInside(type, near.type) ? Verdict::Fits : Verdict::Differs;
    for (uint16_t around : tree.ChainOf(parent)) {
        if (around == parent) continue;
        if (around == common) return Verdict::Fits;
        if (ValueOf(tree, around, use).isSet) return Verdict::Differs;
    }
    return common == 0 ? Verdict::Fits : Verdict::NoneAtAll;
}

}  // namespace

std::string PathName(const Tree& tree, uint16_t type) {
    std::vector<uint16_t> chain = ChainWithRoot(tree, type);
    std::reverse(chain.begin(), chain.end());
    return JoinNames(tree, chain, ':');
}

std::string ReversePathName(const Tree& tree, uint16_t type) {
    return JoinNames(tree, ChainWithRoot(tree, type), ' ');
}

std::string EnclosingNames(const Tree& tree, uint16_t type, size_t levels) {
    std::vector<uint16_t> chain = ChainWithRoot(tree, type);
    chain.resize(std::min(chain.size(), levels));
    return JoinNames(tree, chain, ' ');
}

// Counts the names needed to tell the type apart as seen from `from`. The chains are compared by
// name from their outer ends, and the innermost entry of either never counts as shared. From Item
// Sub Part, the type X Sub Part shares two and needs 1 name; X Other Part shares one and needs 2.
// The root, whose chain is empty, gives 0.
size_t RelativeLevels(const Tree& tree, uint16_t from, uint16_t type) {
    const std::vector<uint16_t> a = tree.ChainOf(from), b = tree.ChainOf(type);
    if (b.empty()) return 0;
    size_t shared = 0;
    while (shared + 1 < a.size() && shared + 1 < b.size() &&
           tree.types[a[a.size() - 1 - shared]].name == tree.types[b[b.size() - 1 - shared]].name) {
        ++shared;
    }
    return b.size() - shared;
}

std::string RelativeName(const Tree& tree, uint16_t from, uint16_t type) {
    return EnclosingNames(tree, type, RelativeLevels(tree, from, type));
}

uint16_t CommonAncestor(const Tree& tree, uint16_t from, uint16_t type) {
    const std::vector<uint16_t> chain = tree.ChainOf(type);
    const size_t levels = RelativeLevels(tree, from, type);
    // When 2 of 3 levels are needed, chain[2] is the innermost shared type; when all are needed,
    // only the root is left.
    return levels < chain.size() ? chain[levels] : 0;
}

std::optional<NameIds> ParseName(const Tree& tree, std::string_view name) {
    NameIds ids;
    const RecordPool& names = tree.Texts(Pool::TypeNames);
    while (!name.empty()) {
        const size_t end = std::min(name.find(' '), name.size());
        const std::string_view word = name.substr(0, end);
        name.remove_prefix(std::min(end + 1, name.size()));
        if (word.empty()) continue;
        // As the first word, ANY is looked up like any other name, since a match has to start from
        // a type.
        const bool isAny = word == kAnyWord && !ids.empty();
        const uint16_t id = isAny ? 0 : names.Find(word);
        // An unknown word must not get into the list, where its 0 would mean ANY.
        if (!isAny && id == 0) return std::nullopt;
        ids.push_back(id);
    }
    // A result thus holds at least one id, which FindMatches needs for front().
    if (ids.empty()) return std::nullopt;
    return ids;
}

bool HasAny(const NameIds& names) {
    return std::find(names.begin(), names.end(), 0) != names.end();
}

std::vector<NameMatch> FindMatches(const Tree& tree, const NameIds& names) {
    std::vector<NameMatch> matches;
    for (uint16_t type : tree.TypesNamed(names.front())) {
        if (auto match = Match(tree, type, names)) matches.push_back(*match);
    }
    return matches;
}

std::optional<uint16_t> FindByPath(const Tree& tree, std::string_view pathName) {
    if (pathName.find(':') == pathName.npos) {
        return pathName == tree.Name(0) ? std::optional<uint16_t>(0) : std::nullopt;
    }
    NameIds names;
    while (true) {
        // Taking words from the end gives the innermost first, as Match expects. When no colon is
        // left, colon + 1 wraps to 0 and the whole rest is the word.
        const size_t colon = pathName.rfind(':');
        const uint16_t id = tree.Texts(Pool::TypeNames).Find(pathName.substr(colon + 1));
        if (id == 0) return std::nullopt;
        names.push_back(id);
        if (colon == pathName.npos) break;
        pathName = pathName.substr(0, colon);
    }
    std::optional<uint16_t> found;
    for (uint16_t type : tree.TypesNamed(names.front())) {
        const std::optional<NameMatch> match = Match(tree, type, names);
        // A path that reaches up to the root wins; otherwise the first type that fits the given
        // part is kept.
        if (match && match->outermost == 0) return type;
        if (match && !found) found = type;
    }
    return found;
}

std::vector<uint16_t> FindByFullName(const Tree& tree, std::string_view name) {
    std::vector<uint16_t> types;
    const std::optional<NameIds> names = ParseName(tree, name);
    if (!names || HasAny(*names)) return types;
    for (const NameMatch& match : FindMatches(tree, *names)) types.push_back(match.type);
    return types;
}

Surroundings::Surroundings(const Tree& tree, uint16_t type) : tree_(tree), type_(type) {
    for (uint16_t around : ChainWithRoot(tree, type)) names_.push_back(tree.types[around].name);
}

// Gives the common ancestor of both types if it is the direct parent of `outermost`, which means
// that the name reaches exactly up to the shared part.
std::optional<uint16_t> Surroundings::SharedRightAbove(uint16_t outermost, uint16_t type) const {
    if (outermost == 0) return std::nullopt;
    const uint16_t parent = tree_.ParentOf(outermost);
    // Most types of a common name lie elsewhere: their surroundings need no closer look.
    if (std::find(names_.begin(), names_.end(), tree_.types[parent].name) == names_.end()) return std::nullopt;
    const uint16_t common = CommonAncestor(tree_, type_, type);
    return common == parent ? std::optional(common) : std::nullopt;
}

std::optional<uint16_t> FindByRelativeName(const Tree& tree, uint16_t type, std::string_view name, Use use) {
    const std::optional<NameIds> names = ParseName(tree, name);
    if (!names || HasAny(*names)) return std::nullopt;
    const Surroundings surroundings(tree, type);
    for (const NameMatch& match : FindMatches(tree, *names)) {
        if (match.type == 0) continue;
        std::optional<uint16_t> found = surroundings.SharedRightAbove(match.outermost, match.type);
        if (!found) found = surroundings.SharedRightAbove(match.type, match.type);  // a name longer than needed
        if (!found) continue;
        const uint16_t common = *found;
        // Matches are judged in the order found and the first that fits is taken. Differs goes on
        // to the next one, while NoneAtAll ends the whole search.
        switch (Judge(tree, type, common, match.type, use)) {
            case Verdict::Fits:
                return match.type;
            case Verdict::NoneAtAll:
                return std::nullopt;
            case Verdict::Differs:
                break;
        }
    }
    return std::nullopt;
}

}  // namespace weft::treestore
