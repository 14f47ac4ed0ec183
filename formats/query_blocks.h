// What a compiled map carries about a database card: made from a query file and a type tree when the map is compiled,
// read by the database adapters when it runs. The records hold only characters, so they have no gaps; numbers are
// decimal texts, offsets count from the end of the QueryBlock. Behind it lie the texts, then a ColumnEntry a column.
//
// Last, for rows in which an item spells its numbers or dates otherwise than databases: a text for each column, with
// its zero. It is the item's pattern (patterns.h), "{DD/MM/YY}", or empty.

#pragma once

#include <charconv>
#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "formats/patterns.h"

namespace weft {

/// A field may be full, without a zero.
template <size_t kSize>
size_t NumberIn(const char (&field)[kSize]) {
    size_t value = 0;
    std::from_chars(field, field + kSize, value);
    return value;
}

template <size_t kSize>
void PutNumber(char (&field)[kSize], size_t number) {
    std::to_chars(field, field + kSize, number);
}

struct QueryBlock {
    char szVersion[4];   ///< "003"
    char szType[10];     ///< the beginning of DatabaseType::keyword, which tells all of them apart
    char cForm;          ///< 'F' rows of fixed columns, 'D' delimited ones
    char szPath[100];    ///< for messages: query file, database and query; empty when that does not fit
    char cQualified;     ///< 'Y', 'N', or zero when the query file does not tell
    char szSurround[4];  ///< what stands around names; no zero behind four characters
    char Connection[336];
    char nKeysAt[6], nKeys[6];  ///< of a table: names of its key columns, each with its zero
    char nText[6];              ///< length of the statement, or of the table's name, at 0
    char nColumnsAt[6], nColumns[6];
    char nTriggerAt[6], nTrigger[6];
    char nTablesAt[6], nTables[6];  ///< of a query: the tables that it reads, parted by commas or zeros
    char nExtraAt[6], nExtra[6];    ///< the card's options
    char Layout[136];               ///< a RowLayout
    char cRelease;
};
static_assert(sizeof(QueryBlock) == 659);

struct RowLayout {
    char nDelimiter[4], nTerminator[3];
    char cHasRelease;  ///< '0' when it has one
    char Delimiter[64], Terminator[64];
};
static_assert(sizeof(RowLayout) == sizeof(QueryBlock::Layout));

struct ColumnEntry {
    char szName[33];
    char cBinary;           ///< 'Y' when the item holds no characters
    char nKind[4];          ///< 0 number, 1 text, 2 date and time
    char nPresentation[4];  ///< of binary items
    char cSigned;           ///< 'Y', 'N', or a blank for a text
    /// Bytes; then "B" where the highest comes first, ".2" for decimals without a point; then "+" when the item also
    /// stands for all columns that follow.
    char nSize[11];
    char nLanguage[3], nCharset[3];
};
static_assert(sizeof(ColumnEntry) == 60);

/// Of ColumnEntry::nPresentation. Numbers of the first two and dates are characters, and so are texts, with 0.
struct ColumnPresentation {
    enum Value : uint8_t { Integer = 0, Decimal = 1, Zoned = 2, Float = 3, Packed = 4, BinaryCoded = 5, Bytes = 12 };
};

/// The text behind the columns for one number; empty when databases would write all such numbers in this way, and take
/// them.
std::string NumberInRows(const NumberPattern& pattern);
/// All of these texts; nothing when each is empty.
std::string ListPatterns(std::span<const std::string> patterns);

/// For people: query file, database, and query or table, then the card's options; empty when the block is cut off.
std::string PlaceInDatabase(std::string_view block, std::string_view options);

/// Stands as a release character in the data of an output card whose rows have none: whatever a value holds is to reach
/// its column.
inline constexpr char kUnseenRelease = '\x1B';

/// What a DBQUERY or DBLOOKUP with a literal query file carries: this, the type's keyword, source, user, password and
/// the text behind the database's name, each with its zero.
inline constexpr char kDatabaseBlockMark[] = "DBInfoBlock";

}  // namespace weft
