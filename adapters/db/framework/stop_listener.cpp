/*
 * A second thread looks about every 100 ms at the wait that holds up the session's own thread, and
 * cancels it or breaks off its socket once somebody wants the end or its time is over. Work sets
 * the adapter to ask and clears the last stop; Wait puts thread, statement and deadline into call_
 * and restores the earlier call_ at its end. Both threads share these fields under lock_.
 */
#include "adapters/db/framework/stop_listener.h"

#include <utility>

#include "adapters/db/framework/properties.h"
#include "host/socket_waits.h"

namespace weft::db {
namespace {

constexpr std::chrono::milliseconds kBetweenQuestions(100);
/// Rules may ask thousands of times: the thread is not woken for each.
constexpr std::chrono::seconds kAwakeAfterWork(1);
/// For a server to end what was cancelled, or to finish a commit; after that it counts as gone.
constexpr std::chrono::seconds kPatience(5);
/// Until whoever watches the runs hears for whom one waits.
constexpr std::chrono::seconds kUntilTold(60);

}  // namespace

StopListener::~StopListener() {
    {
        // Without the lock the thread could test ends_, miss the notification and sleep on, and
        // Join would not return.
        const std::lock_guard guard(lock_);
        ends_ = true;
    }
    changed_.notify_all();
    if (thread_) thread_.Join();
}

bool StopListener::Tell(const std::string& progress) {
    const std::lock_guard guard(lock_);
    progress_ = progress;
    nextQuestion_ = Clock::now() + kBetweenQuestions;
    // Once stopped, nobody is asked again until the next Work. The lock is held during the
    // question, so the thread cannot ask at the same time.
    if (!isStopped_ && adapter_ && !ReportStatus(adapter_, progress)) isStopped_ = true;
    return !isStopped_;
}

bool StopListener::Pause(std::chrono::milliseconds time, const std::string& why) {
    return WaitToRetry(time, why, [this] { return Tell(progress_); });
}

/// Under the lock.
void StopListener::Start() {
    if (!thread_) thread_ = Thread::Start([this] { return Listen(); });
    if (isAsleep_) changed_.notify_all();
}

uint32_t StopListener::Listen() {
    std::unique_lock lock(lock_);
    while (!ends_) {
        const auto isWanted = [this] { return adapter_ || call_.thread != 0; };
        if (!isWanted() && Clock::now() > lastWork_ + kAwakeAfterWork) {
            isAsleep_ = true;
            // Has no time limit: Start must wake it, which it does only while isAsleep_ is set.
            changed_.wait(lock, [&] { return ends_ || isWanted(); });
            isAsleep_ = false;
        }
        changed_.wait_for(lock, kBetweenQuestions, [&] { return ends_; });
        if (call_.thread != 0 && !ends_) Watch(Clock::now());
    }
    return 0;
}

/// Under the lock, while the session's thread waits.
void StopListener::Watch(Clock::time_point now) {
    if (!isStopped_ && adapter_ && now >= nextQuestion_ && !ReportStatus(adapter_, progress_)) isStopped_ = true;
    if (isStopped_) stoppedAt_ = std::min(stoppedAt_, now);
    if (!call_.isTold && now >= call_.since + kUntilTold) TellWait();
    const bool isLate = now >= call_.end;
    if (isLate) hasTimedOut = true;
    if (!isStopped_ && !isLate) return;
    if (call_.cancel && !isCancelling_ && !call_.isOver) BeginCancel();
    // At least one of the two is a real time here; max plus the patience would overflow. With a
    // query time of 30 s the cancel begins at 30 s, and the socket is broken off from 35 s on.
    if (now < std::min(stoppedAt_, call_.end) + call_.patience) return;
    if (!call_.isOver) EndSocketWait(call_.thread);
    if (isCancelling_) EndSocketWait(canceller_.Id());
}

/// Whoever watches the runs hears for whom this one waits.
void StopListener::TellWait() {
    call_.isTold = true;
    const RemarksOfThread ofRun(remarks_);
    TellSilence(server);
}

/// Again, if the last one came too early.
void StopListener::BeginCancel() {
    isCancelling_ = true;
    // The thread gets a copy of call_ and cancels without the lock, so that Watch can go on
    // meanwhile.
    canceller_ = Thread::Start([this, call = call_] {
        call.cancel(call.statement);
        const std::lock_guard guard(lock_);
        isCancelling_ = false;
        changed_.notify_all();
        return 0u;
    });
    // False if no thread could be started, or ~Wait would wait for ever. A started one cannot have
    // cleared the flag yet, as it needs the lock held here.
    isCancelling_ = static_cast<bool>(canceller_);
}

StopListener::Work::Work(StopListener& listener, QPIOBJ* adapter) : listener_(listener) {
    const std::lock_guard guard(listener.lock_);
    listener.adapter_ = adapter;
    listener.remarks_ = RemarksOfThread::Current();
    listener.progress_.clear();
    listener.queryTime_ = std::chrono::seconds(IntegerOf(adapter, DB_QUERY_TIME));
    listener.isStopped_ = false;
    listener.stoppedAt_ = Clock::time_point::max();
    listener.nextQuestion_ = Clock::now() + kBetweenQuestions;
    listener.Start();
}

StopListener::Work::~Work() {
    const std::lock_guard guard(listener_.lock_);
    listener_.adapter_ = nullptr;
    listener_.remarks_ = nullptr;
    listener_.lastWork_ = Clock::now();
}

StopListener::Wait::Wait(StopListener& listener, void* statement, Cancel cancel,
                         std::optional<std::chrono::seconds> limit)
    : listener_(&listener) {
    Begin(statement, cancel, limit);
}

StopListener::Wait::Wait(StopListener* listener, std::optional<std::chrono::seconds> limit) : listener_(listener) {
    if (listener_) Begin(nullptr, nullptr, limit);
}

void StopListener::Wait::Begin(void* statement, Cancel cancel, std::optional<std::chrono::seconds> limit) {
    const std::lock_guard guard(listener_->lock_);
    const Clock::time_point now = Clock::now();
    const std::chrono::seconds time = limit.value_or(listener_->queryTime_);
    const Clock::time_point end = time.count() > 0 ? now + time : Clock::time_point::max();
    // A limit given by the caller leaves no patience: with 10 s the socket is broken off at 10 s,
    // not at 15.
    const Call call{ThreadId(), statement, cancel, now, end, limit ? std::chrono::seconds(0) : kPatience};
    before_ = std::exchange(listener_->call_, call);
    listener_->hasTimedOut = false;
    listener_->Start();
}

/// The statement lives until nobody cancels it any more.
StopListener::Wait::~Wait() {
    if (!listener_) return;
    std::unique_lock guard(listener_->lock_);
    // Watch now starts no further cancel and leaves this thread's socket alone, but can still
    // break off a cancel that hangs.
    listener_->call_.isOver = true;
    listener_->changed_.wait(guard, [this] { return !listener_->isCancelling_; });
    listener_->call_ = before_;
}

}  // namespace weft::db
