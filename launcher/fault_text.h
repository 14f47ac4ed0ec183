// What is written when a run's thread crashes. It is put together before, and follows what the run is at: a crash
// leaves no room for it.

#pragma once

#include <string>
#include <vector>

#include "host/fault_guard.h"
#include "launcher/run_record.h"

namespace weft::launcher {

/// Map, component and cards of the run, in a file "GPF4711-1767225600.txt" where the system is installed.
class RunFaultReport {
  public:
    explicit RunFaultReport(const RunRecord& run);

    /// A card from 1 over the whole map; 0 none.
    void IsAt(uint16_t card);
    /// Rules run other maps, within each other.
    void Calls(const RunStart& map);
    void Returns();

  private:
    void AddCards(const CARDINFO* cards, size_t count);

    FaultReport report_;
    std::vector<size_t> marks_;  ///< of the run's cards, where the text tells whether they are in use
    uint16_t active_ = 0;
    std::vector<size_t> called_;  ///< where the text of each called map begins
};

}  // namespace weft::launcher
