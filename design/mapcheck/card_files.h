// Where the cards of the map that runs have their data: its files and commands.

#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "design/mapcheck/findings.h"
#include "design/mapcheck/map_table.h"
#include "design/mapcheck/rule_text.h"

namespace weft::mapcheck {

/// A file that a rule writes by itself, as far as its text tells.
struct FileOfRule {
    std::u16string function, path;
    Finding place;  ///< of the rule
};
/// With PUT, or with the options of a RUN.
std::vector<FileOfRule> FilesOfRule(const RuleText& rule);

/// `written`: by the rules of the map and of those that it calls.
void CheckCardFiles(const MapPlace& map, const std::u16string& name, std::span<const FileOfRule> written,
                    const std::function<void(Finding)>& report);

}  // namespace weft::mapcheck
