// What is written when a run's thread crashes. It is put together before, and follows what the run is at: a crash
// leaves no room for it.

#pragma once

#include <string>
#include <vector>

#include "host/fault_guard.h"
#include "launcher/run_record.h"

namespace weft::launcher {

/// Map, component and cards of the run, and what its rules call, in a file "GPF4711-1767225600.txt" where the system is
/// installed, or beside the log where that may not be written. The log's last line then names it.
class RunFaultReport {
  public:
    /// `log` may be a stream of the process, which then gets all of it.
    RunFaultReport(const RunRecord& run, const std::string& log);

    /// A card from 1 over the whole map; 0 none.
    void IsAt(uint16_t card);
    /// A rule calls: EXIT_CALL_..., and whom; 0 once the call is back.
    void Calls(int32_t callType, std::string_view callee);
    /// Rules run other maps, within each other.
    void Enters(const RunStart& map);
    void Leaves();
    /// The map has run; what is left is done for its cards.
    void CleansUp();

  private:
    void AddCards(const CARDINFO* cards, size_t count);
    /// "EXIT type: 1 (EXIT mine.so Entry)" and the next line.
    std::string TextOfCall() const;
    void AddCall();

    FaultReport report_;
    std::string map_;            ///< by its name alone
    std::vector<size_t> marks_;  ///< of the run's cards, where the text tells whether they are in use
    uint16_t active_ = 0;
    struct Call {
        int32_t type = 0;
        std::string callee;
    };
    Call call_;  ///< of the innermost map
    bool cleansUp_ = false;
    size_t callAt_ = 0;  ///< where its text begins, the last
    struct Caller {
        size_t callAt;
        Call call;
    };
    std::vector<Caller> callers_;  ///< of the called maps, one within the other
};

}  // namespace weft::launcher
