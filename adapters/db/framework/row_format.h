// How the rows of a card look: what its query block tells, or what rules get.

#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "adapters/db/framework/driver.h"
#include "adapters/db/framework/item_spelling.h"
#include "formats/charsets.h"
#include "formats/query_blocks.h"

namespace weft::db {

/// Between the characters of a card and the UTF-8 of the database.
class TextConverter {
  public:
    virtual ~TextConverter() = default;
    virtual void FromCard(std::string& text) = 0;
    /// Answers the first character that the card's set lacks, and has a substitute now; 0: it has all.
    virtual char32_t ToCard(std::string& text) = 0;
};

/// How the card has one column.
struct CardColumn {
    enum class Form : uint8_t { Text, Number, Zoned, Integer, Float, Packed, Bytes, Unknown };

    Form form = Form::Text;
    bool isSigned = false, hasHighestFirst = false;  ///< of whole numbers
    int places = 0;                                  ///< decimals of packed and zoned ones, which have no point
    size_t size = 0;                                 ///< bytes; 0: the database's width counts
    CharsetCode charset = 0;
    bool hasPairs = false;  ///< two bytes may make a character, see IsLeadByte
    std::string name;
    std::shared_ptr<const ItemSpelling> spelling;  ///< of numbers and dates; null: as databases write them

    /// Any byte may be in it.
    bool IsRaw() const { return form >= Form::Integer; }
};

/// A column of the database with what the card says of it.
struct Field {
    const Column* column = nullptr;
    CardColumn card;
    bool hasLength = false;                    ///< in delimited rows its length stands in front of it
    size_t width = 0;                          ///< bytes, in fixed rows and of raw values without a length
    std::shared_ptr<TextConverter> converter;  ///< null for bytes
    bool isSpelled = false;                    ///< the column holds what the item has its own way for
    bool isPlain = false;                      ///< the card has a value as the database hands it out
    std::vector<Field> members;                ///< as those of the column

    bool IsNumber() const;
    /// Its times have their zone behind them.
    bool HasZone() const { return isSpelled && card.spelling->HasZone(); }
    /// Databases write small and large floating numbers as "1e-06", which no number of a card can be.
    bool HasExponent(std::string_view value) const;
    /// A value of the card becomes what the database takes, and back. False: it is none.
    bool FromCard(std::string& value) const;
    void ToCard(std::string& value) const;
};

/// What lies behind the head of a block; empty when the block does not hold all of it.
std::string_view BytesBehind(const QueryBlock& block, const char (&at)[6], size_t length);

struct RowFormat {
    bool isFixed = false;
    std::string delimiter = "|", terminator = "\r\n";
    bool mayLackEnd = true;  ///< of the last row: rules put texts as people write them
    char release = '!';
    bool isOneValue = false;          ///< nothing has to be kept apart: it is written as it is
    std::vector<CardColumn> columns;  ///< the items of a row; none: each as the database has it
    bool lastRepeats = false;         ///< the last item stands for all columns from there on

    RowFormat() = default;
    RowFormat(const QueryBlock& block, const DateRules& dates);

    /// What becomes of columns behind the last item.
    enum class WithoutItem : uint8_t { Text, Refused };
    /// 0, DB_COLUMNS_CHANGED when there are more columns than items and these are refused, or DB_NO_PRESENTATION for an
    /// item in a form that databases do not exchange.
    int Match(std::span<const Column* const> columns, WithoutItem rest, Connection* connection,
              std::vector<Field>& fields) const;
};

/// Whether two bytes make a character of the set when this is the first; then no separator begins at the second.
bool IsLeadByte(uint8_t byte, CharsetCode charset);

}  // namespace weft::db
