// The blocks for compiled maps, put together from what a query file and a type tree tell.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "querycatalog/query_file.h"
#include "querycatalog/row_layout.h"

namespace weft::querycatalog {

/// The texts behind a QueryBlock. For a table: its name and keys, for a query the others.
struct BlockTexts {
    bool isQuery = true;
    std::string path;  ///< "file:database:query"
    std::string text, trigger, tables, keys;
    std::string extra;
};

/// Which text of the connection a map has no room for, for people; empty when it holds them all.
std::string FindNoRoom(const Database& database, Form form);

/// Null `database`: the card's options alone say where the data are. 0 or a QueryFileStatus.
int MakeQueryBlock(const Database* database, Form form, const BlockTexts& texts, const Row& row,
                   std::vector<uint8_t>& block);

std::vector<uint8_t> MakeDatabaseBlock(const Database& database, Form form, std::string_view tail);

}  // namespace weft::querycatalog
