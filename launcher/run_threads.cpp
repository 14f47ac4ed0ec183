/*
 * Runs each piece of work on a thread that is idle, or on a new one when there are not enough. A
 * shared thread looks for further work until none comes for a while. It then leaves its number in
 * ended_, and the next Do joins it.
 */
#include "launcher/run_threads.h"

#include <utility>

namespace weft::launcher {

RunThreads::~RunThreads() {
    {
        const std::lock_guard guard(lock_);
        ends_ = true;
        changed_.notify_all();
    }
    // Not under the lock, as each thread needs it once more to leave its number.
    for (auto& [number, thread] : threads_) thread.Join();
}

std::error_code RunThreads::Do(Work work, bool isShared) {
    JoinEnded();
    const std::lock_guard guard(lock_);
    // Queued work already has its thread: with 2 idle and 2 waiting, a third piece starts a new
    // one.
    if (isShared && idle_ > waiting_.size()) {
        waiting_.push_back(std::move(work));
        changed_.notify_one();
        return {};
    }
    const uint32_t number = ++count_;
    std::error_code error;
    Thread thread = Thread::Start(
        [this, work = std::move(work), number, isShared]() mutable { return Loop(std::move(work), number, isShared); },
        {}, &error);
    if (thread) threads_.emplace(number, std::move(thread));
    return error;
}

uint32_t RunThreads::Loop(Work work, uint32_t number, bool isShared) {
    for (; work; work = isShared ? Next() : nullptr) {
        work();
        work = nullptr;  // what it holds goes before the next one begins
    }
    const std::lock_guard guard(lock_);
    ended_.push_back(number);
    return 0;
}

/// Null when there was none for a while.
RunThreads::Work RunThreads::Next() {
    constexpr std::chrono::seconds kIdleTime(5);
    std::unique_lock guard(lock_);
    ++idle_;
    changed_.wait_for(guard, kIdleTime, [this] { return ends_ || !waiting_.empty(); });
    --idle_;
    if (waiting_.empty()) return nullptr;
    Work work = std::move(waiting_.front());
    waiting_.pop_front();
    return work;
}

void RunThreads::JoinEnded() {
    std::vector<Thread> threads;
    {
        const std::lock_guard guard(lock_);
        // Each number is found, since Do holds the lock from the start of a thread until it is in
        // threads_.
        for (const uint32_t number : std::exchange(ended_, {})) threads.push_back(threads_.extract(number).mapped());
    }
    for (Thread& thread : threads) thread.Join();
}

}  // namespace weft::launcher
