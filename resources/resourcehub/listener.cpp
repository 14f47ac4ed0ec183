/*
 * Runs the thread that fetches messages for a group of watches and hands them out as events. Run
 * alternates between Listen, which fetches with the lock released, and Deliver, which packs what
 * the adapters hold and calls onEvents. Other threads change the watches only between Halt and
 * Resume: halts_ keeps the thread from starting a listen, and isInPlugin_ tells when it has left
 * the plug-in. While isInPlugin_ is set, the thread may therefore use watches_ and connection_
 * without the lock. Whatever lets go of the lock can find the state changed afterwards, hence the
 * repeated MustStop.
 */
#include "resources/resourcehub/listener.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <limits>
#include <utility>

#include "host/clock.h"
#include "platform/object_values.h"
#include "resources/resourcehub/details.h"
#include "resources/resourcehub/events.h"
#include "resources/resourcehub/hub.h"
#include "resources/resourcehub/transfer.h"

namespace weft::resources {
namespace {

constexpr const char* kModule = "rmtrig";
using std::chrono::milliseconds;

thread_local bool isListening = false;

int CountMessages(QPIOBJ* adapter) {
    QPIOBJ* messages = nullptr;
    int count = 0;
    qpiPropertyGetObject(adapter, QPI_ADAPT_MESSAGES, 0, &messages);
    return messages && qpiMsgCollGetCount(messages, &count) == QPI_SUCCESS ? count : 0;
}

/// Moves the oldest messages of the adapter; the first one's identifier is what its wildcard stood for.
std::string MoveMessages(QPIOBJ* adapter, int count, Event& event) {
    QPIOBJ *messages = nullptr, *message = nullptr;
    std::string wildcard;
    qpiPropertyGetObject(adapter, QPI_ADAPT_MESSAGES, 0, &messages);
    qpiMsgCollGotoFirst(messages);
    // Deleting at index 0 brings the next message to the front, so the order is kept. A failed
    // delete ends the loop early.
    for (int moved = 0; moved < count && qpiMsgCollDelete(messages, 0, &message) == QPI_SUCCESS; ++moved) {
        const char* identifier = nullptr;
        unsigned length = 0;
        qpiMsgGetData(message, nullptr, nullptr, &identifier, &length, nullptr, nullptr);
        if (moved == 0 && identifier) wildcard.assign(identifier, length);
        qpiMsgCollNewMsgFromHandle(event.messages, message);
    }
    return wildcard;
}

}  // namespace

void Watch::AddTo(DetailsBlock& block) const {
    block.BeginRecord().Number(watch).Number(card).Number(isWorking).Number(static_cast<uint32_t>(since));
}

bool Listener::IsCurrent() {
    return isListening;
}

// The type is read from the watch here, before the body moves the watch away.
Listener::Listener(Hub& hub, std::unique_ptr<Watch> first) : hub_(hub), type_(first->adapter->type) {
    watches_.push_back(std::move(first));
}

Listener::~Listener() {
    {
        Lock lock(lock_);
        // Set before Halt, which wakes the thread. No Resume follows: Run leaves its loop by
        // ends_, whatever halts_ says.
        ends_ = true;
        Halt(lock);
    }
    // Outside the block, as the thread needs the lock to get out of its wait.
    thread_.Join();
}

// The watch is moved from only when the answer is true; otherwise the caller still owns it and can
// start another listener with it.
bool Listener::Join(std::unique_ptr<Watch>& watch) {
    if (watch->adapter->type != type_ || !type_->ListensTogether()) return false;
    Lock lock(lock_);
    if (watches_.empty()) return false;
    Halt(lock);
    // Stays 0 when the plug-in call fails, so the watch is then not taken.
    int isSame = 0;
    const CallSubject subject{*type_, watch->adapter->object};
    CallPlugin(hub_, PluginCall::CombineWatch, subject, [&] {
        return qpiAdaptCompareWatches(watches_.front()->adapter->object, watch->adapter->object, &isSame);
    });
    if (isSame == 1) watches_.push_back(std::move(watch));
    Resume();
    return isSame == 1;
}

bool Listener::Remove(const std::function<bool(const Watch&)>& matches) {
    Watches removed;  // they end outside the lock
    Lock lock(lock_);
    // Without a match the running listen is left alone and the connection stays open.
    if (std::ranges::none_of(watches_, [&](const auto& w) { return matches(*w); })) return true;
    Halt(lock);  // before anything moves: the thread uses the watches without the lock
    // Stable, so the remaining watches keep their order; Listen uses the front one to open the
    // connection and to carry quantity and time.
    const auto first = std::ranges::stable_partition(watches_, [&](const auto& w) { return !matches(*w); }).begin();
    std::move(first, watches_.end(), std::back_inserter(removed));
    watches_.erase(first, watches_.end());
    for (const auto& watch : removed) {
        --hub_.counters.triggers;
        // Mirrors SetWorking: a watch with since 0 has had no result yet and was not counted as
        // failed.
        if (!watch->isWorking && watch->since) --hub_.counters.failedTriggers;
        hub_.counters.droppedMessages += CountMessages(watch->adapter->object);
    }
    Resume();
    const bool isLeft = !watches_.empty();
    lock.unlock();
    return isLeft;
}

void Listener::Start() {
    hub_.Trace({kModule, 2509}, "%s", type_->Name());
    thread_ = Thread::Start([this] { return Run(); });
}

// The count stops at 0, so a surplus change down does not cancel a later pause. A running listen
// goes on; what it brings stays in the adapter, as Deliver passes over paused watches.
void Listener::Pause(QPIOBJ* map, int change) {
    const std::lock_guard guard(lock_);
    for (const auto& watch : watches_)
        if (watch->map == map) watch->pauses = std::max(watch->pauses + change, 0);
    changed_.notify_all();
}

void Listener::PauseAll(bool isPaused) {
    const std::lock_guard guard(lock_);
    if (isPaused_ != isPaused) hub_.Trace({kModule, isPaused ? 2506 : 2507}, "%s", type_->Name());
    isPaused_ = isPaused;
    changed_.notify_all();
}

bool Listener::Finish() {
    constexpr std::chrono::seconds kOnItsWay(1);  // a server may have given the next message already
    const std::lock_guard guard(lock_);
    const auto now = std::chrono::steady_clock::now();
    // Only the first call sets the time. Calls at 0 s and 0.4 s just wake the thread; from 1 s on,
    // a call made while it is still in the plug-in also tells the adapters to end.
    if (!finishing_) finishing_ = now;
    changed_.notify_all();
    if (isInPlugin_ && now - *finishing_ >= kOnItsWay) Notify(kListeningEnds);
    return isFinished_ || watches_.empty();
}

// One watch that is not paused is enough to keep the thread listening for the group. With no
// watches this is true, but Run tests for that first.
bool Listener::IsPaused() const {
    return isPaused_ || std::ranges::all_of(watches_, [](const auto& watch) { return watch->pauses > 0; });
}

void Listener::Notify(int code) {
    for (const auto& watch : watches_) {
        QPIOBJ* adapter = watch->adapter->object;
        CallPlugin(hub_, PluginCall::OnNotify, {*type_, adapter, nullptr, code},
                   [&] { return qpiObjectOnNotify(adapter, code, 0, nullptr); });
    }
}

/// A callback of the thread itself may take adapters away: it is in no plug-in then.
void Listener::Halt(Lock& lock) {
    hub_.Trace({kModule, 2508}, "%s", type_->Name());
    // A count, not a flag, so that several threads can halt at once and the listener rests until
    // the last of them has resumed.
    ++halts_;
    changed_.notify_all();
    const bool isOwnThread = thread_ && thread_.Id() == ThreadId();
    // The only call that runs beside a listen, which it ends. Again, as the listen may be just about to begin.
    constexpr milliseconds kAgain(50);
    // The wait releases the lock, which the thread needs to come out of Listen and clear
    // isInPlugin_. Watches can change meanwhile, so callers look them up only after Halt.
    while (isInPlugin_ && !isOwnThread) {
        Notify(kListeningEnds);
        changed_.wait_for(lock, kAgain, [this] { return !isInPlugin_; });
    }
    Close(lock);
}

void Listener::Resume() {
    --halts_;
    changed_.notify_all();
}

void Listener::Close(Lock& lock) {
    // Taken out under the lock, so of two callers only one closes it. The closing itself runs
    // unlocked, and callers must not rely on what they read before.
    const std::shared_ptr<Connection> connection = std::exchange(connection_, nullptr);
    if (!connection) return;
    lock.unlock();
    hub_.connections->Close(*connection);
    lock.lock();
}

/// A run that goes on with the connection would wait for the next listen to end. Nobody need take an event.
void Listener::LeaveConnectionToRuns(Lock& lock) {
    constexpr milliseconds kStep(5);
    for (milliseconds waited(0); waited < hub_.settings.pollMaximum && !MustStop(); waited += kStep) {
        // One owner left means that only this listener holds it, and 0 that there is none. Events
        // made by Deliver may hold it too. After pollMaximum the listen begins anyway.
        if (connection_.use_count() <= 1) return;
        Rest(lock, kStep);
    }
}

void Listener::Rest(Lock& lock, milliseconds time) {
    changed_.wait_for(lock, time, [this] { return MustStop(); });
}

// Never more than pollMaximum and never negative. With a limit of 5 seconds and a first message 3
// seconds ago it is 2000 ms, if pollMaximum is not shorter. Rounded up, so that the thread does
// not wake just before the limit.
milliseconds Listener::UntilLate() const {
    milliseconds rest = hub_.settings.pollMaximum;
    const auto now = std::chrono::steady_clock::now();
    for (const auto& watch : watches_) {
        if (!watch->firstMessage || watch->options.seconds < 0 || watch->pauses > 0) continue;
        const auto late = *watch->firstMessage + std::chrono::seconds(watch->options.seconds);
        rest = std::min(rest, std::chrono::ceil<milliseconds>(std::max(late, now) - now));
    }
    return rest;
}

/// Whoever watches hears of a watch that begins to fail, and by the thread's last error why.
void Listener::SetWorking(Lock& lock, int32_t result) {
    const bool isWorking = result >= 0;
    std::vector<std::pair<DetailsBlock, std::string>> changes;
    for (const auto& watch : watches_) {
        // since is 0 until the first result, so that one always counts as a change; later only a
        // switch does. A first success leaves failedTriggers alone, a first failure adds one, and
        // a recovery takes it off again.
        if (watch->since && watch->isWorking == isWorking) continue;
        if (!isWorking) ++hub_.counters.failedTriggers;
        if (isWorking && watch->since) --hub_.counters.failedTriggers;
        watch->isWorking = isWorking;
        watch->since = SecondsSince1970();
        std::string why;
        if (!isWorking) why = TextOf(watch->map, QPI_MAP_MAP_NAME) + ": " + ErrorTextOf(watch->adapter->object, result);
        watch->AddTo(
            changes
                .emplace_back(DetailsBlock(isWorking ? RM_DETAILS_TRIGGER_WORKS : RM_DETAILS_TRIGGER_FAILED, 0),
                              std::move(why))
                .first);
    }
    if (changes.empty()) return;
    // The records and texts are copies, so a watch may be removed while they are sent. Sending
    // happens unlocked because a callback may come back into this listener.
    lock.unlock();
    for (auto& [record, why] : changes) {
        SetLastError(std::move(why));
        record.SendTo(hub_);
    }
    lock.lock();
}

/// One listen of all adapters together, with the connection opened first when there is none.
int32_t Listener::Listen(Lock& lock, int& messages) {
    QPIOBJ *adapters = nullptr, *first = watches_.front()->adapter->object;
    constexpr int kUnlimited = std::numeric_limits<int>::max();
    int quantity = kUnlimited;
    // Not every adapter ends its listen when it is told to.
    int seconds = static_cast<int>(std::chrono::ceil<std::chrono::seconds>(UntilLate()).count());
    messages = 0;
    qpiAdaptCollCreate(&adapters);
    for (const auto& watch : watches_) {
        qpiAdaptCollAddAdapt(adapters, watch->adapter->object);
        // Messages held before are subtracted here and those held afterwards added below: 2 before
        // and 5 after give 3 new ones.
        messages -= CountMessages(watch->adapter->object);
        // The smallest wish wins, so no watch waits for another's larger batch. Limits of 10 and 3
        // give 3; with no limit at all the property is set to 0.
        if (watch->options.quantity > 0) quantity = std::min(quantity, watch->options.quantity);
        if (watch->options.seconds >= 0) seconds = std::min(seconds, watch->options.seconds);
    }
    SetInteger(first, QPI_ADAPT_QUANTITY, quantity == kUnlimited ? 0 : quantity);
    SetInteger(first, QPI_ADAPT_LISTEN_TIME, seconds);
    hub_.Trace({kModule, 1517}, "%d : %d", quantity, seconds);

    const auto begin = std::chrono::steady_clock::now();
    // Set before the lock is released; otherwise Halt could see a free thread and take watches or
    // the connection away during the call.
    isInPlugin_ = true;
    lock.unlock();
    // Stays the answer when no connection can be opened, which Run treats like a failed listen.
    int32_t result = QPI_CONNECTION_FAILED;
    if (!connection_) {
        connection_ = hub_.connections->Open(type_, first, ConnectionUse::Listener);
        if (connection_) Notify(kListeningBegins);
    }
    if (connection_) {
        result = CallPlugin(hub_, PluginCall::CombinedListen, {*type_, first, connection_.get()},
                            [&] { return type_->CombinedListen(adapters, connection_->object); });
    }
    qpiAdaptCollDestroy(adapters);
    lock.lock();
    isInPlugin_ = false;
    changed_.notify_all();
    const auto passed = std::chrono::round<milliseconds>(std::chrono::steady_clock::now() - begin);
    // The lock is held again and Halt has not gone on yet, so these are the same watches as at the
    // start.
    for (const auto& watch : watches_) messages += CountMessages(watch->adapter->object);
    hub_.Trace({kModule, 1518}, "%d : %d", messages, passed.count());
    return result;
}

/// Tells the watches that have enough messages, or have waited long enough for those that they have.
bool Listener::Deliver(Lock& lock) {
    const auto now = std::chrono::steady_clock::now();
    std::vector<TriggerEvent> events;
    // A deque, because the events point into these strings and growing at the end does not move
    // them; a vector could.
    std::deque<std::string> texts;
    std::vector<uint32_t> ids;
    for (const auto& watch : watches_) {
        // Finishing overrides pauses, so that fetched messages are still told of.
        if (!finishing_ && (isPaused_ || watch->pauses > 0)) continue;
        QPIOBJ* adapter = watch->adapter->object;
        const int wanted = std::max(watch->options.quantity, 0);
        const int limit = watch->options.seconds;
        // Goes round until too little is left. With 5 messages, -qty 2 and no time limit it makes
        // two events of 2 and leaves 1, whose waiting time starts at now.
        for (int count; (count = CountMessages(adapter)) > 0;) {
            const bool isEnough = wanted > 0 && count >= wanted;
            if (!watch->firstMessage) watch->firstMessage = now;
            // Cut to whole seconds: after 4.9 seconds a limit of 5 is not reached yet.
            const auto waited = std::chrono::duration_cast<std::chrono::seconds>(now - *watch->firstMessage);
            const bool isLate = limit >= 0 && waited >= std::chrono::seconds(limit);
            hub_.Trace({kModule, 1513}, "watch=%d %d of %d messages, %d of %d seconds", watch->watch, count, wanted,
                       waited.count(), limit);
            if (!isEnough && !isLate && !finishing_) break;
            auto event = std::make_shared<Event>();
            // Without a thread of its own, its calls could come at once.
            const bool isShared = IntegerOf(adapter, QPI_ADAPT_LISTEN_USE_SAME_CONN) != 0;
            if (isShared && connection_ && connection_->thread) event->connection = connection_;
            const std::string& wildcard =
                texts.emplace_back(MoveMessages(adapter, wanted ? std::min(wanted, count) : count, *event));
            ids.push_back(hub_.events->Add(std::move(event)));
            // Hexadecimal, as ReadListenOptions reads it: id 31 is written as "-event 1f".
            const std::string& command = texts.emplace_back(FormatTemplate("%s -event %x", watch->command, ids.back()));
            events.push_back({.lpszData = command.c_str(),
                              .lpWildcard = wildcard.empty() ? nullptr : wildcard.c_str(),
                              .dwWildcardLength = static_cast<uint32_t>(wildcard.size()),
                              .wWatch = watch->watch,
                              .wCard = watch->card});
            watch->firstMessage.reset();
        }
    }
    if (events.empty()) return false;
    hub_.Trace({kModule, 516}, "%d", events.size());
    // Unlocked, since the callback may remove watches of this very listener; Halt does not wait
    // for its own thread. The batch points to local data and holds only during the call.
    lock.unlock();
    const RMCallbacks callbacks = hub_.Callbacks();
    if (callbacks.onEvents) {
        EXITPARAM batch{
            .dwSize = EXITPARAM_SIZE, .dwToLen = static_cast<uint32_t>(events.size()), .lpv = events.data()};
        callbacks.onEvents(&batch);
    } else {
        // Nobody will ask for these events, so they are taken out again.
        for (uint32_t id : ids) hub_.events->Remove(id);
        hub_.Trace({kModule, 3521}, "%d", events.size());
    }
    lock.lock();
    hub_.Trace({kModule, 517}, "%d", events.size());
    return true;
}

uint32_t Listener::Run() {
    constexpr milliseconds kFirstRetry(4000), kRetryStep(1000);
    isListening = true;
    hub_.Trace({kModule, 518}, "%s", type_->Name());
    milliseconds retry = kFirstRetry;
    Lock lock(lock_);
    while (!ends_) {
        // Watches can be empty for a moment or for good; waiting here is right for both, as the
        // destructor wakes the thread too.
        if (halts_ > 0 || watches_.empty() || (IsPaused() && !finishing_)) {
            changed_.wait(lock);
            continue;
        }
        // Also before the finishing test, so isFinished_ is set only once there is nothing left to
        // tell.
        if (Deliver(lock)) continue;  // what came while the watches were paused
        if (finishing_) {
            isFinished_ = true;
            changed_.wait(lock);
            continue;
        }
        LeaveConnectionToRuns(lock);
        if (MustStop()) continue;
        const auto begin = std::chrono::steady_clock::now();
        int messages = 0;
        const int32_t result = Listen(lock, messages);
        // A listen that was ended on purpose may return an error; it must not mark the watches as
        // failed.
        if (MustStop()) continue;
        SetWorking(lock, result);
        if (result < 0) {
            hub_.Trace({kModule, 4524}, "%s %d", type_->Name(), result);
            Close(lock);
            hub_.Trace({kModule, 1519}, "%s again in %d(ms)", type_->Name(), retry.count());
            Rest(lock, retry);
            // Waits 4, 3, 2 and then 1 second between failures; a listen that succeeds sets it
            // back to 4.
            retry = std::max(retry - kRetryStep, kRetryStep);
            continue;
        }
        retry = kFirstRetry;
        // Messages that are still too few for an event show that more may be coming, so the next
        // listen begins without a pause.
        if (Deliver(lock) || messages > 0) continue;
        // An adapter that only looks and does not wait is not asked all the time.
        const auto passed = std::chrono::steady_clock::now() - begin;
        // With pollMinimum 1000 ms and a listen of 300 ms the thread rests 700 ms, or less when a
        // watch's time limit is nearer.
        const milliseconds pause = std::min(hub_.settings.pollMinimum, UntilLate());
        if (passed < pause) {
            const auto rest = std::chrono::ceil<milliseconds>(pause - passed);
            hub_.Trace({kModule, 1515}, "%d", rest.count());
            Rest(lock, rest);
            hub_.Trace({kModule, 1516}, "%d", rest.count());
        }
    }
    hub_.Trace({kModule, 519}, "%s", type_->Name());
    return 0;
}

}  // namespace weft::resources
