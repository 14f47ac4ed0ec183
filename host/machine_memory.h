// How much memory there is, for those who may take more of it where there is more.
#pragma once

#include <cstdint>

namespace weft {

/// In bytes, whoever uses it. Less where a container or a service may only have a part.
uint64_t MachineMemory();

}  // namespace weft
