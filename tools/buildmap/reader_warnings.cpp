/*
 * Judges what a reader could get wrong in data that maps read. Both entry functions open the type
 * tree by its path, narrow it down to the types reachable from the input cards' types, and close
 * it before they return. One goes through the tree maker's messages line by line, turns each into
 * a Doubt and drops it when its group is not read or a rule settles it. The other looks in the
 * same set of types for components marked for recovery whose beginning nothing marks. Types are
 * passed around as 16-bit handles of the open tree, so every lookup must come before it is closed.
 */
#include "tools/buildmap/reader_warnings.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <sstream>
#include <vector>

#include "design/treestore/treestore.h"
#include "host/texts.h"

namespace {

std::string NameOf(TypeTreeHandle tree, uint16_t type) {
    // The array starts out as zeros and the call is told one byte less than there is, so the last
    // byte stays zero and even a name that fills the rest is terminated.
    char name[4096] = {};
    GetReversePathName(tree, type, name, sizeof name - 1);
    return name;
}

/// Those types, and all that their data consist of.
std::set<uint16_t> WithTheirParts(TypeTreeHandle tree, const std::set<std::string>& types) {
    // Serves as the result and as the mark of what was visited. A type goes into `open` only when
    // it is new here, so types that contain each other, or are shared by several groups, do not
    // keep the loop going. Handle 0 means no type and is never added.
    std::set<uint16_t> known;
    std::vector<uint16_t> open;
    const auto add = [&](uint16_t type) {
        if (type != 0 && known.insert(type).second) open.push_back(type);
    };
    for (uint16_t type = 1; type <= GetMaxHType(tree); ++type)
        if (types.contains(NameOf(tree, type))) add(type);
    while (!open.empty()) {
        const uint16_t type = open.back();
        open.pop_back();
        // Subtypes count as parts beside the components, so messages about them are still judged
        // when a card names only the type above them.
        for (uint16_t part = GetFirstSubType(tree, type); part != 0; part = GetNextSiblingType(tree, part)) add(part);
        for (uint16_t i = 0; i < GetComponentCount(tree, type); ++i) {
            StructComponentEx component{};
            if (GetComponentEx(tree, type, i, &component)) add(component.hType);
        }
    }
    return known;
}

bool IsBare(TypeTreeHandle tree, uint16_t type) {
    StructControlChar first{}, last{};
    // Bare means that the tree knows neither an initiator nor a terminator for the type; one of
    // the two is enough to make this false.
    return !GetControl(tree, type, kControlInitiator, &first) && !GetControl(tree, type, kControlTerminator, &last);
}

/// Neither a character around or between its fields nor an identifier tells where such a record begins.
bool IsAnywhere(TypeTreeHandle tree, uint16_t record) {
    StructTypeInfo info{};
    if (!GetTypeInfo(tree, record, &info) || info.wGroupFormat == kFormatDelimited || !IsBare(tree, record))
        return false;
    const uint16_t count = GetComponentCount(tree, record);
    for (uint16_t i = 0; i < count; ++i) {
        StructComponentEx field{};
        // One field that is an identifier or has a control character of its own is enough to find
        // the record by. A field that cannot be looked up also ends in false, so that no warning
        // rests on a guess.
        if (!GetComponentEx(tree, record, i, &field) || field.bIDFlag || !IsBare(tree, field.hType)) return false;
    }
    // A type without components gives no grounds for a warning, though the loop above found
    // nothing against it.
    return count != 0;
}

struct Part {
    std::string name, rule;
    uint16_t type = 0;

    /// Whether its rule says which data it takes, as NOT(LEFT($, 3) = "LIN") does.
    bool IsToldByRule() const {
        // The rule has to speak of the data itself, which it does with "$". One that mentions
        // ONERROR does not count, even if it has a "$" as well.
        return rule.find('$') != rule.npos && weft::FindFolded(rule, "ONERROR", 0) == std::string_view::npos;
    }
};

Part PartOf(TypeTreeHandle tree, uint16_t group, uint16_t position) {
    constexpr size_t kLongest = 4096;
    std::string name(kLongest, '\0'), rule(kLongest, '\0');
    StructComponent part{};
    // The call writes into these two buffers, so they must have their full length beforehand and
    // be announced with it.
    part.lpszComponent = name.data();
    part.lpszRule = rule.data();
    part.nMaxComponent = part.nMaxRule = kLongest;
    if (!GetComponent(tree, group, position, &part)) return {};
    // Going through c_str() cuts each buffer at its first zero. Otherwise the strings would keep
    // all 4096 characters, and comparing a name with one from a message would fail. When the
    // lookup fails, the part has no name, no rule and type 0.
    return {name.c_str(), rule.c_str(), part.hType};
}

/// Whether such a rule says where data of the type end, as it stands at what may be their last part.
bool EndsByRule(TypeTreeHandle tree, uint16_t type) {
    std::set<uint16_t> known = {type};
    for (std::vector<uint16_t> open = {type}; !open.empty();) {
        const uint16_t group = open.back(), count = GetComponentCount(tree, group);
        open.pop_back();
        StructTypeInfo info{};
        if (count == 0 || !GetTypeInfo(tree, group, &info)) continue;
        // In a sequence only the last component can stand at the end: with 5 components the loop
        // looks at index 4 alone. In other groups each component may be the last one, so it starts
        // at 0. Parts without a telling rule are opened in turn, and `known` keeps types that
        // contain themselves from being opened twice.
        for (uint16_t i = info.byGroupSubClass == kSequence ? count - 1 : 0; i < count; ++i) {
            const Part part = PartOf(tree, group, i);
            if (part.IsToldByRule()) return true;
            if (known.insert(part.type).second) open.push_back(part.type);
        }
    }
    return false;
}

/// A warning about what a reader cannot tell in the data of a group.
struct Doubt {
    std::string group;                ///< "HostFile Shop"; empty for other messages
    std::vector<std::string> others;  ///< in the order of the message: parts by their names, or one by its number

