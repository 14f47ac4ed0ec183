// How a database card names its information: "00A3" in the compiled map, "00A301000000" for who runs the map.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace weft {

struct DatabaseKey {
    uint16_t entry = 0;  ///< id in Pool::Database; four digits, the highest first
    uint32_t map =
        0;  ///< the engine's number for the loaded map; eight digits, the lowest byte first; 0 leaves them out

    bool operator==(const DatabaseKey&) const = default;
};

/// In place of an entry: just the rows of the compiled map's card with that number, from 0, for one that became a card
/// of a database when the map was started.
constexpr uint16_t RowsOfCard(uint16_t card) {
    return static_cast<uint16_t>(UINT16_MAX - card);
}

std::string WriteDatabaseKey(const DatabaseKey& key);

/// Null unless the text has exactly 4 or 12 hexadecimal digits, letters in upper case.
std::optional<DatabaseKey> ReadDatabaseKey(std::string_view text);

/// Takes the key from the beginning of a card's text, "00A3 -event 5", with the blanks behind it.
std::optional<DatabaseKey> TakeDatabaseKey(std::string_view& text);

}  // namespace weft
