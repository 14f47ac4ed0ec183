// What leaves the designer with a whole map source: its text, and its revisions under source control.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> SourceCommands();

}  // namespace weft::designer
