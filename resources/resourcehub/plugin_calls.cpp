/*
 * Carries calls into adapter plug-ins and turns whatever happens there into a result code.
 * CallPlugin traces the call, tells the adapter's map its status, and hands the work to
 * RunInThreadOf, which picks the connection's own CallThread or stays with the caller. On that
 * thread CallHere arranges room for the call, runs the body, and turns exceptions and caught
 * faults into codes. A CallThread is a queue with one serving thread; callers block in Run until
 * their task is done. What the caller's thread carries with it must be copied across before the
 * switch.
 */
#include "resources/resourcehub/plugin_calls.h"

#include <cxxabi.h>

#include <string_view>

#include "formats/adapters.h"
#include "host/clock.h"
#include "host/fault_guard.h"
#include "host/notices.h"
#include "host/process.h"
#include "host/remarks.h"
#include "platform/object_values.h"
#include "resources/resourcehub/adapter_types.h"
#include "resources/resourcehub/connections.h"
#include "resources/resourcehub/hub.h"

namespace weft::resources {
namespace {

constexpr const char* kModule = "rmadpthl";

// Indexed by the value of PluginCall, so a row must stand at its enumerator's place. An empty
// status means that the map is told nothing.
constexpr struct {
    std::string_view name;
    std::string_view status;  ///< told to the map
} kCalls[] = {
    {"Get", "Retrieving %s data"},
    {"Put", "Storing %s data"},
    {"Parse", {}},
    {"Connect", "Opening %s connection"},
    {"Test", {}},
    {"QueryReuse", {}},
    {"Disconnect", "Closing %s connection"},
    {"Init", {}},
    {"Destroy", {}},
    {"CombinedListen", {}},
    {"CombineWatch", {}},
    {"CreateAdptInst", {}},
    {"DestroyAdptInst", {}},
    {"CreateConnInst", {}},
    {"DestroyConnInst", {}},
    {"BeginTrans", {}},
    {"EndTrans", {}},
    {"OnNotify", {}},
};
// Catches a row too many or too few, but not two rows that have changed places.
static_assert(std::size(kCalls) == static_cast<size_t>(PluginCall::OnNotify) + 1);

// False only when the map, on being told, sets the flag to zero. Without a map or a status the
// flag keeps its 1: Parse with any map gives true, while Get for a type named X tells "Retrieving
// X data".
bool TellMap(QPIOBJ* map, std::string_view status, std::string_view type) {
    int goesOn = 1;
    if (map && !status.empty()) qpiMapReportStatus(map, FormatTemplate(status, type).c_str(), &goesOn);
    return goesOn != 0;
}

// Empty without an adapter or when the property cannot be read. The text goes through
// GetAdptMaskedCmd, so the fault report holds that form and not the raw command.
std::string CommandOf(QPIOBJ* adapter) {
    const char* command = nullptr;
    if (!adapter || qpiPropertyGetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, &command, nullptr) != QPI_SUCCESS) return {};
    return GetAdptMaskedCmd(TextView(command));
}

/// Where the program's folder cannot be written, it lies with the temporary files. People are told where.
void WriteFaultReport(const Fault& fault, std::string_view call, const CallSubject& subject) {
    // Thread 4711 at second 1700000000 writes GPF4711-1700000000.txt. Files are opened to append,
    // so a second fault of that thread in the same second adds to the first report.
    const std::string name = FormatTemplate("GPF%d-%d.txt", ThreadId(), SecondsSince1970());
    File report(JoinPath(ProgramFolder(), name), FileMode::Append);
    if (!report) report = File(JoinPath(TemporaryFolder(), name), FileMode::Append);
    const std::string told = subject.type.Name() + " has crashed" + (report ? ": see " + report.Path() : "");
    // Set before the return below, so the adapter carries the error even when neither folder took
    // a report.
    if (subject.adapter) qpiObjectSetError(subject.adapter, QPI_EXCEPTION, told.c_str());
    if (!report) return;
    report.Write(FormatTemplate("\n -- GPF report - %s\n\n", CalendarText(LocalNow())));
    report.Write(FormatTemplate("Exception code:    0x%x\nException address: 0x%x\nNumber parameters: %d\n\n",
                                fault.signal, reinterpret_cast<uintptr_t>(fault.address), 0));
    const std::string command = CommandOf(subject.adapter);
    report.Write(FormatTemplate("Connection: %8.8x\nType:       %s\nOperation:  %s\nCommand:    %s\n",
                                subject.connection ? subject.connection->id : 0, subject.type.Name(), call,
                                command.empty() ? "(none)" : command));
}

/// The machine of Java handles faults itself, also where an adapter only passes data on to an object of Java.
bool IsGuarded(const CallSubject& subject) {
    void* java = nullptr;
    if (subject.adapter) qpiPropertyGetPtr(subject.adapter, QPI_ADAPT_HANDLER_CONTEXT, 0, &java);
    // A handler context on the adapter switches the guard off even where its type asks for one.
    return subject.type.IsGuarded() && !java;
}

QPIOBJ* ConnectionOf(const CallSubject& subject) {
    return subject.connection ? subject.connection->object : nullptr;
}

int32_t CallHere(Hub& hub, std::string_view name, const CallSubject& subject, const std::function<int32_t()>& body) {
    hub.Trace({kModule, 525}, "%s(%p,%p,%d,%d)", name, subject.adapter, ConnectionOf(subject), subject.number,
              subject.type.Id());
    // This stays the answer when the body throws something that carries no code of its own.
    int32_t result = QPI_EXCEPTION;
    const auto connections = [&]() -> ConnectionGroup& { return hub.connections->Of(subject.type); };
    // Lives until CallHere returns. Its callbacks refer to locals of this call, so it must be
    // declared after them and not outlive them.
    const RoomOfThread room(
        [&] { return connections().MakeRoom(subject.type, subject.adapter); },
        [&](const std::string& why) { return connections().AwaitRoom(subject.type, subject.adapter, why); });
    const auto run = [&] {
        try {
            result = body();
        } catch (const CQpiException& exception) {
            result = exception.GetRC();
        } catch (const abi::__forced_unwind&) {
            // Must stand before the general handler and throw again: glibc ends cancelled threads
            // by unwinding with this exception, and aborts the process if a handler swallows it.
            throw;  // the thread ends
        } catch (...) {
            hub.Trace({kModule, 4508}, "**ERROR: System exception occurred.");
        }
    };
    if (!IsGuarded(subject)) {
        run();
    } else if (const std::optional<Fault> fault = RunGuarded(run)) {
        // The report comes before PassOn, so it is written whatever the fault then does to the
        // process.
        WriteFaultReport(*fault, name, subject);
        if (!hub.settings.survivesFaults) PassOn(*fault);
        hub.Trace({kModule, 4508}, "**ERROR: System exception occurred.");
        result = QPI_EXCEPTION;
    }
    hub.Trace({kModule, 526}, "%s(%d)", name, result);
    return result;
}

}  // namespace

