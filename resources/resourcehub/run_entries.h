// The runs of this process and the resources that they use: who would disturb another one waits for it.
//
//     uint32_t task = entries->Enter(run, uses, 0);      // returns when the run may start; 0: see the last error
//     entries->Leave(task);
//
// Of several runs that wait, the one with the highest priority comes first, then the one that came first.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace weft::resources {

enum class UseMode : uint8_t { Read, Write, Delete, Pending };

struct ResourceUse {
    std::string name;
    UseMode mode = UseMode::Read;
    uint32_t pending = 0;  ///< the task that holds it pending, and that this run takes over; 0 none
    uint16_t adapter = 0;
};

/// Why a run waits.
enum class Conflict : uint8_t { IsDeleted = 1, IsWritten = 2, IsUsed = 4, CannotDelete = 0x87 };

/// A run that waits, and what for.
struct RunWait {
    uint32_t task = 0, holder = 0;
    int32_t instance = 0, holderInstance = 0;
    ResourceUse use;
    Conflict reason = Conflict::IsUsed;
};

class RunEntries {
  public:
    /// Runs that wait at once; more are refused.
    explicit RunEntries(uint32_t mostWaiting) : mostWaiting_(mostWaiting) {}

    enum class Result { Entered, Deadlock, TooManyWait, Closing, NotPending };
    struct Answer {
        Result result;
        uint32_t task = 0;
    };
    /// Runs of one instance do not disturb each other. `onWaiting` gets the number of runs that wait when it changes.
    template <class OnWaiting>
    Answer Enter(int32_t instance, uint8_t priority, std::vector<ResourceUse> uses, OnWaiting onWaiting) {
        std::unique_lock guard(lock_);
        const Answer answer = Add(instance, priority, std::move(uses));
        if (answer.result != Result::Entered || tasks_.at(answer.task).isRunning) return answer;
        const auto tell = [&](uint32_t count) {
            guard.unlock();
            onWaiting(count);
            guard.lock();
        };
        tell(++waiting_);
        changed_.wait(guard, [&] { return isClosing_ || tasks_.at(answer.task).isRunning; });
        const bool isRunning = tasks_.at(answer.task).isRunning;
        if (!isRunning) tasks_.erase(answer.task);
        tell(--waiting_);
        return isRunning ? answer : Answer{Result::Closing};
    }
    /// Names what a run will need later; disturbs nobody.
    uint32_t EnterPending(int32_t instance, uint8_t priority, std::vector<ResourceUse> uses);
    /// False when there is no such task.
    bool Leave(uint32_t task);
    /// Whoever waits gives up.
    void Close();

    uint32_t Waiting() const;
    uint32_t Refused() const;
    std::vector<RunWait> Waits() const;

  private:
    struct Task {
        int32_t instance;
        uint8_t priority;
        std::vector<ResourceUse> uses;
        bool isRunning = false, isPending = false;
    };
    Answer Add(int32_t instance, uint8_t priority, std::vector<ResourceUse> uses);
    /// Null when the task may run.
    std::optional<RunWait> WaitOf(uint32_t task) const;
    /// The task that this one waits for, or 0.
    uint32_t BlockerOf(uint32_t task) const { return WaitOf(task).value_or(RunWait()).holder; }
    bool IsWaitedFor(int32_t instance, int32_t by, std::vector<int32_t>& seen) const;
    /// Lets those run that may.
    void Dispatch();

    const uint32_t mostWaiting_;
    mutable std::mutex lock_;
    std::condition_variable changed_;
    std::map<uint32_t, Task> tasks_;  ///< by id, in the order in which they came
    uint32_t lastId_ = 0, waiting_ = 0, refused_ = 0;
    bool isClosing_ = false;
};

}  // namespace weft::resources
