// Characters that got lost when texts went into other character sets.

#pragma once

#include <cstdint>

namespace weft {

/// How many the conversions of this thread have dropped or replaced because the new set lacks them.
extern thread_local constinit uint64_t lostCharacters;

}  // namespace weft