// ---------------------------------------------------------------------------------------------- Threads of connections

CallThread::CallThread() : thread_(Thread::Start([this] { return Serve(); })) {
    // Without a serving thread, Run would wait forever, so no such object may come into being. The
    // thread is the last member declared, so lock, queue and conditions exist before Serve touches
    // them.
    if (!thread_) throw std::bad_alloc();
}

CallThread::~CallThread() {
    {
        const std::lock_guard guard(lock_);
        // Set under the lock, else Serve could test the flag, miss the change and fall asleep
        // after the wake-up had gone by.
        ends_ = true;
    }
    given_.notify_one();
    thread_.Join();
}

int32_t CallThread::Run(const std::function<int32_t()>& body) {
    // Queued instead, a nested call would wait for a thread that is itself busy with the outer
    // call.
    if (IsCurrent()) return body();
    Task task{body};
    std::unique_lock guard(lock_);
    // The queue holds a pointer to this stack frame. That holds good because Run does not return
    // before Serve has marked the task as done.
    tasks_.push_back(&task);
    guard.unlock();  // whoever is woken finds the lock free
    given_.notify_one();
    guard.lock();
    // Callers share this condition, so each looks at its own task and sleeps on when another's was
    // finished.
    done_.wait(guard, [&] { return task.isDone; });
    return task.result;
}

