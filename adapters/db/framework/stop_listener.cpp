#include "adapters/db/framework/stop_listener.h"

#include "adapters/db/framework/properties.h"
#include "host/remarks.h"

namespace weft::db {
namespace {

constexpr std::chrono::milliseconds kBetweenQuestions(100);
/// Rules may ask thousands of times: the thread is not woken for each.
constexpr std::chrono::seconds kAwakeAfterWork(1);

}  // namespace

StopListener::~StopListener() {
    {
        const std::lock_guard guard(lock_);
        ends_ = true;
    }
    changed_.notify_one();
    if (thread_) thread_.Join();
}

bool StopListener::Tell(const std::string& progress) {
    const std::lock_guard guard(lock_);
    progress_ = progress;
    nextQuestion_ = Clock::now() + kBetweenQuestions;
    if (!isStopped_ && adapter_ && !ReportStatus(adapter_, progress)) isStopped_ = true;
    return !isStopped_;
}

bool StopListener::Pause(std::chrono::milliseconds time, const std::string& why) {
    return WaitToRetry(time, why, [this] { return Tell(progress_); });
}

uint32_t StopListener::Listen() {
    std::unique_lock lock(lock_);
    while (!ends_) {
        if (!adapter_ && Clock::now() > lastWork_ + kAwakeAfterWork) {
            isAsleep_ = true;
            changed_.wait(lock, [&] { return ends_ || adapter_; });
            isAsleep_ = false;
        }
        changed_.wait_for(lock, kBetweenQuestions, [&] { return ends_; });
        if (!statement_ || ends_ || Clock::now() < nextQuestion_) continue;
        if (!isStopped_ && !ReportStatus(adapter_, progress_)) isStopped_ = true;
        if (isStopped_) cancel_(statement_);  // again, if the last one came too early
    }
    return 0;
}

StopListener::Work::Work(StopListener& listener, QPIOBJ* adapter) : listener_(listener) {
    const std::lock_guard guard(listener.lock_);
    listener.adapter_ = adapter;
    listener.progress_.clear();
    listener.isStopped_ = false;
    listener.nextQuestion_ = Clock::now() + kBetweenQuestions;
    if (!listener.thread_) listener.thread_ = Thread::Start([&listener] { return listener.Listen(); });
    if (listener.isAsleep_) listener.changed_.notify_one();
}

StopListener::Work::~Work() {
    const std::lock_guard guard(listener_.lock_);
    listener_.adapter_ = nullptr;
    listener_.lastWork_ = Clock::now();
}

StopListener::Wait::Wait(StopListener& listener, void* statement, Cancel cancel) : listener_(listener) {
    const std::lock_guard guard(listener.lock_);
    listener.statement_ = statement;
    listener.cancel_ = cancel;
}

StopListener::Wait::~Wait() {
    const std::lock_guard guard(listener_.lock_);
    listener_.statement_ = nullptr;
}

}  // namespace weft::db