    static Doubt Read(const std::string& line) {
        constexpr const char* kOfReaders[] = {"cannot be told from component", "may repeat, but where one ends"};
        const auto isThere = [&](const char* sentence) { return line.find(sentence) != line.npos; };
        // Lines about other matters give a Doubt with an empty group, which tells the caller to
        // keep them.
        if (std::ranges::none_of(kOfReaders, isThere)) return {};
        Doubt doubt;
        for (size_t begin = 0; (begin = line.find('\'', begin)) != line.npos;) {
            // Quotes are taken in pairs. Where the closing one is missing, the last character of
            // the line stands in for it, so that `begin` still moves on and the loop ends.
            const size_t end = std::min(line.find('\'', begin + 1), line.size() - 1);
            doubt.others.push_back(line.substr(begin + 1, end - begin - 1));
            begin = end + 1;
        }
        if (doubt.others.empty()) return {};
        // The name quoted last is the group: from 'A', 'B' and 'Order' come the others A and B and
        // the group Order.
        doubt.group = doubt.others.back();
        doubt.others.pop_back();
        constexpr std::string_view kComponent = "Component ";
        // With only the group in quotes, the part is told by its number. The rest of the line from
        // there on is stored, and IsSettled reads just the digits at its front.
        if (doubt.others.empty()) doubt.others.emplace_back(line, line.find(kComponent) + kComponent.size());
        return doubt;
    }

    /// Whether whoever wrote the types has a rule for it.
    bool IsSettled(TypeTreeHandle tree, uint16_t type) const {
        for (uint16_t i = 0; i < GetComponentCount(tree, type); ++i) {
            const Part part = PartOf(tree, type, i);
            // Messages count components from 1 and the tree from 0, so "3 may repeat" means index
            // 2. For a name that does not begin with digits atoi gives 0, which no position
            // equals. A rule at one of the parts in question is enough.
            const bool isMeant =
                std::ranges::find(others, part.name) != others.end() || std::atoi(others.front().c_str()) == i + 1;
            if (isMeant && (part.IsToldByRule() || EndsByRule(tree, part.type))) return true;
        }
        return false;
    }
};

}  // namespace

std::string WithoutNeedlessWarnings(const std::string& messages, const std::string& treePath,
                                    const std::set<std::string>& read) {
    constexpr const char* kSummary = "The analysis of the type tree has warnings.";
    std::map<std::string, uint16_t> groups;
    const TypeTreeHandle tree = OpenTypeDB(treePath.c_str(), kTreeRead);
    if (tree != 0)
        for (const uint16_t type : WithTheirParts(tree, read)) groups.emplace(NameOf(tree, type), type);
    std::istringstream lines(messages);
    std::string rest, line;
    bool hasMore = false;
    while (std::getline(lines, line)) {
        const Doubt doubt = Doubt::Read(line);
        const auto group = groups.find(doubt.group);
        // A group that is missing from `groups` is not reached from any input card, so nobody
        // reads data where the doubt would matter.
        if (!doubt.group.empty() && (group == groups.end() || doubt.IsSettled(tree, group->second))) continue;
        // The summary and blank lines are copied but do not count as news. If nothing else is
        // left, the result is empty instead of a summary without its warnings.
        hasMore |= line.find(kSummary) == line.npos && !line.empty();
        rest += line + "\n";
    }
    if (tree != 0) CloseTypeDB(tree);
    return hasMore ? rest : "";
}

std::string VainRestarts(const std::string& treePath, const std::set<std::string>& read) {
    std::string warnings;
    const TypeTreeHandle tree = OpenTypeDB(treePath.c_str(), kTreeRead);
    if (tree == 0) return warnings;
    for (const uint16_t group : WithTheirParts(tree, read)) {
        StructTypeInfo info{};
        if (GetTypeInfo(tree, group, &info) && info.wGroupFormat == kFormatDelimited) continue;  // such as line ends
        for (uint16_t i = 0; i < GetComponentCount(tree, group); ++i) {
            StructComponentEx component{};
            // Only components at which reading starts again after wrong data are of interest; a
            // failed lookup is passed over like one without that mark.
            if (!GetComponentEx(tree, group, i, &component) || !component.bRecover) continue;
            if (!IsAnywhere(tree, component.hType)) continue;
            warnings += "warning: " + treePath + ": '" + NameOf(tree, group) + "' restarts at '" +
                        NameOf(tree, component.hType) +
                        "', which has no identifier\n"
                        "    Behind two stray bytes all records would be read in the wrong places: see types.md, 9.\n";
        }
    }
    CloseTypeDB(tree);
    return warnings;
}
