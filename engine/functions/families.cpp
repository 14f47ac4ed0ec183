#include "engine/rules/functions.h"

namespace weft::engine {

/// A rule that calls a function without a row gets NONE.
void AddFunctions(FunctionTable&) {}

}  // namespace weft::engine
