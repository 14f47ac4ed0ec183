// The shortest way through a card as spreadsheets write it: rows of plain items and of texts that may stand in quotes,
// where commas and line ends are data. Rows that follow right ones are read in one loop, as long as nothing about them
// is unusual. Private to this folder.

#pragma once

#include <cstdint>
#include <vector>

#include "engine/input/record_scan.h"
#include "engine/types/stops.h"

namespace weft::engine {

class CardReader;

class QuotedRows {
  public:
    explicit QuotedRows(CardReader& reader) : r_(reader) {}

    /// How many were recorded, each with the line end before it, or behind it when that is the row's own; `at` moves
    /// behind them.
    uint32_t Read(const InputComponent& component, const InputSyntax& lineEnd, uint32_t& at, uint32_t most);

  private:
    class Pass;

    struct Column {
        RecordScan::Field field;
        bool mayBeQuoted = false, isInQuotes = false, mayBeEmpty = false, isReleased = false;
        const InputType* type = nullptr;  ///< of an item
        bool hasForm = false;             ///< `field` knows the usual values; ItemCheck all
        uint8_t objects = 1;              ///< that one with data stands for
        /// Its types that somebody wants as objects: its own, and of a text in a group the text's and both partitions'.
        TypeId recorded{}, text{}, inQuotes{}, plain{};
        uint8_t level = 1;  ///< of the text, below the row
    };
    struct Form {
        const InputType* row = nullptr;
        const StopSet* stops = nullptr;
        bool isUsable = false;
        char delimiter = 0, quote = 0;
        bool endsWithLf = false, endsWithCrLf = false;  ///< which line ends there may be
        bool hasUtf8 = false, countsEmpty = false;
        RowUse use = RowUse::None;
        TypeId recorded{};  ///< the row's type, if somebody wants it
        std::vector<Column> columns;
        size_t fewest = 0;  ///< the row may end behind so many of them
    };
    struct Cell {
        uint32_t start = 0, length = 0;  ///< with quotes
        enum class Kind : uint8_t { Plain, InQuotes, Released, Absent } kind = Kind::Plain;
    };

    const Form& FormOf(const InputType& row, const InputSyntax& lineEnd);
    bool Plan(const InputType& row, const InputSyntax& lineEnd, const StopSet& stops, Form& form) const;
    void RecordCells(const Form& form, std::string_view data, uint32_t offset, uint8_t level);
    void Flush(uint32_t offset);

    CardReader& r_;
    Form form_;
    std::vector<Object> objects_;
    std::vector<Cell> cells_;  // of one row
    std::string value_;
};

}  // namespace weft::engine
