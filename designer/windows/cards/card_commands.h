// The menu Card, for card windows, navigator and torn-off cards alike.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> CardCommands();

}  // namespace weft::designer
