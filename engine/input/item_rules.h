// What both ways of reading an item share.

#pragma once

#include <algorithm>
#include <string_view>

#include "engine/input/card_reader.h"

namespace weft::engine {

/// Sizes of 0 are no limits.
inline Fault SizeFault(size_t size, size_t least, size_t most) {
    if (size >= least && (most == 0 || size <= most)) return Fault::None;
    return least == most ? Fault::WrongSize : size < least ? Fault::TooShort : Fault::TooLong;
}

/// Pads leave the value, but never so many that it is shorter than the item may be. Data of pads alone have no value.
std::string_view WithoutPads(const InputItem& item, std::string_view data);

}  // namespace weft::engine
