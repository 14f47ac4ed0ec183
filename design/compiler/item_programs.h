// Item programs (formats/item_program.h): how the objects of an output card are built, from its object tree and types.

#pragma once

#include "design/compiler/model/compilation.h"

namespace weft::compiler {

/// Appends the card's program and those of the types that it calls and that have none yet.
void CompileItemProgram(Compilation& compilation, CardId card);

}  // namespace weft::compiler
