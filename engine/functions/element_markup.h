// An element of an XML card as it stands in the document, with its tags: the objects of elements lie between or at
// them.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/workspace/card_data.h"
#include "formats/charsets.h"

namespace weft::engine {

struct ElementMarkup {
    uint32_t begin;    ///< in the card's data
    std::string text;  ///< in UTF-8
};

/// `start` and `end`: the element's object. `beginsAtTag`: it begins with the start tag; else inside that or behind it.
/// `set`: the document's. None where it has no such tags there, as with what came out of an entity.
std::optional<ElementMarkup> FindMarkup(CardData& data, CharsetCode set, uint32_t start, uint32_t end, bool beginsAtTag,
                                        Arena& arena);

}  // namespace weft::engine
