/*
 * Keeps the one hub of the process and decides who may use it. InitTable opens it or counts one
 * more use, and the DestroyTable that ends the last use closes it. In between, calls hold a Visit,
 * which keeps the hub alive until they return; closing refuses new visits, wakes those who wait
 * and destroys the hub once the last visit has left. The hub itself ties together the runs,
 * connections, listeners and counts, and passes on traces and callbacks. Errors are kept as a text
 * for each thread.
 */
#include "resources/resourcehub/hub.h"

#include <algorithm>
#include <cstring>

#include "host/immortal.h"
#include "host/per_thread.h"
#include "host/product.h"
#include "platform/streams.h"
#include "resources/resourcehub/adapter_objects.h"
#include "resources/resourcehub/connections.h"
#include "resources/resourcehub/events.h"
#include "resources/resourcehub/failure_counts.h"
#include "resources/resourcehub/listeners.h"
#include "resources/resourcehub/run_entries.h"
#include "resources/resourcehub/transfer.h"
#include "textcodec/bundle.h"

namespace weft::resources {
namespace {

constexpr const char* kModule = "quilrmgr";

/// The only one of the process, and who is inside.
struct Gate {
    std::mutex opening;  ///< held while the hub is opened, and when it begins and ends to close
    std::condition_variable closed;
    int uses = 0;  ///< InitTable without DestroyTable, under `opening`

