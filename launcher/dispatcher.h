// Starts runs when they are complete, their time has come, and the limits allow one more.
//
// One thread looks at all watches whenever something has changed or falls due; each run has a thread to itself.

#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "host/threads.h"
#include "launcher/run.h"
#include "launcher/run_threads.h"
#include "launcher/settings.h"
#include "launcher/triggers.h"
#include "launcher/watch.h"

namespace weft::launcher {

class Dispatcher : public RunControl {
  public:
    /// `onFailure` hears that a thread cannot be started.
    Dispatcher(const RunServices& services, Watches& watches, Triggers& triggers,
               std::function<void(std::error_code)> onFailure);
    /// Waits for all runs.
    ~Dispatcher() override;

    /// Before anything arrives.
    void Prepare();
    void Start();

    /// Something has arrived. Any thread.
    void Arrived(Watch& watch, const ArrivedInput& input);

    void Pause();
    void Continue();
    /// Only what was fetched still starts, at once and also when all was paused.
    void Finish();
    /// Runs that are under way, and those that still start after Finish.
    size_t Unfinished();
    /// Nothing starts any more; waits of runs that have not begun end.
    void Close();
    /// False when runs were still under way when the time was over.
    bool WaitForRuns(std::chrono::milliseconds time);
    uint32_t Running() const;

    bool MayBegin(const WaitingRun& run) const override;
    bool GoesOn(const WaitingRun& run) const override;
    void Leaves(Watch& watch, const WaitingRun& run) override;
    void Changes(const RunRecord& run, Activity before, Activity now) override;
    bool Wait(const WaitingRun& run, std::chrono::milliseconds time) const override;

  private:
    using Clock = std::chrono::steady_clock;

    uint32_t Loop();
    /// True when it started a run. Lowers `next` to when the watch will want to be looked at.
    bool Look(Watch& watch, std::optional<Moment>& next);
    bool HasRoom(const Watch& watch);
    void TellHeld(Watch& watch, bool isHeld, Moment now);
    bool StartRun(Watch& watch, std::unique_ptr<WaitingRun> run);
    void RunEnded(Watch& watch);
    void WaitForPlace(std::unique_lock<std::mutex>& guard);
    void LeavePlace();
    void LetAllTry();
    void CountWaiting(const Watch& watch, size_t countBefore, size_t completeBefore);
    void HoldTriggers(Watch& watch);
    void Wake();

    const RunServices& services_;
    Watches& watches_;
    Triggers& triggers_;
    std::function<void(std::error_code)> onFailure_;
    uint32_t mostRuns_ = 1;

    std::atomic<bool> isClosed_ = false, isFinishing_ = false, isPaused_ = false;
    std::atomic<int64_t> complete_ = 0;  ///< runs of all watches that only wait for their turn
    std::atomic<int32_t> instances_ = 0;
    mutable Event finishes_, closed_;

    std::mutex starts_;        ///< before all others; whoever pauses or closes finds each started run counted
    mutable std::mutex lock_;  ///< after a watch's lock, never before
    std::condition_variable changed_;
    bool hasNews_ = false;
    uint32_t running_ = 0;
    uint32_t working_ = 0;                        ///< of those, without watches that have a limit of their own
    uint32_t waitForPlace_ = 0;                   ///< runs that are to try again
    bool isTurnOfOld_ = false;                    ///< they and new runs take places by turns
    std::map<int32_t, Clock::time_point> tries_;  ///< runs that try again what they waited for, since when
    std::condition_variable hasPlace_;
    Thread thread_;
    RunThreads threads_;
};

}  // namespace weft::launcher
