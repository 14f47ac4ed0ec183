// Calls of rules that leave the engine: EXIT, RUN, GET, PUT, function libraries and the like.

#pragma once

#include <cstdint>

#include "formats/calls/exit_param.h"

namespace weft::maprun {

/// An ExitHook of the engine; `user` is the run's RunFiles, whose map may be missing while a map is unloaded.
int32_t CallExit(void* user, uint16_t callType, const char* command, const char* dataName, EXITPARAM* parameters);

}  // namespace weft::maprun
