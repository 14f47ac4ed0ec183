// Hears that a map is to stop, also while its thread waits for the database: for a lock, or a large query.
//
//     const StopListener::Work work(stops, adapter);                              // a card's or rule's call
//     { const StopListener::Wait wait(stops, &statement, Cancel); Execute(); }    // fails early when it is cancelled
//     if (stops.IsStopped()) ...

#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>

#include "host/threads.h"
#include "platform/objects.h"

namespace weft::db {

/// Of one session. Another thread asks the map's callers only while the session's own one waits, so they never hear two
/// at once.
class StopListener {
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
        Wait(StopListener& listener, void* statement, Cancel cancel);
        Wait(const Wait&) = delete;
        ~Wait();

      private:
        StopListener& listener_;
    };

  private:
    using Clock = std::chrono::steady_clock;

    uint32_t Listen();

    std::mutex lock_;
    std::condition_variable changed_;
    Thread thread_;
    bool isAsleep_ = false, ends_ = false;

    std::atomic<bool> isStopped_ = false;
    QPIOBJ* adapter_ = nullptr;  ///< of the work under way
    std::string progress_;
    Clock::time_point nextQuestion_, lastWork_;

    void* statement_ = nullptr;  ///< that the session's thread waits for
    Wait::Cancel cancel_ = nullptr;
};

}  // namespace weft::db
