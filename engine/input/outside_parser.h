// Types that the engine does not read itself: an exit parses their data and hands over the objects one by one.

#pragma once

#include "engine/input/card_reader.h"

namespace weft::engine {

/// The object of the type that the exit found at `at`; none when it refused the data.
Found ReadOutside(CardReader& reader, const InputType& type, uint32_t at);

}  // namespace weft::engine
