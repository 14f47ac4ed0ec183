// What the calls of functional maps mean for the cards of the maps that take part.

#pragma once

#include "design/compiler/model/compilation.h"

namespace weft::compiler {

/// A group that a map is called with has to be of the type tree of its card: no other tree's parts would be found in
/// it. Throws CompileError.
void CheckArguments(const Compilation& compilation);

/// Output cards that call maps whose own outputs are referred to count as referred to as well.
void MarkCallingCards(Compilation& compilation);

/// GETANDSET on a card of a called map changes the objects that were handed to it: marks the compiled map's cards from
/// which they come.
void MarkChangedCards(Compilation& compilation);

}  // namespace weft::compiler
