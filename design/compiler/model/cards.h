// Input and output cards of a map.

#pragma once

#include "design/compiler/model/compilation.h"

namespace weft::compiler {

/// Adds the card to the map. Its type tree, whose path is a full one, is opened when no card before it has it; only
/// cards of the compiled map itself may open one. Throws CompileError.
void CompileCard(Compilation& compilation, uint16_t map, const SourceCardEx& card, bool isInput);
/// The same without what only runs ask of a card: where its data are, and how they are read and written.
CompiledCard& AddCard(Compilation& compilation, uint16_t map, const SourceCardEx& card, bool isInput);

}  // namespace weft::compiler
