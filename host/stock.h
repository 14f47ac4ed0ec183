// Things that are kept for later use, as making them takes long.
#pragma once

#include <new>
#include <utility>
#include <vector>

namespace weft {

/// For destructors: without memory to keep it, the thing goes.
template <class Thing>
void PutBack(std::vector<Thing>& stock, Thing thing) noexcept {
    try {
        stock.push_back(std::move(thing));
    } catch (const std::bad_alloc&) {
    }
}

}  // namespace weft
