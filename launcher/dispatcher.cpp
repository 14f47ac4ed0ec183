/*
 * Turns arriving inputs into runs on threads. Arrivals are added to the waiting runs of their
 * watch and wake one loop thread, which goes round the watches, takes what is complete and has
 * room, and hands it to a thread. Runs report back when they work, try or wait, and these counts
 * decide who gets the next place. Prepare must come before Start and before the first arrival, as
 * it makes the waiting runs. Locks are nested in one order: starts_, then a watch's lock, then
 * lock_.
 */
#include "launcher/dispatcher.h"

#include <algorithm>

#include "formats/adapters.h"
#include "host/clock.h"
#include "host/texts.h"
#include "launcher/handovers.h"
#include "launcher/resource_entries.h"
#include "launcher/statistics.h"
#include "launcher/summary_log.h"
#include "launcher/trace.h"

namespace weft::launcher {
namespace {

/// The system's clock may be set while a schedule is waited for.
constexpr auto kLongestWait = std::chrono::seconds(1);
constexpr uint16_t kNormalPriority = 3;

Moment Now() {
    return static_cast<Moment>(NanosecondsSince1970()) / kNanosecondsPerSecond;
}

}  // namespace

Dispatcher::Dispatcher(const RunServices& services, Watches& watches, Triggers& triggers,
                       std::function<void(std::error_code)> onFailure)
    : services_(services), watches_(watches), triggers_(triggers), onFailure_(std::move(onFailure)) {}

Dispatcher::~Dispatcher() {
    // Without this the loop would not end and Join would wait for good. There is no thread to join
    // if Start was not called or failed.
    Close();
    if (thread_) thread_.Join();
}

void Dispatcher::Prepare() {
    mostRuns_ = services_.settings.MostRunsOf(watches_.size());
    const Moment now = Now();
    for (const std::unique_ptr<Watch>& watch : watches_)
        watch->waiting = std::make_unique<WaitingRuns>(watch->Definition(), now);
}

void Dispatcher::Start() {
    std::error_code error;
    thread_ = Thread::Start([this] { return Loop(); }, {}, &error);
    if (!thread_) onFailure_(error);
}

// ------------------------------------------------------------------------------------------------------------ arrivals

void Dispatcher::Arrived(Watch& watch, const ArrivedInput& given) {
    if (isClosed_) return;
    ArrivedInput input = given;
    const uint16_t adapter = watch.Definition().cards[input.card].adapter;
    // Outside the watch's lock, as other processes may use the table.
    if (!AdptTestCondition(adapter, AdapterAbility::AsksDatabases))
        input.entry = services_.entries.AddPending(adapter, std::string(input.text));
    bool isNew = false;
    {
        const std::lock_guard guard(watch.lock);
        const size_t count = watch.waiting->Count(), complete = watch.waiting->Complete();
        isNew = watch.waiting->Add(input, Now());
        CountWaiting(watch, count, complete);
    }
    if (!isNew) {
        if (!IsFileAdapter(adapter)) RMForgetEvent(std::string(input.text).c_str());
        return services_.entries.RemovePending(input.entry);
    }
    Trace(LauncherEvent::InputArrives, watch.Definition().map);
    HoldTriggers(watch);
    Wake();
}

void Dispatcher::CountWaiting(const Watch& watch, size_t countBefore, size_t completeBefore) {
    // Called under the watch's lock, with the counts from before the change. Both sides are cast
    // first because the difference can be negative: from 3 complete runs to 2 must give -1, not a
    // huge unsigned number.
    complete_ += static_cast<int64_t>(watch.waiting->Complete()) - static_cast<int64_t>(completeBefore);
    services_.statistics.RunsWait(static_cast<int64_t>(watch.waiting->Count()) - static_cast<int64_t>(countBefore));
}

/// Runs that still miss an input do not count: the events that they wait for must be able to come.
void Dispatcher::HoldTriggers(Watch& watch) {
    const WatchDefinition& definition = watch.Definition();
    const auto change = [&definition, &watch](size_t complete) {
        return FormatTemplate("for watch %d - %d inits, hi=%d lo=%d", watch.Index(), complete, definition.pendingHigh,
                              definition.pendingLow);
    };
    // Two limits keep the triggers from flickering. With high 10 and low 4 they are held at 10,
    // stay held from 9 down to 5 and are freed at 4. A high of 0 means no limit. The same is done
    // below for the complete runs of all watches together.
    if (definition.pendingHigh != 0) {
        size_t complete = 0;
        {
            const std::lock_guard guard(watch.lock);
            complete = watch.waiting->Complete();
        }
        if (complete >= definition.pendingHigh) {
            if (triggers_.Hold(watch, true)) Trace(LauncherEvent::WatchIsHeld, change(complete));
        } else if (complete <= definition.pendingLow) {
            if (triggers_.Hold(watch, false)) Trace(LauncherEvent::WatchIsFree, change(complete));
        }
    }
    const Settings& settings = services_.settings;
    if (settings.pendingHigh == 0) return;
    const int64_t complete = complete_;
    if (complete >= settings.pendingHigh) {
        if (triggers_.Hold(HoldReason::ManyWait, true)) Trace(LauncherEvent::TriggersAreHeld);
    } else if (complete <= settings.pendingLow) {
        if (triggers_.Hold(HoldReason::ManyWait, false)) Trace(LauncherEvent::TriggersAreFree);
    }
}

// ---------------------------------------------------------------------------------------------------------------- runs

void Dispatcher::Wake() {
    const std::lock_guard guard(lock_);
    hasNews_ = true;
    changed_.notify_all();
}

uint32_t Dispatcher::Loop() {
    Clock::time_point earliest = Clock::now();
    size_t first = 0;  // where there is room for few runs, watches take turns
    while (!isClosed_) {
        bool hasStarted = false;
        std::optional<Moment> next;
        {
            // Cleared before the watches are looked at, so that news coming during the round ends
            // the next wait at once instead of being lost.
            const std::lock_guard guard(lock_);
            hasNews_ = false;
        }
        // `begin` stays fixed while `first` moves, so a round looks at no watch twice. With 5
        // watches and first = 3 the order is 3, 4, 0, 1, 2; if 4 is the last to start, first
        // becomes 5 and the next round begins at 0.
        for (size_t i = 0, begin = first; i < watches_.size(); ++i) {
            // Taken anew for each watch, so that Pause, Finish or Close gets in between two
            // starts. Once one of them has returned, the loop acts on the new state.
            const std::lock_guard guard(starts_);
            if (isClosed_ || isPaused_) break;
            const size_t at = (begin + i) % watches_.size();
            if (!Look(*watches_[at], next)) continue;
            hasStarted = true;
            first = at + 1;
        }
        std::unique_lock guard(lock_);
        const auto isDisturbed = [this] { return isClosed_.load(); };
        // With an idle time of 100 ms and `earliest` at 1000, a round that ends at 1030 is
        // followed by a wait until 1100. One that ends at 5000 gives 4900, which is past, so there
        // is no wait. Only Close cuts this pause short, news does not.
        if (hasStarted) {
            // The pause between two rounds, measured from their beginnings.
            earliest = std::max(earliest + services_.settings.idle, Clock::now() - services_.settings.idle);
            if (services_.settings.idle.count() != 0) changed_.wait_until(guard, earliest, isDisturbed);
            continue;
        }
        const auto hasWork = [this] { return isClosed_ || hasNews_; };
        if (next) {
            const std::chrono::duration<Moment> ahead(*next - Now());
            // A moment that is past gives no wait, and one five minutes ahead is approached in
            // steps of a second, each with a new look at the clock.
            changed_.wait_for(guard, std::clamp<std::chrono::duration<Moment>>(ahead, {}, kLongestWait), hasWork);
        } else {
            changed_.wait(guard, hasWork);
        }
    }
    return 0;
}

bool Dispatcher::HasRoom(const Watch& watch) {
    const uint16_t own = watch.Definition().mostRuns;
    // Runs that share work files go one at a time, whatever the limits say. A watch with its own
    // limit is measured by that alone and takes no place from the others.
    if (watch.SharesWorkFiles() && watch.running != 0) return false;
    if (own != 0) return watch.running < own;
    const std::lock_guard guard(lock_);
    if (working_ >= mostRuns_ || watch.running >= services_.settings.mostRunsOfWatch) return false;
    // After a new run has started, a free place goes first to a run in WaitForPlace. With
    // mostRuns_ 4, 2 working and 2 trying, such a run could not go on anyway, so the new one may
    // start.
    const bool isForOthers = isTurnOfOld_ && waitForPlace_ != 0 && working_ + tries_.size() < mostRuns_;
    if (isForOthers) hasPlace_.notify_one();
    return !isForOthers;
}

bool Dispatcher::Look(Watch& watch, std::optional<Moment>& next) {
    std::unique_ptr<WaitingRun> run;
    {
        const std::lock_guard guard(watch.lock);
        const Moment now = Now();  // under the lock: an older one would look like a clock set back
        WaitingRuns& waiting = *watch.waiting;
        // Counted before Tick, so that CountWaiting below covers what Tick changes as well as the
        // run that is taken.
        const size_t count = waiting.Count(), complete = waiting.Complete();
        if (!isFinishing_) waiting.Tick(now, watch.running != 0);
        // Who takes files from there does so no more once all ends.
        const bool isHeld = waiting.Complete() != 0 && !isFinishing_ && !services_.handovers.AreFree(watch);
        // HasRoom is asked last because it may wake a waiting run, which makes sense only if there
        // is something to start here.
        if (waiting.Complete() != 0 && !isHeld && HasRoom(watch))
            run = isFinishing_ ? waiting.TakeFetched() : waiting.TakeNext(now);
        if (run) services_.handovers.Claim(watch, *run);
        if (run) ++watch.running;
        CountWaiting(watch, count, complete);
        if (isHeld) next = std::min(next.value_or(now + 1), now + 1);
        TellHeld(watch, isHeld, now);
        if (const std::optional<Moment> time = waiting.NextTime(now); time && (!next || *time < *next)) next = time;
    }
    // Takes the watch's lock itself, so it must stay outside the block above.
    HoldTriggers(watch);
    return run && StartRun(watch, std::move(run));
}

/// That a map waits for another one to take its file is told once it takes long.
void Dispatcher::TellHeld(Watch& watch, bool isHeld, Moment now) {
    constexpr Moment kLong = 60;
    // heldSince is empty while nothing is held, a moment while the time runs, and 0 once it has
    // been told. Held since 1000, the watch is silent at 1059 and told of at 1060; after that
    // nothing more is said until it has been free again.
    if (!isHeld) {
        watch.heldSince.reset();
    } else if (const Moment since = watch.heldSince.value_or(now); now - since < kLong) {
        watch.heldSince = since;
    } else if (since != 0) {
        watch.heldSince = 0;
        services_.summary.Add(watch.Definition().component +
                              " waits: what it made last has still to be taken by the next map");
    }
}

bool Dispatcher::StartRun(Watch& watch, std::unique_ptr<WaitingRun> waiting) {
    {
        // Counted before the thread exists, as the run may be over before Do returns. RunEnded
        // takes the counts back, also when no thread could be had.
        const std::lock_guard guard(lock_);
        ++running_;
        if (watch.Definition().mostRuns == 0) {
            ++working_;
            isTurnOfOld_ = true;
        }
    }
    // Shared, as functions of threads can be copied.
    auto first = std::make_shared<TriggeredRun>(services_, watch, std::move(waiting), ++instances_);
    // A priority that was lowered may never rise again.
    const bool isShared = watch.Definition().priority == kNormalPriority;
    const std::error_code error = threads_.Do(
        [this, &watch, run = std::move(first)]() mutable {
            // A run can hand back another one to follow it, which goes on in the same thread and
            // place under a new instance number.
            while (std::unique_ptr<WaitingRun> again = run->Run())
                run = std::make_shared<TriggeredRun>(services_, watch, std::move(again), ++instances_);
            // Let go before RunEnded, or WaitForRuns could report that nothing runs while this
            // thread still holds the run.
            run.reset();
            RunEnded(watch);
        },
        isShared);
    if (!error) return true;
    RunEnded(watch);
    Trace(LauncherEvent::RunHasNoThread, error.message());
    onFailure_(error);
    return false;
}

void Dispatcher::RunEnded(Watch& watch) {
    {
        const std::lock_guard guard(watch.lock);
        --watch.running;
    }
    const std::lock_guard guard(lock_);
    --running_;
    if (watch.Definition().mostRuns == 0) --working_;
    LeavePlace();
}

uint32_t Dispatcher::Running() const {
    const std::lock_guard guard(lock_);
    return running_;
}

// -------------------------------------------------------------------------------------------------------------- states

void Dispatcher::Pause() {
    // Waits for a start that is under way. After this the loop begins nothing until Continue or
    // Finish.
    const std::lock_guard guard(starts_);
    isPaused_ = true;
    LetAllTry();
}

void Dispatcher::Continue() {
    isPaused_ = false;
    // A paused loop may sleep without a time limit, so it has to be woken.
    Wake();
}

void Dispatcher::Finish() {
    {
        // Both flags change under one lock, so the loop cannot see the finish while still paused.
        // What has been fetched has yet to run, which a pause would prevent.
        const std::lock_guard guard(starts_);
        isFinishing_ = true;
        isPaused_ = false;
    }
    finishes_.Set();
    LetAllTry();
    Wake();
}

size_t Dispatcher::Unfinished() {
    // Keeps the loop from being between taking a run and counting it, where it would be missing
    // from both sums.
    const std::lock_guard starts(starts_);
    size_t count = Running();
    for (const std::unique_ptr<Watch>& watch : watches_) {
        const std::lock_guard guard(watch->lock);
        count += watch->waiting->Fetched();
    }
    return count;
}

void Dispatcher::Close() {
    {
        const std::lock_guard guard(starts_);
        isClosed_ = true;
    }
    // Both events are needed, as Wait listens to one or the other depending on whether the run has
    // fetched.
    finishes_.Set();
    closed_.Set();
    LetAllTry();
    Wake();
}

bool Dispatcher::WaitForRuns(std::chrono::milliseconds time) {
    std::unique_lock guard(lock_);
    // False when the time is up first. Runs that still wait to be started are not counted.
    return changed_.wait_for(guard, time, [this] { return running_ == 0; });
}

bool Dispatcher::MayBegin(const WaitingRun& run) const {
    return !isClosed_ && (!isFinishing_ || run.HasFetched());
}

bool Dispatcher::GoesOn(const WaitingRun& run) const {
    // A pause stops a run from going on only where the settings ask for it; finishing and closing
    // do so by the rule of MayBegin.
    return MayBegin(run) && !(isPaused_ && services_.settings.endsRetriesOnPause);
}

void Dispatcher::Leaves(Watch& watch, const WaitingRun& run) {
    const std::lock_guard guard(watch.lock);
    const size_t count = watch.waiting->Count(), complete = watch.waiting->Complete();
    watch.waiting->Leave(run);
    CountWaiting(watch, count, complete);
}

void Dispatcher::Changes(const RunRecord& run, Activity before, Activity now) {
    // Runs of a watch with its own limit are in none of the shared counts. The others begin as
    // working, and RunEnded takes one off working_, so a run must be back at Works before it ends.
    if (run.watch->Definition().mostRuns != 0) return;
    std::unique_lock guard(lock_);
    if (before == Activity::Works) --working_;
    tries_.erase(run.instance);
    if (now == Activity::Tries) {
        // Gives up the lock while it waits, so the try is entered only afterwards and its time
        // begins then.
        WaitForPlace(guard);
        tries_.emplace(run.instance, Clock::now());
    }
    // Going back to work is not waited for, so working_ can exceed mostRuns_; HasRoom therefore
    // compares with >=.
    if (now == Activity::Works) ++working_;
    if (now == Activity::Waits) LeavePlace();
}

/// When a server is back, all that waited for it would be there at once.
void Dispatcher::WaitForPlace(std::unique_lock<std::mutex>& guard) {
    constexpr std::chrono::seconds kUntilAnswer(10);  // who gets none for longer is in nobody's way
    constexpr std::chrono::seconds kPatience(60);     // those that work may need what this run holds
    constexpr std::chrono::seconds kLook(1);
    // Tries grow old without anyone giving notice, hence the look every second. With mostRuns_ 4,
    // 3 working and a try begun 4 seconds ago there is no place; some 6 seconds later the try is
    // dropped, and 3 is below 4.
    const auto isFree = [&] {
        const Clock::time_point recent = Clock::now() - kUntilAnswer;
        std::erase_if(tries_, [&](const auto& begun) { return begun.second < recent; });
        return isClosed_ || isFinishing_ || isPaused_ || working_ + tries_.size() < mostRuns_;
    };
    ++waitForPlace_;
    for (const auto end = Clock::now() + kPatience; !isFree() && Clock::now() < end;) hasPlace_.wait_for(guard, kLook);
    --waitForPlace_;
    // The turn passes to new runs even if patience ran out without a place, and the loop is told,
    // as HasRoom may now answer differently.
    isTurnOfOld_ = false;
    hasNews_ = true;
    changed_.notify_all();
}

void Dispatcher::LetAllTry() {
    // The callers set their flags before this. With the lock, a run between its test and its wait
    // cannot miss the call.
    const std::lock_guard guard(lock_);
    hasPlace_.notify_all();
}

/// Under the lock.
void Dispatcher::LeavePlace() {
    hasNews_ = true;
    // The loop and WaitForRuns both wait on changed_, so all are woken; the one place needs only
    // one taker.
    changed_.notify_all();
    hasPlace_.notify_one();
}

bool Dispatcher::Wait(const WaitingRun& run, std::chrono::milliseconds time) const {
    // Finish does not cut short the wait of a run that has fetched, only Close does. False means
    // that the wait was ended early.
    return !(run.HasFetched() ? closed_ : finishes_).WaitFor(time);
}

}  // namespace weft::launcher