    // Guards `hub` and `visits`. Where both locks are needed, `opening` is taken first.
    std::mutex lock;
    std::condition_variable left;
    std::unique_ptr<Hub> hub;
    int visits = 0;
    std::atomic<bool> isClosing = false;
};
Gate& TheGate() {
    static Immortal<Gate> gate;
    return *gate;
}

/// Visits of this thread: one within another passes while the hub closes, as the outer one must end first.
thread_local int ownVisits = 0;
// `shown` holds the text that RMGetLastError has returned a pointer to. It is apart from `last` so
// that the next Visit, which clears `last`, does not change what the caller still reads.
struct ErrorTexts {
    std::string last, shown;
};
std::string& LastError() {
    return PerThread<ErrorTexts>::Get().last;
}

/// Callbacks of listeners must return before the hub can end.
bool IsInside() {
    // Such a thread must not wait for the hub to close: its own visit would keep the count above
    // zero, and it would wait for itself.
    return ownVisits > 0 || Listener::IsCurrent();
}

void CloseHub() {
    Gate& gate = TheGate();
    // Runs and requests that wait inside hold visits, so they must be woken before the wait for
    // the last visit below, or that could last for ever.
    gate.hub->connections->WakeAll();
    gate.hub->runs->Close();
    gate.hub->listeners->Free();
    std::unique_ptr<Hub> hub;
    {
        std::unique_lock guard(gate.lock);
        gate.left.wait(guard, [&] { return gate.visits == 0; });
        // Taken out under the lock, so that a later Visit finds no hub rather than one that is
        // being destroyed.
        hub = std::move(gate.hub);
    }
    // The hub ends with neither lock held, and before `isClosing` is cleared, so InitTable cannot
    // open a new one beside it.
    hub = nullptr;
    // InitTable tests `isClosing` under this lock before it sleeps. Changing it under the same
    // lock keeps the wake-up from falling between the test and the sleep.
    const std::lock_guard opening(gate.opening);
    gate.isClosing = false;
    gate.closed.notify_all();
}

}  // namespace

thread_local int32_t CurrentInstance::current = kNoInstance;

void SetLastError(std::string text) {
    LastError() = std::move(text);
}

// Carries the thread's error text over calls that would clear or replace it, such as any that make
// a Visit. It must end on the thread where it began, since the text is kept for each thread.
KeptLastError::KeptLastError() : text_(LastError()) {}
KeptLastError::~KeptLastError() {
    LastError() = std::move(text_);
}

bool IsClosing() {
    return TheGate().isClosing;
}

// -------------------------------------------------------------------------------------------------------------- Visits

Visit::Visit(Admission admission) {
    Gate& gate = TheGate();
    const std::lock_guard guard(gate.lock);
    // Every visit begins without an error, nested ones too.
    LastError().clear();
    // While the hub closes, a thread with a visit already open is let in, because CloseHub waits
    // for that outer one anyway. A thread with none gets in only if it asks for an admission other
    // than WhileOpen.
    if (!gate.hub || (gate.isClosing && ownVisits == 0 && admission == Admission::WhileOpen)) {
        LastError() = gate.hub ? "**ERROR: Shutdown time has arrived." : "**ERROR: Invalid handle (shutdown?)";
        // The hub can be used here without a visit, as CloseHub takes it out only under the lock
        // held now.
        if (gate.hub) gate.hub->Trace({kModule, 2512}, "AcquireOp");
        return;
    }
    hub_ = gate.hub.get();
    ++gate.visits;
    ++ownVisits;
}

Visit::Visit(const RMTable* table) : Visit() {
    // The table is only compared and never read through, so a pointer to a hub that has gone does
    // no harm here.
    if (!hub_ || table == reinterpret_cast<const RMTable*>(hub_)) return;
    hub_->Trace({kModule, 4521}, "CheckHPT");
    hub_->Trace({kModule, 3515}, "%p", table);
    // The delegated constructor has finished, so the destructor will still run. Leave clears
    // `hub_`, which keeps the visit from being counted off twice.
    Leave();
    LastError() = "**ERROR: Invalid handle (shutdown?)";
}

Visit::~Visit() {
    if (hub_) Leave();
}

void Visit::Leave() {
    // Traced before the visit is counted off, because afterwards CloseHub may destroy the hub at
    // once.
    hub_->Trace({kModule, 523}, "");
    hub_ = nullptr;
    Gate& gate = TheGate();
    const std::lock_guard guard(gate.lock);
    --ownVisits;
    if (--gate.visits == 0) gate.left.notify_all();
}

// ------------------------------------------------------------------------------------------------------------- The hub

Hub::Hub(Settings&& given, TraceCallback trace)
    : settings(std::move(given)),
      runs(std::make_shared<RunEntries>(settings.waitingRuns)),
      failures(std::make_unique<FailureCounts>()),
      events(std::make_unique<Events>()),
      types(std::make_unique<AdapterTypes>(*this)),
      connections(std::make_unique<ConnectionGroups>(*this)),
      listeners(std::make_unique<Listeners>(*this)),
      traceCallback_(trace) {
    // The trace file is opened only if at least one level is set.
    if (std::ranges::any_of(settings.traceLevels, [](uint16_t levels) { return levels != 0; })) {
        log_.Open(settings.traceFile, settings.traceMode);
        log_.SetLevels(settings.traceLevels);
    }
    // In the order of the values of `threadSharing`, which is used as the index below. A new value
    // needs its text here, or the index runs past the end.
    constexpr std::string_view kSharing[] = {"no sharing", "share GTX only", "share same adapter",
                                             "share all adapters"};
    Trace({kModule, 2510}, "%s", kProductLabel);
    Trace({kModule, 2503}, "append = %d", settings.traceMode == FileMode::Append);
    // A negative number means that no stream memory was set; InitTable then leaves the global
    // stream settings alone too.
    if (settings.streamMemory < 0) {
        Trace({kModule, 2503}, "StreamMaxMem setting: <default>, <default>");
    } else {
        const std::string& folder = settings.streamFolder;
        Trace({kModule, 2503}, "StreamMaxMem setting: %d, %s", settings.streamMemory,
              folder.empty() ? "<default>" : folder);
    }
    Trace({kModule, 2503}, "%s", kSharing[static_cast<size_t>(settings.threadSharing)]);
    for (const std::string& key : settings.ignored) Trace({kModule, 2503}, "%s has no effect here", key);
    if (!settings.limits.idleSeconds) Trace({kModule, 2511}, "no idle boot requested");
    Trace({kModule, 521}, "%p", this);
}

Hub::~Hub() {
    // Cards may live on with their adapters, but not with open work.
    for (const std::shared_ptr<AdapterRecord>& record : TheAdapterObjects().All()) {
        // Waits for a call that still works with this adapter before its transfer is taken away.
        const std::lock_guard guard(record->calls);
        if (record->transfer) record->transfer->Abandon();
        record->transfer = nullptr;
    }
    // Comes after the loop, so that open work is given up while its connections still exist.
    connections->CloseAll();
    Trace({kModule, 507}, "%p", this);
}

void Hub::WriteTrace(const TracePoint& point, const std::string& text) {
    const int32_t instance = CurrentInstance::current;
    // Loaded once, so that the test and the call see the same pointer even if InitTable sets
    // another meanwhile. A trace goes either to the callback or to the log, never to both, and
    // `isDebugged` sends it to the log.
    const TraceCallback callback = settings.isDebugged ? nullptr : traceCallback_.load();
    if (callback) {
        callback(point.number, text.c_str(), instance, point.module, point.line);
    } else {
        log_.Write(point.number, text, instance, point.module, point.line);
    }
}

void Hub::SetCallbacks(const RMCallbacks& callbacks) {
    const std::lock_guard guard(callbacksLock_);
    // Callers may know a shorter structure, and `dwSize` tells how much of it they filled. What
    // lies beyond stays null: with 24 of 40 bytes given, the last 16 are zero. A larger size is
    // cut to ours.
    callbacks_ = {};
    std::memcpy(static_cast<void*>(&callbacks_), &callbacks, std::min<size_t>(callbacks.dwSize, sizeof callbacks_));
}

RMCallbacks Hub::Callbacks() const {
    const std::lock_guard guard(callbacksLock_);
    return callbacks_;
}

}  // namespace weft::resources

