// Remarks and audit settings for the object where the person is.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> EntryCommands();

}  // namespace weft::designer
