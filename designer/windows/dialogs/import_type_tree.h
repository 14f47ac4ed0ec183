// Makes a type tree of a script, and lists what is wrong with it, line by line.
#pragma once

#include <span>

#include "designer/kit/command.h"

namespace weft::designer {

std::span<const Command> ImportCommands();
/// The person changes it now: the next import begins with its name and that of its tree.
void NoteScript(const QString& path);

}  // namespace weft::designer
