// The short way through the records that most cards are made of: plain items, one of each, between delimiters of one
// byte, of fixed width, or each between texts of its own. It takes a record only when everything in it is right, and
// finds what ReadGroup would find; "false" leaves the record to that, from its start. Private to this folder.

#pragma once

#include <cstdint>
#include <optional>

#include "engine/input/item_check.h"
#include "engine/input/record_scan.h"
#include "engine/types/stops.h"

namespace weft::engine {

class CardReader;
struct Context;
struct Found;

class FlatReader {
  public:
    FlatReader(CardReader& reader, ItemCheck& check, bool passesRows);

    bool Read(const Context& context, Found& found);

    /// Occurrences of a component that follow right ones, as long as they are plain records and right too. Those that
    /// were recorded; `at` moves behind them.
    /// `release`: of the group that they are in.
    uint32_t ReadRun(const InputComponent& component, const InputSyntax* release, uint32_t& at, uint32_t most);

  private:
    struct Fields;

    bool ReadDelimited(Found& found);
    bool ReadFixed(const Context& context, Found& found);
    bool ReadTagged(Found& found);
    bool Record(const Fields& fields, Found& found);
    const StopSet& StopsInside(const InputType& record, const SyntaxLiteral& delimiter);
    const RecordScan* ScanOf(const InputType& type, const InputSyntax* release);
    RowUse RowsOf(const InputType& type) const;

    struct KnownScan {
        const InputType* type = nullptr;
        const StopSet* stops = nullptr;
        const InputSyntax* release = nullptr;
        std::optional<char> releaseByte;
        RecordScan scan;
    };
    struct Stops {
        const StopSet* around = nullptr;
        const SyntaxLiteral *delimiter = nullptr, *release = nullptr;

        bool operator==(const Stops&) const = default;
    };

    CardReader& r_;
    ItemCheck& check_;
    const bool passesRows_;
    KnownScan scan_;
    RecordScan::Result records_;
    Stops stops_;  // what stopsInside_ was made of
    const StopSet* stopsInside_ = nullptr;
};

}  // namespace weft::engine
