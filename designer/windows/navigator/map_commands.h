// What the menu Map does to maps themselves; building and running them are commands of the shell.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> MapCommands();

}  // namespace weft::designer
