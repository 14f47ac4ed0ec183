/*
 * Gives null for each query, table or database it is asked about, without a look at the names it
 * gets.
 */
#include "design/compiler/database_info.h"

namespace weft {

std::optional<std::vector<uint8_t>> RetrieveQueryInfo(const DatabaseCard&) {
    return std::nullopt;
}

std::optional<std::vector<uint8_t>> RetrieveTableInfo(const DatabaseCard&) {
    return std::nullopt;
}

std::optional<std::vector<uint8_t>> RetrieveDatabaseInfo(std::u16string_view, std::u16string_view) {
    return std::nullopt;
}

}  // namespace weft
