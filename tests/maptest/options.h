// Execution options by their names.

#pragma once

#include <string_view>

#include "formats/calls/exec_options.h"

namespace weft::maptest {

/// False when there is no such option, or the value does not fit it.
bool SetOption(EXEOPTS& options, std::string_view name, std::string_view value);

}  // namespace weft::maptest
