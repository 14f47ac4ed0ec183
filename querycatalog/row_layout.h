// The rows of a database card as its type tree has them.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "design/treestore/treestore.h"
#include "formats/query_blocks.h"

namespace weft::querycatalog {

struct Row {
    char form = 'D';  ///< as in QueryBlock
    char release = '\0';
    RowLayout layout{};
    std::vector<ColumnEntry> columns;
    std::vector<std::string> patterns;  ///< of the columns, see QueryBlock
};

/// Finds the group of a row in a card's type: the one named Row or ProcedureCall, else the first whose parts have fixed
/// places or a delimiter. False when there is none. Without a tree the row has no columns.
bool DescribeRow(TypeTreeHandle tree, uint16_t type, std::string_view lineEnd, Row& row);

/// Why a card of this type cannot be loaded row by row, for people; empty when it can.
std::string FindNoRow(TypeTreeHandle tree, uint16_t type, std::string_view lineEnd);

}  // namespace weft::querycatalog
