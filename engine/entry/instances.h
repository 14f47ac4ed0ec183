#pragma once

#include "engine/entry/handles.h"

namespace weft::engine {

/// What an instance leaves behind: exits hear that it goes, and a profiled one writes its report. Called once, after
/// the instance was taken from the table.
void EndInstance(Instance& instance, MapEnvironment* environment);

}  // namespace weft::engine
