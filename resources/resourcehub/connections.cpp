#include "resources/resourcehub/connections.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "formats/adapters.h"
#include "host/remarks.h"
#include "platform/object_values.h"
#include "resources/resourcehub/hub.h"

namespace weft::resources {
namespace {

constexpr const char *kModule = "rmsesmgr", *kSessions = "sesmgr";
constexpr int kRefused = -600;

/// Cards that share a connection of these share what is open there, too.
bool HasSessions(const AdapterType& type) {
    return AdptTestCondition(type.Id(), AdapterAbility::AsksDatabases);
}

RunKey RunOf(QPIOBJ* adapter) {
    QPIOBJ* map = MapOf(adapter);
    return {IntegerOf(map, QPI_MAP_INSTANCE), map};
}

void Refuse(QPIOBJ* adapter, const char* text) {
    if (IntegerOf(adapter, QPI_ERROR_CODE) == 0) qpiObjectSetError(adapter, kRefused, text);
}

}  // namespace

bool IsRulesCall(const AdapterType& type, QPIOBJ* adapter) {
    enum Context : int { kGetFunction = 17, kPutFunction = 18, kLookup = 19, kQuery = 20 };
    const int context = IntegerOf(adapter, QPI_ADAPT_CONTEXT);
    return HasSessions(type) && context >= kGetFunction && context <= kQuery;
}

// ----------------------------------------------------------------------------------------------------------- One group

ConnectionGroup::ConnectionGroup(Hub& hub, std::string name)
    : hub_(hub), name_(std::move(name)), limits_(hub.settings.LimitsOf(name_)) {}

ConnectionGroup::Request ConnectionGroup::RequestOf(const std::shared_ptr<AdapterType>& type, QPIOBJ* adapter) {
    const int scope = IntegerOf(adapter, QPI_ADAPT_SCOPE);
    const Sharing sharing = scope == CardScope::Map                           ? Sharing::SameMap
                            : scope == CardScope::Burst && HasSessions(*type) ? Sharing::SameBurst
                                                                              : Sharing::Nobody;
    const bool keepsOnFailure = IntegerOf(adapter, QPI_ADAPT_ON_FAILURE) == kCommit;
    return {type, adapter, RunOf(adapter), sharing, IsRulesCall(*type, adapter), keepsOnFailure};
}

void ConnectionGroup::GiveTo(Connection& connection, const Request& request) {
    connection.run = request.run;
    connection.sharing = request.sharing;
    connection.isOfRules = request.isOfRule;
    connection.keepsOnFailure = request.keepsOnFailure;
    connection.refused.reset();
}

bool ConnectionGroup::MayUse(const Connection& connection, const Request& request) const {
    if (connection.isDead || connection.type != request.type) return false;
    if (connection.users == 0) return true;
    // What is open there belongs to the adapter, not to the connection: maps that rules run may use it, too.
    const bool holdsNothing = AdptTestCondition(request.type->Id(), AdapterAbility::SendsAtEnd);
    // Of maps that rules run, work with the scope Map ends with the outermost one.
    const bool isSameMap = connection.run == request.run;
    const bool maySpanMaps = holdsNothing || (HasSessions(*request.type) && request.sharing == Sharing::SameMap);
    const bool isOfRun = isSameMap || (maySpanMaps && connection.run.IsTiedTo(request.run));
    // Work of one transaction has one end.
    const bool endsAlike = holdsNothing || connection.keepsOnFailure == request.keepsOnFailure;
    const bool isShared = request.sharing != Sharing::Nobody && connection.sharing != Sharing::Nobody;
    const bool lastsAlike =
        connection.sharing == request.sharing || (isSameMap && (request.isOfRule || connection.isOfRules));
    return isOfRun && endsAlike && isShared && lastsAlike;
}

bool ConnectionGroup::IsStale(const Connection& connection, const Request& request) const {
    if (!limits_.idleSeconds) return false;
    const auto idle = std::chrono::steady_clock::now() - connection.lastUse;
    if (limits_.idleSeconds != kAlwaysTested && idle < std::chrono::seconds(limits_.idleSeconds)) return false;
    return CallPlugin(hub_, PluginCall::Test, {*connection.type, request.adapter, &connection},
                      [&] { return qpiAdaptValidateConnection(request.adapter, connection.object); }) < 0;
}

void ConnectionGroup::Remove(const std::shared_ptr<Connection>& connection) {
    connections_.remove(connection);
    connection->isDead = true;  // another run may still look at it in its copy of the list
    ++counts_.closed;
}

/// Asks the plug-in for each connection that may do, without holding the lock.
std::shared_ptr<Connection> ConnectionGroup::FindUsable(Lock& lock, const Request& request) {
    std::vector<std::shared_ptr<Connection>> candidates(connections_.begin(), connections_.end());
    // The run's own come first: in another one, its work would not see what it has open here, or wait for it for ever.
    std::ranges::stable_partition(candidates, [](const auto& connection) { return connection->users > 0; });
    const std::string command = TextOf(request.adapter, QPI_ADAPT_COMMAND_LINE);
    for (const std::shared_ptr<Connection>& connection : candidates) {
        if (!MayUse(*connection, request)) continue;
        // Rules may ask for thousands of connections, all with one command. Which database is meant stands elsewhere.
        if (connection->users > 0 && !HasSessions(*request.type) && connection->refused == command) continue;
        const bool isIdle = connection->users++ == 0;
        if (isIdle) GiveTo(*connection, request);
        lock.unlock();
        int comparison = 0;
        const int32_t answer =
            CallPlugin(hub_, PluginCall::QueryReuse, {*request.type, request.adapter, connection.get()},
                       [&] { return qpiAdaptCompareConnection(request.adapter, connection->object, &comparison); });
        const bool isUsable = comparison > 0 && answer != QPI_CONNECTION_FAILED;
        const bool isStale = isUsable && isIdle && IsStale(*connection, request);
        lock.lock();
        hub_.Trace({kModule, 1524}, "%8.8x: %s", connection->id, isUsable ? "fits" : "does not fit");
        if (isUsable) {
            const auto idle = std::chrono::steady_clock::now() - connection->lastUse;
            hub_.Trace({kSessions, 1535}, "found session - idle %d",
                       std::chrono::duration_cast<std::chrono::seconds>(idle).count());
            hub_.Trace({kSessions, 1535}, isStale ? "found, expired, close -- open new one" : "found -- reuse session");
        }
        if (isUsable && !isStale && !connection->isDead) {
            if (connection->isOfRules && connection->run == request.run) GiveTo(*connection, request);
            return connection;
        }
        --connection->users;
        connection->isDead |= answer == QPI_CONNECTION_FAILED;
        connection->refused = command;
        if ((isStale || connection->isDead) && connection->users == 0) {
            Remove(connection);
            lock.unlock();
            hub_.connections->Close(*connection);
            lock.lock();
        }
        changed_.notify_all();                           // whoever found it in use
        if (answer == QPI_ILLEGAL_CALL) return nullptr;  // this adapter compares none
    }
    return nullptr;
}

void ConnectionGroup::CloseIdle(Lock& lock, size_t rest, std::chrono::seconds idleFor) {
    const auto since = std::chrono::steady_clock::now() - idleFor;
    std::vector<std::shared_ptr<Connection>> closed;
    for (auto it = connections_.rbegin(); it != connections_.rend() && connections_.size() - closed.size() > rest; ++it)
        if ((*it)->users == 0 && (*it)->lastUse <= since) closed.push_back(*it);
    for (const auto& connection : closed) Remove(connection);
    if (!closed.empty()) hub_.Trace({kModule, 1522}, "%s: %d", name_, closed.size());
    lock.unlock();
    for (const auto& connection : closed) hub_.connections->Close(*connection);
    lock.lock();
}

bool ConnectionGroup::IsStuck(const Connection& connection, const RunKey& run) const {
    return connection.run.IsTiedTo(run) ||
           std::ranges::any_of(waiting_, [&](const RunKey& key) { return key.IsTiedTo(connection.run); });
}

bool ConnectionGroup::IsDeadlock(const RunKey& run) const {
    return opening_ == 0 &&
           std::ranges::all_of(connections_, [&](const auto& c) { return c->users > 0 && IsStuck(*c, run); });
}

void ConnectionGroup::CountWaiting(int change) {
    counts_.waiting += static_cast<uint32_t>(change);
    const int32_t waiting = hub_.counters.waitingForConnection += change;
    const RMCallbacks callbacks = hub_.Callbacks();
    if (callbacks.onCount) callbacks.onCount(RM_COUNT_WAITING_FOR_CONNECTION, waiting);
}

bool ConnectionGroup::WaitForOne(Lock& lock, const Request& request, std::chrono::milliseconds& waited) {
    const std::chrono::seconds limit = hub_.settings.waitLimit;
    if (IsDeadlock(request.run) || (limit.count() && waited >= limit)) return false;
    return Wait(lock, request.adapter, *request.type, request.run, waited);
}

bool ConnectionGroup::Wait(Lock& lock, QPIOBJ* adapter, const AdapterType& type, const RunKey& run,
                           std::chrono::milliseconds& waited) {
    constexpr std::chrono::milliseconds kStep(100);
    if (IsClosing()) return false;
    // Not listed while it looks: it may find one then.
    const auto self = waiting_.insert(waiting_.end(), run);
    if (changed_.wait_for(lock, kStep) == std::cv_status::timeout) waited += kStep;
    waiting_.erase(self);
    lock.unlock();
    const bool goesOn = MayWait(adapter, "Waiting for %s connection", type.Name());
    lock.lock();
    return goesOn && !IsClosing();
}

std::shared_ptr<Connection> ConnectionGroup::Acquire(const Request& request) {
    Lock lock(lock_);
    const uint32_t number = ++counts_.requests;
    hub_.Trace({kModule, 1506}, "%8.8x (OK)", number);
    std::chrono::milliseconds waited{0};
    bool isWaiting = false;
    const auto done = [&] {
        if (std::exchange(isWaiting, false)) CountWaiting(-1);
    };
    while (true) {
        if (std::shared_ptr<Connection> connection = FindUsable(lock, request)) {
            done();
            ++counts_.reused;
            hub_.Trace({kModule, 1508}, "%8.8x", connection->id);
            return connection;
        }
        const size_t limit = limits_.hardLimit;
        if (!isWaiting) hub_.Trace({kSessions, 1535}, "not found - do open");
        if (limit && connections_.size() + opening_ >= limit) {
            if (!isWaiting) {
                hub_.Trace({kSessions, 1535}, "count %d, hmax %d", connections_.size() + opening_, limit);
                hub_.Trace({kSessions, 1535}, "open at hlim, close inactive session");
            }
            CloseIdle(lock, limit - 1, std::chrono::seconds(0));
        }
        if (!limit || connections_.size() + opening_ < limit) break;
        if (!std::exchange(isWaiting, true)) {
            hub_.Trace({kSessions, 4528}, "open failed at hlim");
            hub_.Trace({kModule, 3506}, "%s", name_);
            CountWaiting(+1);
        }
        if (!WaitForOne(lock, request, waited)) {
            done();
            hub_.Trace({kModule, IsClosing() ? 2505 : 3507}, "%8.8x", number);
            Refuse(request.adapter, IsClosing() ? "OpenConnection_shutdown_time_has_arrived."
                                                : "OpenConnection_couldn't_open_the_connection.");
            ++hub_.counters.failedConnections;
            return nullptr;
        }
    }
    done();

    ++opening_;
    lock.unlock();
    std::shared_ptr<Connection> connection = hub_.connections->Open(request.type, request.adapter, ConnectionUse::Data);
    lock.lock();
    --opening_;
    if (!connection) {
        changed_.notify_all();
        hub_.Trace({kSessions, 4528}, "open failed - no update");
        hub_.Trace({kModule, 3507}, "%8.8x", number);
        return nullptr;
    }
    hub_.Trace({kModule, 1507}, "%8.8x", connection->id);
    hub_.Trace({kModule, 1509}, "%8.8x (OK)", number);
    ++counts_.opened;
    connection->users = 1;
    GiveTo(*connection, request);
    const bool areEnough = limits_.softLimit && connections_.size() >= limits_.softLimit;
    connections_.push_front(connection);
    const uint32_t idle = limits_.idleSeconds == kAlwaysTested ? 0 : limits_.idleSeconds;
    if (areEnough) {
        hub_.Trace({kSessions, 1535}, "open at slim, close inactive session");
        CloseIdle(lock, limits_.minimum, std::chrono::seconds(idle));
    }
    return connection;
}

void ConnectionGroup::CountWork(Connection& connection, const void* map, int change) {
    const Lock lock(lock_);
    if ((connection.openWork[map] += change) == 0) connection.openWork.erase(map);
}

int ConnectionGroup::OpenWork(Connection& connection, const void* map) const {
    const Lock lock(lock_);
    const auto found = connection.openWork.find(map);
    return found == connection.openWork.end() ? 0 : found->second;
}

void ConnectionGroup::Release(const std::shared_ptr<Connection>& connection, bool isDead) {
    Lock lock(lock_);
    hub_.Trace({kModule, 1511}, "%8.8x (OK)", connection->id);
    connection->isDead |= isDead;
    connection->lastUse = std::chrono::steady_clock::now();
    if (--connection->users == 0 && connection->isDead) {
        Remove(connection);
        lock.unlock();
        hub_.connections->Close(*connection);
        lock.lock();
    }
    changed_.notify_all();
}

void ConnectionGroup::CloseIdle() {
    if (!limits_.idleSeconds || limits_.idleSeconds == kAlwaysTested) return;
    Lock lock(lock_);
    CloseIdle(lock, limits_.minimum, std::chrono::seconds(limits_.idleSeconds));
}

void ConnectionGroup::CloseAll() {
    Lock lock(lock_);
    CloseIdle(lock, 0, std::chrono::seconds(0));
}

void ConnectionGroup::EndRun(int32_t instance) {
    Connections idle;
    {
        const Lock lock(lock_);
        for (const std::shared_ptr<Connection>& connection : connections_) {
            if (connection->users > 0 || connection->run.instance != instance || !HasSessions(*connection->type))
                continue;
            connection->sharing = Sharing::Nobody;  // while it is looked at
            ++connection->users;
            idle.push_back(connection);
        }
    }
    for (const std::shared_ptr<Connection>& connection : idle) {
        const int32_t answer =
            CallPlugin(hub_, PluginCall::OnNotify, {*connection->type, nullptr, connection.get(), kRunEnds},
                       [&] { return qpiObjectOnNotify(connection->object, kRunEnds, 0, nullptr); });
        Release(connection, answer == QPI_CONNECTION_FAILED);
    }
}

bool ConnectionGroup::MakeRoom(const AdapterType& type, QPIOBJ* adapter) {
    Lock lock(lock_);
    const std::vector<std::shared_ptr<Connection>> oldestFirst(connections_.rbegin(), connections_.rend());
    for (const std::shared_ptr<Connection>& connection : oldestFirst) {
        if (connection->users > 0 || connection->isDead || connection->type.get() != &type) continue;
        connection->sharing = Sharing::Nobody;  // while it is looked at
        ++connection->users;
        lock.unlock();
        int comparison = 0;
        CallPlugin(hub_, PluginCall::QueryReuse, {type, adapter, connection.get()},
                   [&] { return qpiAdaptCompareConnection(adapter, connection->object, &comparison); });
        lock.lock();
        --connection->users;
        if (comparison != 0) Remove(connection);
        changed_.notify_all();
        if (comparison == 0) continue;
        lock.unlock();
        hub_.connections->Close(*connection);
        constexpr std::chrono::milliseconds kUntilNoticed(100);  // there
        Sleep(kUntilNoticed);
        return true;
    }
    return false;
}

bool ConnectionGroup::AreOthersAtWork(const AdapterType& type, const RunKey& run) const {
    const Lock lock(lock_);
    return opening_ > refused_ + 1 || std::ranges::any_of(connections_, [&](const auto& connection) {
               return connection->users > 0 && connection->type.get() == &type && !IsStuck(*connection, run);
           });
}

bool ConnectionGroup::AwaitRoom(const AdapterType& type, QPIOBJ* adapter, const std::string& why) {
    constexpr std::chrono::minutes kLongest(5);  // others may hold the places of the server
    const RunKey run = RunOf(adapter);
    bool isTold = false;
    for (std::chrono::milliseconds waited{0}; !MakeRoom(type, adapter);) {
        if (waited >= kLongest || !AreOthersAtWork(type, run)) return false;
        if (!std::exchange(isTold, true)) TellDelay(why);
        Lock lock(lock_);
        ++refused_;
        const bool goesOn = Wait(lock, adapter, type, run, waited);
        --refused_;
        if (!goesOn) return false;
    }
    return true;
}

void ConnectionGroup::CountMoved(int messages, bool isFailure) {
    const std::lock_guard guard(lock_);
    (isFailure ? counts_.failed : counts_.moved) += static_cast<uint32_t>(messages);
}

void ConnectionGroup::CountUndone(int messages) {
    const std::lock_guard guard(lock_);
    counts_.moved -= static_cast<uint32_t>(messages);
    counts_.failed += static_cast<uint32_t>(messages);
}

ConnectionGroup::Snapshot ConnectionGroup::Look() const {
    const std::lock_guard guard(lock_);
    const auto idle = std::ranges::count_if(connections_, [](const auto& c) { return c->users == 0; });
    return {counts_, static_cast<uint32_t>(connections_.size()), static_cast<uint32_t>(idle)};
}

// ---------------------------------------------------------------------------------------------------------- All groups

ConnectionGroups::ConnectionGroups(Hub& hub) : hub_(hub) {}

ConnectionGroups::~ConnectionGroups() {
    StopWatching();
}

void ConnectionGroups::StopWatching() {
    if (!idleThread_) return;
    {
        const std::lock_guard guard(idleLock_);
        ends_ = true;
    }
    idleChanged_.notify_all();
    idleThread_.Join();
    idleThread_ = {};
    hub_.Trace({kSessions, 515}, "");
}

void ConnectionGroups::CloseAll() {
    StopWatching();
    for (ConnectionGroup* group : All()) group->CloseAll();
}

ConnectionGroup& ConnectionGroups::Of(const AdapterType& type) {
    const uint16_t shared = AdapterConnectionGroup(type.Id()), id = shared ? shared : type.Id();
    const std::lock_guard guard(lock_);
    const auto found = groups_.find(id);
    if (found != groups_.end()) return found->second;
    std::string name(GetAdptString(id, AdapterText::ShortName));
    ConnectionGroup& group = groups_.try_emplace(id, hub_, name.empty() ? type.Name() : std::move(name)).first->second;
    const ConnectionLimits& limits = group.Limits();
    if (limits != hub_.settings.limits) {
        hub_.Trace({kModule, 2514}, "    Type SLim HLim Min Keep Idle");
        hub_.Trace({kModule, 2514}, "%8.8s %4d %4d %3d %4d %4d", group.Name(), limits.softLimit, limits.hardLimit,
                   limits.minimum, limits.keep, limits.idleSeconds);
    }
    if (limits.idleSeconds && !idleThread_) {
        idleThread_ = Thread::Start([this] { return WatchIdle(); });
        hub_.Trace({kModule, 2511}, "thread created (%d sec)", limits.idleSeconds);
    }
    return group;
}

std::vector<ConnectionGroup*> ConnectionGroups::All() {
    const std::lock_guard guard(lock_);
    std::vector<ConnectionGroup*> all;
    for (auto& [id, group] : groups_) all.push_back(&group);
    return all;
}

void ConnectionGroups::WakeAll() {
    for (ConnectionGroup* group : All()) group->Wake();
}

uint32_t ConnectionGroups::WatchIdle() {
    constexpr std::chrono::seconds kStep(1);
    hub_.Trace({kSessions, 528}, "%d seconds", kStep.count());
    std::unique_lock guard(idleLock_);
    while (!idleChanged_.wait_for(guard, kStep, [this] { return ends_; })) {
        guard.unlock();
        for (ConnectionGroup* group : All()) group->CloseIdle();
        guard.lock();
    }
    hub_.Trace({kSessions, 513}, "");
    return 0;
}

std::shared_ptr<CallThread> ConnectionGroups::ThreadFor(const AdapterType& type, ConnectionUse use) {
    if (!hub_.settings.usesThreads) return nullptr;
    const ThreadSharing sharing = hub_.settings.threadSharing;
    const bool isShared = sharing == ThreadSharing::SameAdapter || sharing == ThreadSharing::AllAdapters;
    const auto begin = [&] {
        hub_.Trace({kModule, 510}, "%s", type.Name());
        return std::make_shared<CallThread>();
    };
    if (!isShared || use == ConnectionUse::Listener) return begin();
    const std::lock_guard guard(lock_);
    std::weak_ptr<CallThread>& shared = sharedThreads_[sharing == ThreadSharing::AllAdapters ? 0 : type.Id()];
    std::shared_ptr<CallThread> thread = shared.lock();
    if (thread) hub_.Trace({kModule, 2515}, "%s", type.Name());
    if (!thread) shared = thread = begin();
    return thread;
}

std::shared_ptr<Connection> ConnectionGroups::Open(const std::shared_ptr<AdapterType>& type, QPIOBJ* adapter,
                                                   ConnectionUse use) {
    auto connection = std::make_shared<Connection>(Connection{++lastId_, type, ThreadFor(*type, use)});
    const CallSubject subject{*type, adapter, connection.get()};
    int result = CallPlugin(hub_, PluginCall::CreateConnInst, subject,
                            [&] { return type->CreateConnection(connection->object); });
    if (result >= 0 && connection->object) {
        result = CallPlugin(hub_, PluginCall::Connect, subject,
                            [&] { return qpiConnectionConnect(connection->object, adapter); });
        if (result >= 0) {
            ++hub_.counters.newConnections;
            return connection;
        }
        const int code = IntegerOf(connection->object, QPI_ERROR_CODE);
        if (code) qpiObjectSetError(adapter, code, TextOf(connection->object, QPI_ERROR_MSG).c_str());
        CallPlugin(hub_, PluginCall::DestroyConnInst, {*type, nullptr, connection.get()},
                   [&] { return type->DestroyConnection(connection->object); });
    }
    Refuse(adapter, "OpenConnection_couldn't_open_the_connection.");
    ++hub_.counters.failedConnections;
    return nullptr;
}

void ConnectionGroups::Close(Connection& connection) {
    const CallSubject subject{*connection.type, nullptr, &connection};
    CallPlugin(hub_, PluginCall::Disconnect, subject, [&] { return qpiConnectionDisconnect(connection.object); });
    // A run may still hold a listener's.
    CallPlugin(hub_, PluginCall::DestroyConnInst, subject,
               [&] { return connection.type->DestroyConnection(std::exchange(connection.object, nullptr)); });
    if (connection.thread.use_count() == 1) hub_.Trace({kModule, 511}, "%s", connection.type->Name());
}

}  // namespace weft::resources
