// Cut, copy, paste, delete, insert, find and print: each exists once and goes to the view that has the focus.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> EditCommands();

}  // namespace weft::designer
