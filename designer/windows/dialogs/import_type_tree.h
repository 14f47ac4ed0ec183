// Makes a type tree of a script, and lists what is wrong with it, line by line.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> ImportCommands();

}  // namespace weft::designer
