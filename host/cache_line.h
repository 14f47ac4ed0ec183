// What different threads write lies this many bytes apart, or each write makes the others wait for their memory.
#pragma once

#include <cstddef>

namespace weft {

inline constexpr size_t kCacheLine = 64;

}  // namespace weft
