// Memory that runs out when a test wants it to.
#pragma once

#include <cstdint>

namespace weft::test {

/// How many allocations of this thread succeed from now on; below 0: all.
extern thread_local constinit int64_t allocationsLeft;

}  // namespace weft::test
