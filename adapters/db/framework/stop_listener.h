// Ends what waits for a database: a lock, a large query, a server that is silent. Somebody wants the map to stop, or
// the time for it is over.
//
//     const StopListener::Work work(stops, adapter);                              // a card's or rule's call
//     { const StopListener::Wait wait(stops, &statement, Cancel); Execute(); }    // fails early when it is cancelled
//     if (stops.IsStopped()) ...

#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>

#include "host/remarks.h"
#include "host/threads.h"
#include "platform/objects.h"

namespace weft::db {

/// Of one session. Another thread asks the map's callers only while the session's own one waits, so they never hear two
/// at once.
class StopListener {
    using Clock = std::chrono::steady_clock;
    struct Call {
        uint32_t thread = 0;  ///< the session's, which waits
        void* statement = nullptr;
        void (*cancel)(void* statement) = nullptr;
        Clock::time_point since, end = Clock::time_point::max();
        std::chrono::seconds patience{};  ///< after somebody wants the end, until the server counts as gone
        bool isOver = false, isTold = false;
    };

  public:
    StopListener() = default;
    StopListener(const StopListener&) = delete;
    ~StopListener();

    /// Tells the map's callers how far the work is. False: somebody wants it to stop.
    bool Tell(const std::string& progress);
    /// Whether there is something to tell again: callers want to know it now and then, not at each row.
    bool IsDue() const { return Clock::now() >= nextQuestion_; }
    bool IsStopped() const { return isStopped_; }
    /// Sleeps before another attempt, as the last one failed. False: there is to be none.
    bool Pause(std::chrono::milliseconds time, const std::string& why);

    class Work {
      public:
        Work(StopListener& listener, QPIOBJ* adapter);
        Work(const Work&) = delete;
        ~Work();

      private:
        StopListener& listener_;
    };

    class Wait {
      public:
        using Cancel = void (*)(void* statement);
        /// Without a `cancel` it can only be broken off. `limit`: when it is, 0 never, for what loses nothing then;
        /// null: as the work's adapter says.
        Wait(StopListener& listener, void* statement, Cancel cancel, std::optional<std::chrono::seconds> limit = {});
        /// Nobody listens where the pointer is null.
        explicit Wait(StopListener* listener, std::optional<std::chrono::seconds> limit = {});
        Wait(const Wait&) = delete;
        ~Wait();

      private:
        void Begin(void* statement, Cancel cancel, std::optional<std::chrono::seconds> limit);

        StopListener* const listener_;
        Call before_;
    };

    std::string server;  ///< as people know it
    /// Whether the time for the last wait was over.
    std::atomic<bool> hasTimedOut = false;

  private:
    void Start();
    uint32_t Listen();
    void Watch(Clock::time_point now);
    void TellWait();
    void BeginCancel();

    std::mutex lock_;
    std::condition_variable changed_;
    Thread thread_;
    bool isAsleep_ = false, ends_ = false;

    std::atomic<bool> isStopped_ = false;
    QPIOBJ* adapter_ = nullptr;   ///< of the work under way
    Remarks* remarks_ = nullptr;  ///< of its run
    std::string progress_;
    std::chrono::seconds queryTime_{};  ///< for each answer; 0: any
    Clock::time_point nextQuestion_, lastWork_;

    Call call_;
    Clock::time_point stoppedAt_ = Clock::time_point::max();
    Thread canceller_;  ///< another connection may have to be opened for it
    bool isCancelling_ = false;
};

}  // namespace weft::db