// ------------------------------------------------------------------------------------------------------------ Exported

using namespace weft;
using namespace weft::resources;

RMTable* InitTable(const char* settings, TraceCallback trace) {
    Gate& gate = TheGate();
    std::unique_lock opening(gate.opening);
    // Waiting would never end for a thread that is inside, as the hub cannot close before it has
    // left.
    if (gate.isClosing && IsInside()) {
        LastError() = "**ERROR: Shutdown time has arrived.";
        return nullptr;
    }
    // The wait gives `opening` free, which CloseHub needs to report that it is done.
    gate.closed.wait(opening, [&] { return !gate.isClosing; });
    // A hub that is open already is shared: the new settings are not read, a given trace callback
    // replaces the old one, and this use needs its own DestroyTable.
    if (gate.hub) {
        if (trace) gate.hub->SetTraceCallback(trace);
        gate.hub->Trace({kModule, 5505}, "%p", gate.hub.get());
        ++gate.uses;
        return reinterpret_cast<RMTable*>(gate.hub.get());
    }
    // There is no log yet, but a caller who listens hears it.
    const auto refuse = [&](const std::string& why) {
        // The number of the message depends on whether the text names StreamMaxMem.
        const int32_t message = why.find("StreamMaxMem") != why.npos ? 5507 : 5508;
        if (trace) trace(message, why.c_str(), kNoInstance, kModule, __LINE__);
        LastError() = why;
        return nullptr;
    };
    try {
        Settings read{std::string(TextView(settings))};
        if (read.streamMemory >= 0 && qpiSetGlobalStreamSettings(read.streamMemory, read.streamFolder.c_str()) < 0)
            return refuse("**ERROR: StreamMaxMem settings are invalid.");
        // Built completely before it is put in place, so an exception leaves the gate without a
        // hub and the next InitTable can try again.
        auto hub = std::make_unique<Hub>(std::move(read), trace);
        const std::lock_guard guard(gate.lock);
        gate.hub = std::move(hub);
        gate.uses = 1;
        return reinterpret_cast<RMTable*>(gate.hub.get());
    } catch (const std::invalid_argument& error) {
        // Must stand before std::exception, its base class, which would catch it otherwise. Only
        // this kind is also told to the trace callback.
        return refuse(error.what());
    } catch (const std::exception& error) {
        LastError() = error.what();
        return nullptr;
    }
}

void DestroyTable(RMTable* table) {
    Gate& gate = TheGate();
    {
        const std::lock_guard opening(gate.opening);
        // `isClosing` is tested first, because `hub` may be read under `opening` alone only while
        // nobody closes it. A table that is not the present hub is ignored.
        if (gate.isClosing || !gate.hub || table != reinterpret_cast<RMTable*>(gate.hub.get())) return;
        // After two InitTable calls the first DestroyTable takes the uses from 2 to 1 and returns,
        // and the second one closes.
        if (--gate.uses > 0) return;
        gate.isClosing = true;
    }
    if (!IsInside()) return CloseHub();
    // Another thread closes the hub, so this call returns while the hub may still be there, and
    // the caller can end the visit or callback that CloseHub waits for.
    Thread::Start([] {
        CloseHub();
        return 0u;
    });
}

void RMSetCallbacks(RMTable* table, const RMCallbacks* callbacks) {
    const Visit visit(table);
    if (visit && callbacks) visit->SetCallbacks(*callbacks);
}

const char* RMGetLastError(void) {
    static Immortal<TextSource> texts("adptres");
    std::string& shown = PerThread<ErrorTexts>::Get().shown;
    // Makes no Visit, which would clear the very text that is asked for. A text without spaces is
    // taken as a key and looked up; one with spaces is shown as it is.
    const std::string key = LastError().empty() ? "Adapter_Success" : LastError();
    shown = key.find(' ') == std::string::npos ? texts->GetUtf8(key) : key;
    if (shown.empty()) {
        shown = key;
        // When the lookup yields nothing the key itself is made readable: "Adapter_Success"
        // becomes "Adapter Success".
        std::ranges::replace(shown, '_', ' ');
    }
    return shown.c_str();
}

void RMEndRun(int32_t instance) {
    const Visit visit;
    if (!visit) return;
    // A run may have used adapters of several groups, so each group is told.
    for (ConnectionGroup* group : visit->connections->All()) group->EndRun(instance);
}

int32_t DeleteDone(void) {
    return 0;
}
int32_t DeleteEntry(void) {
    return 0;
}
int32_t RM_strdup(void) {
    return 0;
}

// Get and put differ only in the direction that they pass on.
int32_t RMGetResource(RMTable* table, QPIOBJ* adapter, uint8_t* flags) {
    return MoveResource(table, adapter, Direction::Get, flags);
}

int32_t RMPutResource(RMTable* table, QPIOBJ* adapter, uint8_t* flags) {
    return MoveResource(table, adapter, Direction::Put, flags);
}
