// What a compiled map carries about the databases that its cards and rules use, from their query files.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "design/compiler/model/compilation.h"

namespace weft::compiler {

/// What a database card names. Empty texts name nothing; the command may then say it all.
struct DatabaseCard {
    std::u16string_view name;
    std::u16string queryFile;
    std::u16string query;  ///< of an input card
    std::u16string database, table, command;
    uint32_t typeTree = 0;
    uint16_t type = 0;
};

// The bytes for Pool::Database: for an input card, an output card, and a DBQUERY or DBLOOKUP with literals for its
// query file and database. They throw a CompileError.

std::vector<uint8_t> RetrieveQueryInfo(const Compilation& compilation, const DatabaseCard& card);
std::vector<uint8_t> RetrieveTableInfo(const Compilation& compilation, const DatabaseCard& card);
std::vector<uint8_t> RetrieveDatabaseInfo(const Compilation& compilation, const std::u16string& queryFile,
                                          const std::u16string& database);

}  // namespace weft::compiler
