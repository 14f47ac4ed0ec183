// Where the cards of the map that runs have their data: its files and commands.

#pragma once

#include <functional>
#include <string>

#include "design/mapcheck/findings.h"
#include "design/mapcheck/map_table.h"

namespace weft::mapcheck {

void CheckCardFiles(const MapPlace& map, const std::u16string& name, const std::function<void(Finding)>& report);

}  // namespace weft::mapcheck
