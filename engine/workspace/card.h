// One card of a run: its data and the objects found in them or built for it.

#pragma once

#include <cstdint>
#include <string_view>

#include "engine/workspace/card_data.h"
#include "engine/workspace/objects.h"
#include "formats/compiled_map.h"

namespace weft::engine {

struct Card {
    Card(uint16_t cardIndex, const CardRecord& cardRecord, PagePool& pool, size_t typeCount,
         CardObjects::OpenWorkFile openWorkFile)
        : index(cardIndex), record(cardRecord), objects(pool, typeCount, std::move(openWorkFile)) {}

    const uint16_t index;  ///< in the card table of the compiled map, from 0
    const CardRecord& record;
    CardData data;
    CardObjects objects;

    ObjectRef root;               ///< the card's own object; none while it has no data
    bool emptyIsPresent = false;  ///< empty items are values, not NONE

    /// The value of an object: its bytes in the data, or those that were kept for it.
    std::string_view ValueOf(ObjectRef ref, const Object& object, Arena& arena) {
        if (object.flags.Has(ObjectFlag::OwnValue)) return arena.Keep(objects.StoredValue(ref));
        return data.Get(object.start, object.length, arena);
    }
};

}  // namespace weft::engine
