// Texts that a rule hands to a map that it runs: they arrive in the character set that the texts of their card have,
// and in UTF-8 where those differ.
#pragma once

#include <string>
#include <string_view>

#include "maprun/open_file.h"
#include "maprun/run_records.h"

namespace weft::maprun {

/// Whether a text of that set is the same in the card's, so that nobody has to see it whole.
bool IsSameInCard(const MapRun& map, uint16_t card, CharsetCode from, CardFile& text);
/// `card`: the number of an input card.
std::string TextForCard(const MapRun& map, uint16_t card, CharsetCode from, std::string text);
/// What a rule has written and joined, with its values sealed (formats/sealed_values.h): those that are no texts stay
/// what they are.
std::string DataForCard(const MapRun& map, uint16_t card, std::string_view sealed);

}  // namespace weft::maprun
