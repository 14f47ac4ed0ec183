// The shortest way through a card: what comes is like what was just found, nearly always. Occurrences of a component
// that follow right ones are read in one loop, as long as they are plain records, or groups of such, and right too.
// Private to this folder.

#pragma once

#include <cstdint>
#include <vector>

#include "engine/input/record_scan.h"
#include "engine/types/stops.h"

namespace weft::engine {

class CardReader;

/// What was found out about records. It holds as long as the sets of literals do that it names.
struct KnownRecords {
    /// Of a type at places of one kind.
    struct Record {
        const InputType* type = nullptr;
        const InputSyntax* release = nullptr;
        const StopSet* stops = nullptr;
        int depth = 0;
        int recording = 0;  ///< CardReader::RecordingMode
        bool isUsable = false;
        char releaseByte = 0;  ///< 0: there is none
        RecordScan scan;

        /// As far as there is no release character: the record that has one takes the long way.
        std::string_view WithoutReleases(std::string_view data) const {
            return releaseByte == 0 ? data : data.substr(0, data.find(releaseByte));
        }
    };

    std::vector<Record> all;
    size_t latest = 0;
    RecordScan::Result result;  ///< keeps its memory
};

class RecordRuns {
  public:
    RecordRuns(CardReader& reader, KnownRecords& known) : r_(reader), known_(known) {}

    /// How many were recorded; `at` moves behind them. `release`: of the group that they are in.
    uint32_t Read(const InputComponent& component, const InputSyntax* release, uint32_t& at, uint32_t most);

  private:
    class Planner;

    const KnownRecords::Record& KnownOf(const InputType& type, const InputSyntax* release);
    uint32_t Keep(const RecordScan::Result& result, uint32_t& at);
    uint32_t ReadTogether(const KnownRecords::Record& known, uint32_t& at, uint32_t most);

    CardReader& r_;
    KnownRecords& known_;
};

}  // namespace weft::engine
