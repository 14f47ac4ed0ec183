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

class RecordRuns {
  public:
    explicit RecordRuns(CardReader& reader) : r_(reader) {}

    /// How many were recorded; `at` moves behind them. `release`: of the group that they are in.
    uint32_t Read(const InputComponent& component, const InputSyntax* release, uint32_t& at, uint32_t most);

  private:
    /// What was found out about records of a type at places of one kind.
    struct Known {
        const InputType* type = nullptr;
        const InputSyntax* release = nullptr;
        const StopSet* stops = nullptr;
        int depth = 0;
        bool isUsable = false;
        char releaseByte = 0;  ///< 0: there is none
        RecordScan scan;

        /// As far as there is no release character: the record that has one takes the long way.
        std::string_view WithoutReleases(std::string_view data) const {
            return releaseByte == 0 ? data : data.substr(0, data.find(releaseByte));
        }
    };
    class Planner;

    const Known& KnownOf(const InputType& type, const InputSyntax* release);
    uint32_t Keep(const RecordScan::Result& result, uint32_t& at);
    uint32_t ReadTogether(const Known& known, uint32_t& at, uint32_t most);

    CardReader& r_;
    std::vector<Known> known_;
    size_t latest_ = 0;
    RecordScan::Result result_;
};

}  // namespace weft::engine
