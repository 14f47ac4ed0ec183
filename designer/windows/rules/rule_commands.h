// The menu Rule: what works inside the rule bar.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> RuleCommands();

}  // namespace weft::designer
