// How the rows of a card look: what its query block tells, or what rules get.

#pragma once

#include <string>
#include <vector>

#include "adapters/db/framework/driver.h"
#include "formats/charsets.h"
#include "formats/query_blocks.h"

namespace weft::db {

/// How the card has one column.
struct CardColumn {
    bool isRaw = false;     ///< its bytes are no characters
    bool isNumber = false;  ///< a number in characters
    char rawNumber = '\0';  ///< 'i' a whole, 'f' a floating number of `size` bytes
    bool isSigned = false;
    size_t size = 0;  ///< bytes; 0: the database's width counts
    CharsetCode charset = 0;
    std::string name;
};

struct RowFormat {
    bool isFixed = false;
    std::string delimiter = "|", terminator = "\r\n";
    char release = '!';
    std::vector<CardColumn> columns;  ///< none: each as the database has it

    RowFormat() = default;
    explicit RowFormat(const QueryBlock& block);
};

/// Whether two bytes make a character of the set when this is the first; then no separator begins at the second.
bool IsLeadByte(uint8_t byte, CharsetCode charset);

/// What the card holds becomes text for the database, and back. Null: it cannot be.
std::string FromCard(std::string bytes, const CardColumn& column);
std::string ToCard(std::string text, const CardColumn& column);

}  // namespace weft::db
