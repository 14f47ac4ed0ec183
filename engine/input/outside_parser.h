// Types that the engine does not read itself: an exit parses their data and hands over the objects one by one. Exits
// may also be asked about objects that were found.

#pragma once

#include "engine/input/card_reader.h"

namespace weft::engine {

/// The object of the type that the exit found at `at`; none when it refused the data.
Found ReadOutside(CardReader& reader, const InputType& type, uint32_t at);

/// False when the exit of the object's type refuses it. It is asked about those that the card wants to be verified.
bool IsConfirmed(CardReader& reader, const Found& found);

}  // namespace weft::engine
