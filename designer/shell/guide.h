// The guide that is installed with the programs, as pages to read and to follow links in.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> GuideCommands();

}  // namespace weft::designer
