// A stretch of a card's bytes, counted from the beginning of its data.
#pragma once

#include <cstdint>

namespace weft::xml {

struct Extent {
    uint32_t begin = 0, end = 0;

    uint32_t Length() const { return end - begin; }
    bool operator==(const Extent&) const = default;
};

}  // namespace weft::xml
