#include "tools/buildmap/reader_warnings.h"

#include <sstream>
#include <vector>

#include "design/treestore/treestore.h"

namespace {

std::string NameOf(TypeTreeHandle tree, uint16_t type) {
    char name[4096] = {};
    GetReversePathName(tree, type, name, sizeof name - 1);
    return name;
}

/// Those types, and all that their data consist of.
std::set<uint16_t> WithTheirParts(TypeTreeHandle tree, const std::set<std::string>& types) {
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
        if (!GetComponentEx(tree, record, i, &field) || field.bIDFlag || !IsBare(tree, field.hType)) return false;
    }
    return count != 0;
}

/// "HostFile Shop" of a warning about what a reader cannot tell in its data; empty for other messages.
std::string GroupToRead(const std::string& line) {
    constexpr const char* kOfReaders[] = {"cannot be told from component", "may repeat, but where one ends"};
    for (const char* sentence : kOfReaders) {
        if (line.find(sentence) == line.npos) continue;
        const size_t begin = line.find("' of '") != line.npos ? line.find("' of '") + 6 : line.find(" of '") + 5;
        return line.substr(begin, line.find('\'', begin) - begin);
    }
    return {};
}

}  // namespace

std::string WithoutNeedlessWarnings(const std::string& messages, const std::string& treePath,
                                    const std::set<std::string>& read) {
    constexpr const char* kSummary = "The analysis of the type tree has warnings.";
    std::set<std::string> names;
    if (const TypeTreeHandle tree = OpenTypeDB(treePath.c_str(), kTreeRead)) {
        for (const uint16_t type : WithTheirParts(tree, read)) names.insert(NameOf(tree, type));
        CloseTypeDB(tree);
    }
    std::istringstream lines(messages);
    std::string rest, line;
    bool hasMore = false;
    while (std::getline(lines, line)) {
        const std::string group = GroupToRead(line);
        if (!group.empty() && !names.contains(group)) continue;
        hasMore |= line.find(kSummary) == line.npos && !line.empty();
        rest += line + "\n";
    }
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
