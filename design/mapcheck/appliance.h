// Maps for the integration appliance: what it does not offer, and the export of maps that it compiles itself.

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "design/compiler/model/source_tree.h"
#include "design/mapcheck/findings.h"
#include "design/mapcheck/map_table.h"

namespace weft::mapcheck {

/// As GetMapRuntime tells it.
enum ApplianceRuntime : uint16_t { kNoAppliance = 0, kExportedRuntime = 1, kCompiledRuntime = 2 };

/// A function in a rule of a map.
bool IsOffered(uint16_t runtime, uint16_t function);

/// A type that a card of the build has, with its tree.
struct UsedType {
    std::string tree;  ///< the file as this machine finds it
    uint16_t type;

    bool operator==(const UsedType&) const = default;
};

/// Reports the component rules below the type that the appliance cannot follow. With kNoAppliance the map was not made
/// for it, but is built for it: then these rules are left out, which is a warning.
void CheckComponentRules(uint16_t runtime, const compiler::SourceTree& tree, uint16_t type, bool isInput,
                         const std::u16string& map, const std::function<void(Finding)>& report);

struct ApplianceExport {
    std::u16string map;
    std::u16string sourcePath;
    std::vector<UsedType> types;
    std::vector<std::pair<std::u16string, std::u16string>> maps;  ///< path of the source, name; the built map first
};
/// Writes "<map>.xml" beside the map source, and a script of each type tree beside it. False when something failed,
/// which is reported.
bool Export(const ApplianceExport& what, const std::function<void(Finding)>& report);

}  // namespace weft::mapcheck
