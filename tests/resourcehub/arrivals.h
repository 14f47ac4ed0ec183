// Events that come on other threads, in their order.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>

namespace weft::test {

class Arrivals {
  public:
    void Add(std::string event) {
        const std::lock_guard guard(lock_);
        events_.push_back(std::move(event));
        // Wakes waiting threads, which can go on once the guard has released the lock.
        changed_.notify_all();
    }
    std::string Next() {
        std::unique_lock guard(lock_);
        // The condition is checked before waiting too, so an event added earlier is returned at
        // once. After 30 seconds "(none)" makes the test fail instead of hang.
        if (!changed_.wait_for(guard, std::chrono::seconds(30), [this] { return !events_.empty(); })) return "(none)";
        std::string event = std::move(events_.front());
        events_.pop_front();
        return event;
    }
    // A snapshot only: other threads may add events right after it.
    size_t Count() {
        const std::lock_guard guard(lock_);
        return events_.size();
    }

  private:
    std::mutex lock_;
    std::condition_variable changed_;
    std::deque<std::string> events_;
};

}  // namespace weft::test