uint32_t CallThread::Serve() {
    std::unique_lock guard(lock_);
    while (true) {
        given_.wait(guard, [this] { return ends_ || !tasks_.empty(); });
        // Reached with an empty queue only when the thread is to end, so tasks already queued
        // still run before the destructor's join returns.
        if (tasks_.empty()) return 0;
        Task& task = *tasks_.front();
        tasks_.pop_front();
        // The body runs without the lock, so other callers can queue their tasks meanwhile.
        guard.unlock();
        const int32_t result = task.body();
        guard.lock();
        task.result = result;
        // Once this is set and the lock is free, Run may return and the task is gone; it must not
        // be touched after the unlock.
        task.isDone = true;
        guard.unlock();
        // All are woken, since waking a single one might hit a caller whose task is still in the
        // queue.
        done_.notify_all();
        guard.lock();
    }
}

// --------------------------------------------------------------------------------------------------------------- Calls

bool MayWait(QPIOBJ* adapter, std::string_view status, std::string_view type) {
    QPIOBJ* map = MapOf(adapter);
    // Without a map nothing can forbid the wait. The status procedure is asked only if the map did
    // not already stop at the report.
    return !map || (TellMap(map, status, type) && qpiMapStatusProcedure(map) != 0);
}

int32_t RunInThreadOf(const Connection* connection, const std::function<int32_t()>& steps) {
    CallThread* thread = connection ? connection->thread.get() : nullptr;
    if (!thread) return steps();
    // These three belong to the calling thread and must be read here; inside the lambda they would
    // be those of the connection's thread. The pointers stay usable there because the caller is
    // blocked until the steps end.
    const int32_t instance = CurrentInstance::current;
    Remarks* const remarks = RemarksOfThread::Current();
    const PumpOfThread* const pump = PumpOfThread::Current();
    return thread->Run([&] {
        const CurrentInstance current(instance);
        const RemarksOfThread listening(remarks);
        const PumpOfThread goingOn(pump);
        return steps();
    });
}

int32_t CallPlugin(Hub& hub, PluginCall call, const CallSubject& subject, const std::function<int32_t()>& body) {
    const auto& [name, status] = kCalls[static_cast<size_t>(call)];
    const auto tell = [&, name = name](const TracePoint& point, const char* sign, int32_t result) {
        hub.Trace(point, "%sSAM: %s (o1=%p o2=%p n1=%d n2=%d conn=%d type=%s ret=%d)", sign, name, subject.adapter,
                  ConnectionOf(subject), subject.number, subject.type.Id(),
                  subject.connection ? subject.connection->id : 0, subject.type.Name(), result);
    };
    tell({kModule, 508}, "+", 0);
    // The map's answer is not used: a map that wants to stop does not prevent this call.
    TellMap(MapOf(subject.adapter), status, subject.type.Name());

    const int32_t result =
        RunInThreadOf(subject.connection, [&, name = name] { return CallHere(hub, name, subject, body); });
    tell({kModule, 509}, "-", result);
    // Many calls answer that the adapter has no such function; that is no error.
    const bool hasReason = result < 0 && subject.adapter && call != PluginCall::DestroyAdptInst;
    // The adapter is not read after DestroyAdptInst, as it may be gone by then. A code of 0 means
    // it left no reason, and nothing is traced.
    if (const int code = hasReason ? IntegerOf(subject.adapter, QPI_ERROR_CODE) : 0) {
        hub.Trace({kModule, 4507}, "Additional error info from object: %d, %s", code,
                  TextOf(subject.adapter, QPI_ERROR_MSG));
    }
    return result;
}

}  // namespace weft::resources
