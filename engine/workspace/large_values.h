// Values that are too large for memory go through the engine in pieces, wherever nobody has to see them whole.

#pragma once

#include <cstdint>

namespace weft::engine {

struct LargeValues {
    /// For trials WEFT_LARGE says from which size on values are large.
    LargeValues();

    uint32_t least = 256 * 1024;  ///< what has more bytes is large
    uint32_t pieceSize = 64 * 1024;
    uint32_t mostInMemory = 4 * 1024 * 1024;  ///< of values that are kept beside a card's data
};

extern const LargeValues largeValues;

inline bool IsLarge(uint64_t size) {
    return size > largeValues.least;
}

}  // namespace weft::engine
