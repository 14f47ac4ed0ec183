// Commands of the menu Tools: what belongs to the designer as a whole, or to programs beside it.
#pragma once

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> ToolCommands();

}  // namespace weft::designer
