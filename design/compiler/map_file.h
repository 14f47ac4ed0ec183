// The compiled map as a file, in the byte order and character set of its target.

#pragma once

#include <vector>

#include "design/compiler/model/compilation.h"

namespace weft::compiler {

/// Throws CompileError when a part has become too large for the file.
std::vector<uint8_t> WriteCompiledMap(const Compilation& compilation);

}  // namespace weft::compiler
