// Compiled maps from files of the caller.

#pragma once

#include <string>

#include "engine/base/environment.h"
#include "formats/compiled_map_reader.h"

namespace weft::engine {

/// Throws MapLoadError: kMapOpenMapFailed, `otherFormat` for a map of another format, or what is wrong with the
/// content.
CompiledMap ReadCompiledMap(Environment environment, const std::string& path, RunCode otherFormat = kMapReadMapFailed);

}  // namespace weft::engine
