// Cards as callers know them: CARDINFO records.

#pragma once

#include <span>
#include <vector>

#include "engine/base/card_source.h"
#include "engine/map/text_sets.h"
#include "formats/calls/card_info.h"
#include "formats/compiled_map_reader.h"

namespace weft::engine {

/// Of an output card.
inline bool MayStayEmpty(uint16_t successAction) {
    return successAction == OnSuccess::Delete || successAction == OnSuccess::WithContent;
}

/// One card of the compiled map itself.
CARDINFO DescribeCard(const CompiledMap& map, const TextSets& texts, CardId index);
/// Whether the record has room for the card's file name or command: what is cut would name something else.
bool HasRoomForCommand(const CompiledMap& map, CardId index);

/// Changes what cards are opened with. False, and some cards may have changed, when a record names a card that the map
/// does not have: its number counts from 1 over all cards, inputs first.
bool ApplyOverrides(const CompiledMap& map, std::span<const CARDINFO> overrides, ById<CardId, CardSource>& sources);

/// By a card's number as above; null when there is none.
std::optional<CardId> CardIndex(const CompiledMap& map, uint32_t number);

}  // namespace weft::engine
