// The open resource manager: one a process, made by InitTable and ended by the last DestroyTable.
//
//     int32_t RMPauseTriggers() {
//         const Visit visit;
//         if (!visit) return QPI_ILLEGAL_CALL;
//         return visit->listeners.Pause();
//     }
//
// A Visit keeps it open. Once it closes, new visits are refused and waiting ones give up; visits of threads that are
// inside already still pass. A listener's callback may open and close the table as well; what is closed from there ends
// soon after.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "host/texts.h"
#include "resources/resourcehub.h"
#include "resources/resourcehub/settings.h"
#include "resources/trace/trace_log.h"

namespace weft::resources {

class ConnectionGroups;
class Events;
class FailureCounts;
class Listeners;
class RunEntries;
class AdapterTypes;

/// Where a trace line comes from: {kModule, 1535}.
struct TracePoint {
    TracePoint(const char* from, int32_t messageNumber, int32_t at = __builtin_LINE())
        : module(from), number(messageNumber), line(at) {}
    const char* module;
    int32_t number, line;
};

struct Counters {
    std::atomic<int32_t> failedTriggers = 0, triggers = 0;
    std::atomic<int32_t> droppedMessages = 0;  ///< of listeners that were ended before they told of them
    std::atomic<int32_t> waitingForConnection = 0, failedConnections = 0, newConnections = 0;
};

class Hub {
  public:
    Hub(Settings&& given, TraceCallback trace);
    ~Hub();

    template <class... Values>
    void Trace(const TracePoint& point, std::string_view text, const Values&... values) {
        if (WantsTrace(point.number)) WriteTrace(point, FormatTemplate(text, values...));
    }
    bool WantsTrace(int32_t number) const { return traceCallback_ || log_.Wants(number); }
    void SetTraceCallback(TraceCallback trace) { traceCallback_ = trace; }

    void SetCallbacks(const RMCallbacks& callbacks);
    RMCallbacks Callbacks() const;

    const Settings settings;
    Counters counters;
    const std::shared_ptr<RunEntries> runs;  ///< runs that wait keep it
    // In the order in which they end, last to first.
    std::unique_ptr<FailureCounts> failures;
    std::unique_ptr<Events> events;
    std::unique_ptr<AdapterTypes> types;
    std::unique_ptr<ConnectionGroups> connections;
    std::unique_ptr<Listeners> listeners;

  private:
    void WriteTrace(const TracePoint& point, const std::string& text);

    std::atomic<TraceCallback> traceCallback_;
    TraceLog log_;
    mutable std::mutex callbacksLock_;
    RMCallbacks callbacks_{};
};

/// An operation under way.
class Visit {
  public:
    enum class Admission { WhileOpen, WhileClosing };
    /// Of whatever table is open.
    explicit Visit(Admission admission = Admission::WhileOpen);
    /// Refused unless the handle is the open table.
    explicit Visit(const RMTable* table);
    Visit(const Visit&) = delete;
    ~Visit();

    explicit operator bool() const { return hub_ != nullptr; }
    Hub* operator->() const { return hub_; }
    Hub& operator*() const { return *hub_; }

  private:
    void Leave();

    Hub* hub_ = nullptr;
};

/// Whether the hub is about to end: whoever waits gives up.
bool IsClosing();

/// The map instance that trace lines of this thread name.
class CurrentInstance {
  public:
    explicit CurrentInstance(int32_t instance) : previous_(std::exchange(current, instance)) {}
    ~CurrentInstance() { current = previous_; }
    static thread_local int32_t current;

  private:
    int32_t previous_;
};

/// What RMGetLastError tells this thread: a text, or a key of the bundle "adptres".
void SetLastError(std::string text);
/// What this thread was told stays, whatever is called meanwhile.
class KeptLastError {
  public:
    KeptLastError();
    KeptLastError(const KeptLastError&) = delete;
    ~KeptLastError();

  private:
    std::string text_;
};

}  // namespace weft::resources
