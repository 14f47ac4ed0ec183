#pragma once

#include "engine/entry/handles.h"

namespace weft::engine {

/// What an instance leaves behind: exits hear that it goes, and a profiled one writes its report. Called after the
/// instance was taken from the table; one that still runs does it behind its run.
void EndInstance(Instance& instance, MapEnvironment* environment);

/// Tells the exits that an unloaded map goes, when none of its instances is left.
void EndMap(OpenMap& open, MapEnvironment* environment);

}  // namespace weft::engine
