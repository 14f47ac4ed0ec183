// The open connections of adapters, kept for the next card that can use them.
//
//     ConnectionGroup& group = hub.connections->Of(*type);
//     std::shared_ptr<Connection> connection = group.Acquire(group.RequestOf(type, adapter));
//     ... CallPlugin(hub, PluginCall::Get, {*type, adapter, connection.get()}, ...);
//     group.Release(connection, result == QPI_CONNECTION_FAILED);
//
// A connection serves one map run at a time. Cards of the run share it when all their transactions last as long as the
// map, or all of a database as long as a burst, so that none settles what another has open. What rules ask of a
// database joins either, and the maps that rules run join work that lasts as long as the outermost map. Limits hold for
// all adapters that may use each other's connections.
#pragma once

#include <chrono>
#include <condition_variable>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "resources/resourcehub/adapter_types.h"
#include "resources/resourcehub/plugin_calls.h"
#include "resources/resourcehub/settings.h"

namespace weft::resources {

/// Who uses a connection.
struct RunKey {
    int32_t instance = 0;  ///< the same for a map and those that its rules run
    const void* map = nullptr;
    bool operator==(const RunKey&) const = default;
    /// One of the two goes on only when the other one has ended.
    bool IsTiedTo(const RunKey& other) const {
        return instance || other.instance ? instance == other.instance : map == other.map;
    }
};

/// With whom a connection can be shared: with those whose work ends at the same time.
enum class Sharing : uint8_t { Nobody, SameMap, SameBurst };

struct Connection {
    const uint32_t id;
    const std::shared_ptr<AdapterType> type;
    const std::shared_ptr<CallThread> thread;  ///< null: calls run where they are made
    QPIOBJ* object = nullptr;

    // Of its group, under the group's lock.
    int users = 0;
    RunKey run;
    Sharing sharing = Sharing::Nobody;
    bool isOfRules = false;  ///< no card has it yet
    bool keepsOnFailure = false;
    std::map<const void*, int> openWork;  ///< of how many users, by their maps
    bool isDead = false;                  ///< closed by its last user
    std::optional<std::string> refused;   ///< the command of the latest adapter that could not use it
    std::chrono::steady_clock::time_point lastUse = std::chrono::steady_clock::now();
};

/// Of a rule to a database: DBLOOKUP, DBQUERY, GET or PUT.
bool IsRulesCall(const AdapterType& type, QPIOBJ* adapter);

/// Counted for people, by the adapters that share their connections.
struct ConnectionCounts {
    uint32_t requests = 0, opened = 0, reused = 0, moved = 0, failed = 0, closed = 0, waiting = 0;
};

/// The connections of adapters that may use each other's.
class ConnectionGroup {
  public:
    ConnectionGroup(Hub& hub, std::string name);

    struct Request {
        std::shared_ptr<AdapterType> type;
        QPIOBJ* adapter;
        RunKey run;
        Sharing sharing;
        bool isOfRule;
        bool keepsOnFailure;  ///< its work stays when the map fails
    };
    static Request RequestOf(const std::shared_ptr<AdapterType>& type, QPIOBJ* adapter);
    /// Null, with an error of the adapter, when none can be had.
    std::shared_ptr<Connection> Acquire(const Request& request);
    void Release(const std::shared_ptr<Connection>& connection, bool isDead);
    /// Users begin and end their work there, each for its map.
    void CountWork(Connection& connection, const void* map, int change);
    int OpenWork(Connection& connection, const void* map) const;

    void CloseIdle();
    void CloseAll();
    /// The outermost map of this instance has ended: what its connections still hold belongs to nobody.
    void EndRun(int32_t instance);
    /// Closes an idle connection to the server that the adapter is refused by. False when there is none.
    bool MakeRoom(const AdapterType& type, QPIOBJ* adapter);
    /// Waits for one that another run still works with, and tells people why.
    bool AwaitRoom(const AdapterType& type, QPIOBJ* adapter, const std::string& why);
    /// Waiting requests look again.
    void Wake() { changed_.notify_all(); }

    void CountMoved(int messages, bool isFailure);
    /// They had been moved, and were rolled back.
    void CountUndone(int messages);
    /// With the numbers of open and idle connections now.
    struct Snapshot {
        ConnectionCounts counts;
        uint32_t open, idle;
    };
    Snapshot Look() const;
    const std::string& Name() const { return name_; }
    const ConnectionLimits& Limits() const { return limits_; }

  private:
    using Lock = std::unique_lock<std::mutex>;
    using Connections = std::list<std::shared_ptr<Connection>>;

    static void GiveTo(Connection& connection, const Request& request);
    bool MayUse(const Connection& connection, const Request& request) const;
    std::shared_ptr<Connection> FindUsable(Lock& lock, const Request& request);
    /// Whether it has been idle for long and no longer answers.
    bool IsStale(const Connection& connection, const Request& request) const;
    void Remove(const std::shared_ptr<Connection>& connection);
    /// Takes idle connections out, oldest first, until `rest` are left or all are in use, and closes them.
    void CloseIdle(Lock& lock, size_t rest, std::chrono::seconds idleFor);
    /// Whether the connection belongs to this run, or to one that waits for another itself.
    bool IsStuck(const Connection& connection, const RunKey& run) const;
    /// Whether that holds for all, so that nobody would ever let one go.
    bool IsDeadlock(const RunKey& run) const;
    /// Whether another run may soon let its connection to such a server go.
    bool AreOthersAtWork(const AdapterType& type, const RunKey& run) const;
    /// False when the request gives up. `waited` counts the time.
    bool WaitForOne(Lock& lock, const Request& request, std::chrono::milliseconds& waited);
    /// A moment of it.
    bool Wait(Lock& lock, QPIOBJ* adapter, const AdapterType& type, const RunKey& run,
              std::chrono::milliseconds& waited);
    void CountWaiting(int change);

    Hub& hub_;
    const std::string name_;
    const ConnectionLimits limits_;
    mutable std::mutex lock_;
    std::condition_variable changed_;
    Connections connections_;  ///< newest first
    size_t opening_ = 0;       ///< not yet in the list
    size_t refused_ = 0;       ///< of these, by a server that is full: they wait for room
    std::list<RunKey> waiting_;
    ConnectionCounts counts_;
};

/// A listener's calls may last for ever, so its connection shares no thread.
enum class ConnectionUse { Data, Listener };

class ConnectionGroups {
  public:
    explicit ConnectionGroups(Hub& hub);
    ~ConnectionGroups();

    ConnectionGroup& Of(const AdapterType& type);
    /// Wakes whoever waits for a connection; each finds that the hub is closing.
    void WakeAll();
    void CloseAll();
    /// Groups stay until the end.
    std::vector<ConnectionGroup*> All();

    /// A new connection outside all groups. Null with an error of the adapter.
    std::shared_ptr<Connection> Open(const std::shared_ptr<AdapterType>& type, QPIOBJ* adapter, ConnectionUse use);
    void Close(Connection& connection);

  private:
    std::shared_ptr<CallThread> ThreadFor(const AdapterType& type, ConnectionUse use);
    uint32_t WatchIdle();
    void StopWatching();

    Hub& hub_;
    std::mutex lock_;
    std::map<uint16_t, ConnectionGroup> groups_;
    std::map<uint16_t, std::weak_ptr<CallThread>> sharedThreads_;
    std::atomic<uint32_t> lastId_ = 0;

    std::mutex idleLock_;
    std::condition_variable idleChanged_;
    bool ends_ = false;
    Thread idleThread_;
};

}  // namespace weft::resources
