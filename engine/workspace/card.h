// One card of a run: its data, the objects found in them or built for it, and the values that differ from the data.

#pragma once

#include <cstdint>
#include <string_view>

#include "engine/workspace/card_data.h"
#include "engine/workspace/objects.h"
#include "formats/compiled_map.h"

namespace weft::engine {

class Card {
  public:
    uint16_t index = 0;  ///< in the card table of the compiled map, from 0
    const CardRecord* record = nullptr;
    CardData data;
    CardObjects objects;

    /// The card's own object; none while it has no data.
    ObjectRef root;
    /// Empty items count as present (they are not NONE).
    bool emptyIsPresent = false;

    /// The bytes of an object, from the data or from the value store.
    std::string_view BytesOf(const Object& object, Arena& arena);
    /// Keeps a value that is not what the data hold; the object gets ObjectFlag::OwnValue, its start and length.
    void StoreValue(Object& object, std::string_view value);
};

}  // namespace weft::engine
