// What a compiled map carries about the databases that its cards and rules use. Not there yet: every call fails.

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace weft {

/// What a database card names.
struct DatabaseCard {
    std::u16string_view queryFile, database, table, command;
    uint32_t typeTree = 0;
    uint16_t type = 0;
};

/// The bytes for the compiled map, or null: for an input card, an output card, and a DBQUERY or DBLOOKUP with literals
/// for its query file and database.
std::optional<std::vector<uint8_t>> RetrieveQueryInfo(const DatabaseCard& card);
std::optional<std::vector<uint8_t>> RetrieveTableInfo(const DatabaseCard& card);
std::optional<std::vector<uint8_t>> RetrieveDatabaseInfo(std::u16string_view queryFile, std::u16string_view database);

}  // namespace weft
