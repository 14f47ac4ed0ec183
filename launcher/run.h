// One run of a watched map, on a thread of its own: from what has arrived to the report of how it went.

#pragma once

#include <atomic>
#include <chrono>
#include <memory>

#include "launcher/fault_text.h"
#include "launcher/file_adapter.h"
#include "launcher/run_record.h"
#include "launcher/trace.h"
#include "launcher/waiting_runs.h"
#include "launcher/watch.h"

namespace weft::launcher {

class Statistics;
class SummaryLog;
class ResourceEntries;
class Handovers;

/// For the number of maps at once. A run that waits for a server or a file leaves its place to others, and tries again
/// when there is one.
enum class Activity : uint8_t { Works, Waits, Tries };

/// What whoever starts runs may want of them meanwhile. Runs with something fetched go on longer, as it would be lost.
class RunControl {
  public:
    virtual ~RunControl() = default;
    /// False: what has not begun to run shall not.
    virtual bool MayBegin(const WaitingRun& run) const = 0;
    /// False: no further attempts to open files that are in use.
    virtual bool GoesOn(const WaitingRun& run) const = 0;
    /// False when a stop ended the wait.
    virtual bool Wait(const WaitingRun& run, std::chrono::milliseconds time) const = 0;
    /// The run is over, and its files stay: see WaitingRuns.
    virtual void Leaves(Watch& watch, const WaitingRun& run) = 0;
    /// Returns when it may be so.
    virtual void Changes(const RunRecord& run, Activity before, Activity now) = 0;
};

/// What all runs share.
struct RunServices {
    const Settings& settings;
    const FileAdapter& files;
    ResourceEntries& entries;
    Handovers& handovers;
    Statistics& statistics;
    SummaryLog& summary;
    RunControl& control;
};

class TriggeredRun {
  public:
    TriggeredRun(const RunServices& services, Watch& watch, std::unique_ptr<WaitingRun> waiting, int32_t instance);
    ~TriggeredRun();
    TriggeredRun(const TriggeredRun&) = delete;

    /// What the next attempt takes, once it is time for that; null when there is to be none.
    std::unique_ptr<WaitingRun> Run();

  private:
    int32_t Begins(const RunStart& start);
    int32_t EnterFiles(const RunStart& start);
    void Opens(uint16_t card, const FileState& file);
    void Ends(const RunEnd& end);
    uint16_t CallMap();
    void TakeInputs();
    void LeaveInputs(const RunEnd& end);
    void TellVoid() const;
    void Waits(std::chrono::seconds time, const std::string& why);
    void EndWaits();
    void Be(Activity activity);
    void GoOn();
    void RemoveEarlierBackups();
    bool WaitForNextAttempt();
    bool TakeTurn();
    bool IsRepeatedSoon() const;
    bool IsTaken();
    bool IsDoneElsewhere();
    void StartClock();
    RunHost Host();
    static TriggeredRun& Self(void* user);
    std::string AdapterTraceFile() const;
    /// Calls it with the card's index and the path.
    template <class Visitor>
    void ForEachArrivedFile(Visitor&& visit) const;
    std::vector<std::string> SourcesToDelete() const;
    struct OutcomeLines {
        LauncherEvent failure, warning, success;
    };
    void TraceAt(int32_t depth, LauncherEvent ofRun, LauncherEvent ofCalledMap) const;
    void TraceOutcome(const OutcomeLines& lines, const std::string& map, int32_t code, bool succeeded,
                      const std::string& trouble) const;
    bool HasStayed(size_t card, const std::string& path) const;
    void Report(uint16_t code, bool isTriedAgain);

    const RunServices& services_;
    Watch& watch_;
    std::unique_ptr<WaitingRun> waiting_;
    AdapterTrace adapterTrace_;
    std::string adapterTraceFile_;
    uint16_t card_ = 0;  ///< that the map is at, from 1
    RunRecord record_;
    int64_t begin_ = 0;  ///< of a steady clock, nanoseconds
    Journal journal_;
    std::optional<RunFaultReport> faultReport_;  ///< while the map runs
    struct Entered {
        std::string map;
        int32_t entry;  ///< among the files in use
    };
    std::vector<Entered> entered_;  ///< this run and, below each other, the maps that rules run
    bool hasInputs_ = false, hasBegun_ = false, hasEnded_ = false;
    bool hasSent_ = false;  ///< what a void run cannot take back
    std::atomic<Activity> activity_ = Activity::Works;
    bool isGivenUp_ = false;  ///< a stop came first; what has arrived stays for the next start
};

}  // namespace weft::launcher
