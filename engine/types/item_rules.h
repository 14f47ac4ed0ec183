// What all who read or write items share.

#pragma once

#include <algorithm>
#include <string_view>

#include "engine/types/input_plan.h"
#include "engine/types/stops.h"
#include "engine/workspace/objects.h"

namespace weft::engine {

using Fault = ObjectFault;

/// Sizes of 0 are no limits.
inline Fault SizeFault(size_t size, size_t least, size_t most) {
    if (size >= least && (most == 0 || size <= most)) return Fault::None;
    return least == most ? Fault::WrongSize : size < least ? Fault::TooShort : Fault::TooLong;
}

/// Pads leave the value, but never so many that it is shorter than the item may be. Data of pads alone have no value.
std::string_view WithoutPads(const InputItem& item, std::string_view data);

/// Whether the restriction, a character class that allows, allows every character.
bool FitsCharacters(const TextState& state, const InputRestriction& restriction, const Charset& set,
                    std::string_view value);

/// Where the data of an item end some of whose characters are written as others: \" is data, though " ends the item.
/// Their size when nothing ends them.
size_t EndOfSubstituted(TextState& state, const CharacterClass& characters, const Charset& set, const StopSet& stops,
                        std::string_view data);

}  // namespace weft::engine
