// Figures of the Launcher since its start: runs, failures, what waits and what is under way. Whoever watches the
// Launcher asks here; what changes is told to an observer at once.
//
// Any thread may call. Nothing here waits for anybody: an observer takes a copy and returns, without asking here.

#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "launcher/run_record.h"

namespace weft::launcher {

enum class State : uint32_t {
    Stopped = 0,
    Stopping = 1,
    Pausing = 2,
    Paused = 3,
    Running = 4,
    Starting = 5,
    Failed = 7
};

struct FailureRecord {
    uint32_t watch = 0;
    int32_t instance = 0;
    int64_t started = 0;  ///< seconds since 1970
    uint16_t code = 0;
    uint16_t card = 0;  ///< the first that failed, from 1; 0: none
    int32_t cardStatus = 0;
};

struct FunctionFailure {
    uint32_t watch = 0;
    int32_t instance = 0;
    int32_t kind = 0;  ///< 1 source, 2 target, 3 RUN, 4 DBQUERY, 5 DBLOOKUP, 6 other
    int32_t code = 0;
    std::string name;  ///< of the library or adapter

    FunctionFailure(uint32_t watch, int32_t instance, int32_t kind, int32_t code, std::string_view name)
        : watch(watch), instance(instance), kind(kind), code(code), name(name) {}
};

struct RunningMap {
    RunRecord run;
    int32_t phase = 0;   ///< 1 source, 2 reading, 3 target, 4 building, 5 RUN, 6 and 7 calls of rules
    uint16_t card = 0;   ///< from 1; 0 none
    std::string called;  ///< library or adapter of the call under way
};

struct Figures {
    uint32_t begun = 0, running = 0, failed = 0;
    int64_t succeededTime = 0, failedTime = 0;  ///< nanoseconds
    int64_t started = 0;                        ///< seconds since 1970
    uint32_t waiting = 0, mostWaiting = 0;
    uint32_t waitingForResources = 0;
    uint32_t watches = 0;
    uint32_t functionFailures = 0;
    State state = State::Starting;
    int32_t failure = 0;  ///< of State::Failed: the system's error number
};

/// Hears what happens, one after the other. The calls may come from any thread.
class StatusObserver {
  public:
    enum Count : uint32_t { WaitingRuns = 1, WaitingForResources = 3, WaitingForConnection = 4 };

    virtual ~StatusObserver() = default;
    virtual void CountIs(uint32_t count, uint32_t value) = 0;
    virtual void StateIs(State state) = 0;
    virtual void RunBegins(const RunRecord& run) = 0;
    virtual void RunEnds(const RunRecord& run) = 0;
    virtual void RunFailed(const FailureRecord& failure) = 0;
    /// A message of the resource manager, to be handed on as it is.
    virtual void Forward(std::string_view block) = 0;
};

class Statistics {
  public:
    Statistics();

    /// Null: nobody any more. No call to the observer before is under way when this returns.
    void Observe(StatusObserver* observer);
    void Watches(size_t count);
    void StateIs(State state, int32_t failure = 0);
    State CurrentState() const;

    void RunsWait(int64_t change);
    void WaitForResources(uint32_t count);
    void WaitForConnections(uint32_t count);
    void Forward(std::string_view block);
    void RunBegins(const RunRecord& run);
    void RunIsAt(int32_t instance, int32_t phase, uint16_t card, std::string_view called);
    /// One that is tried again counts once, by how it goes in the end.
    void RunEnds(const RunRecord& run, bool isTriedAgain = false);
    void FunctionFailed(FunctionFailure failure);

    Figures Now() const;
    /// The newest ones, in their order.
    std::vector<FailureRecord> Failures() const;
    std::vector<FunctionFailure> FunctionFailures() const;
    std::vector<RunningMap> RunningMaps() const;

  private:
    static constexpr size_t kKept = 100'000;

    mutable std::mutex lock_;
    Figures figures_;
    std::deque<FailureRecord> failures_;
    std::deque<FunctionFailure> functionFailures_;
    std::map<int32_t, RunningMap> running_;

    StatusObserver* observer_ = nullptr;  ///< told under the lock: the last count that it hears is the one that holds
};

}  // namespace weft::launcher
