// Breakpoints by keys, and which kind of run the person wants.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> DebugCommands();

}  // namespace weft::designer
