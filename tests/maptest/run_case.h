// Runs a case on the real road: type trees from scripts, maps through the map source store and the compiler, run by the
// run library.

#pragma once

#include <functional>
#include <string>

#include "tests/maptest/case_file.h"

namespace weft::maptest {

/// `folder` is empty and belongs to the case. `report` gets each difference, as text of one or more lines.
void RunCase(const Case& testCase, const std::string& folder, const std::function<void(const std::string&)>& report);

}  // namespace weft::maptest
