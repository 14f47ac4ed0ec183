// What can be done to the rows of the output card that has the keys.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> RowCommands();

}  // namespace weft::designer
