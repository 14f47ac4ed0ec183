// The shortest way through a card as spreadsheets write it: rows of plain items and of texts that may stand in quotes,
// where commas and line ends are data. Rows that follow right ones are read in one loop, as long as nothing about them
// is unusual. Private to this folder.

#pragma once

#include <cstdint>
#include <vector>

#include "engine/input/record_scan.h"
#include "engine/types/cell_objects.h"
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
    using Quoted = InputComponent::Quoted;

    struct Column {
        const InputType* type = nullptr;
        Quoted quoted = Quoted::Never;
        bool mayBeEmpty = false;
        uint8_t objects = 1;  ///< that one with data stands for
        // Of an item.
        RecordScan::Field field;
        bool hasForm = false;  ///< `field` knows the usual values; ItemCheck all
        bool isReleased = false;
    };
    struct Form {
        const InputType* row = nullptr;
        const InputSyntax* lineEnd = nullptr;
        const StopSet* stops = nullptr;
        bool isUsable = false;
        char delimiter = 0, quote = 0;
        bool endsWithLf = false, endsWithCrLf = false;  ///< which line ends there may be
        bool hasUtf8 = false, countsEmpty = false;
        RowUse use = RowUse::None;
        std::vector<Column> columns;
        size_t fewest = 0;  ///< the row may end behind so many of them
        CellObjects cells;
    };

    const Form& FormOf(const InputType& row, const InputSyntax& lineEnd);
    bool Plan(Form& form) const;
    static bool TakeLineEnds(const InputSyntax& lineEnd, Form& form);
    void PlanColumn(const InputComponent& component, Form& form) const;

    CardReader& r_;
    Form form_;
};

}  // namespace weft::engine
