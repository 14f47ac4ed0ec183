// Every call into an adapter plug-in: on the right thread, guarded against its faults, and told in the trace.
//
//     int32_t result = CallPlugin(hub, PluginCall::Get, {type, adapter, &connection},
//                                 [&] { return qpiAdaptGet(adapter, connection.object); });
//
// A call that crashes answers QPI_EXCEPTION, and a file "GPF<thread>-<time>.txt" beside the program tells where.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <string_view>

#include "host/threads.h"
#include "platform/objects.h"

namespace weft::resources {

class AdapterType;
class Hub;
struct Connection;

/// In the order of the table in plugin_calls.cpp.
enum class PluginCall : uint8_t {
    Get,
    Put,
    Parse,
    Connect,
    Test,
    QueryReuse,
    Disconnect,
    Init,
    Destroy,
    CombinedListen,
    CombineWatch,
    CreateAdptInst,
    DestroyAdptInst,
    CreateConnInst,
    DestroyConnInst,
    BeginTrans,
    EndTrans,
    OnNotify,
};

/// A thread that runs the calls of one connection, or of several, one after the other.
class CallThread {
  public:
    CallThread();
    ~CallThread();
    /// Waits for the answer. A call from within a call runs at once.
    int32_t Run(const std::function<int32_t()>& body);
    bool IsCurrent() const { return thread_.Id() == ThreadId(); }

  private:
    struct Task {
        const std::function<int32_t()>& body;
        int32_t result = 0;
        bool isDone = false;
    };
    uint32_t Serve();

    std::mutex lock_;
    std::condition_variable given_, done_;
    std::deque<Task*> tasks_;
    bool ends_ = false;
    Thread thread_;
};

/// What a call is for.
struct CallSubject {
    const AdapterType& type;
    QPIOBJ* adapter = nullptr;
    const Connection* connection = nullptr;  ///< its thread runs the call, else the caller's own
    int number = 0;                          ///< what the call tells: how a transaction ends, or what happened
};

/// Between the steps of a wait: shows whoever watches the adapter's map what it waits for ("%s" is the adapter's type).
/// False when the map is to stop.
bool MayWait(QPIOBJ* adapter, std::string_view status, std::string_view type);

/// Runs steps in the connection's thread, which is woken once for all calls in them.
int32_t RunInThreadOf(const Connection* connection, const std::function<int32_t()>& steps);

int32_t CallPlugin(Hub& hub, PluginCall call, const CallSubject& subject, const std::function<int32_t()>& body);

}  // namespace weft::resources
