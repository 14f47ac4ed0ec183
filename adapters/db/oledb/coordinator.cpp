#include "adapters/db/oledb/coordinator.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <random>
#include <utility>

#include "adapters/db/odbc/handles/calls.h"
#include "adapters/db/oledb/oledb_exports.h"
#include "host/texts.h"
#include "host/threads.h"
#include "platform/maps.h"
#include "platform/trace.h"

namespace weft::db {
namespace {

bool Run(const OdbcSession& session, const std::string& sql) {
    const OdbcStatement statement(session);
    return statement.Handle() && Succeeded(SQLExecDirect(statement.Handle(), Text(sql), SQL_NTS));
}

/// No other process has it.
std::string NewName() {
    std::random_device random;
    return FormatTemplate("vrx_%08x%08x%08x", random(), random(), random());
}

}  // namespace

bool GlobalTransaction::Join(std::shared_ptr<OdbcSession> session, bool canPrepare) {
    const auto cannot = [](const Member& member) { return !member.canPrepare; };
    if (!canPrepare && std::ranges::any_of(members_, cannot)) return false;
    members_.push_back({std::move(session), canPrepare});
    return true;
}

/// A prepared transaction belongs to no session any more; the statement that ends it must not be in another one.
bool GlobalTransaction::Finish(Member& member, bool rollBack) {
    Diagnostics why;
    // A session that is gone has rolled back.
    if (member.prepared.empty()) return member.session->End(rollBack, why) || !member.session->IsAlive();
    member.session->SetAttribute(SQL_AUTOCOMMIT, SQL_AUTOCOMMIT_ON, why);
    const bool isDone =
        Run(*member.session, (rollBack ? "ROLLBACK PREPARED '" : "COMMIT PREPARED '") + member.prepared + "'");
    member.session->SetAttribute(SQL_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF, why);
    return isDone;
}

bool GlobalTransaction::FinishAll(bool rollBack) {
    std::erase_if(members_, [&](Member& member) { return Finish(member, rollBack); });
    return members_.empty();
}

bool GlobalTransaction::Commit() {
    for (Member& member : members_) {
        if (isBroken_) return false;
        if (!member.canPrepare || !member.prepared.empty()) continue;
        const std::string name = NewName();
        isBroken_ = !Run(*member.session, "PREPARE TRANSACTION '" + name + "'");
        if (isBroken_) return false;
        member.prepared = name;
        Diagnostics why;
        member.session->End(false, why);  // the session's client still believes to be in it
    }
    const auto last = std::ranges::find(members_, false, &Member::canPrepare);
    if (last != members_.end()) {
        Diagnostics why;
        if (!last->session->End(false, why)) {
            isBroken_ = !last->session->IsAlive();
            return false;
        }
        members_.erase(last);
    }
    isDecided_ = true;
    return FinishAll(false);
}

bool GlobalTransaction::Abort() {
    return !isDecided_ && FinishAll(true);
}

std::vector<std::string> GlobalTransaction::Unfinished() const {
    std::vector<std::string> names;
    for (const Member& member : members_) {
        if (isDecided_) names.push_back(member.prepared);
    }
    return names;
}

// ---- Who is in which

namespace {

enum Result : int { kNoCommit = -11, kNoAbort = -12, kNotBegun = -19, kWrongCall = -20 };

/// The address is what callers hold.
struct Context {
    std::mutex lock;
    QPIOBJ* trace = nullptr;
    std::map<const void*, std::weak_ptr<GlobalTransaction>> ofMaps;
};
Context& TheContext() {
    static Context context;
    return context;
}

/// Ends with the thread, whose number another one may get.
struct OfThread {
    bool isConnected = false;
    std::shared_ptr<GlobalTransaction> transaction;
};
OfThread& ThisThread() {
    static thread_local OfThread context;
    return context;
}

template <typename... Values>
void Trace(const char* text, const Values&... values) {
    if (QPIOBJ* trace = TheContext().trace) qpiTracePrintf(trace, "%s", FormatTemplate(text, values...).c_str());
}

/// With the lines at its beginning and end.
template <class Work>
int Traced(const char* name, const void* context, Work&& work) {
    QPIOBJ* trace = TheContext().trace;
    if (trace) qpiTraceEntry(trace, name);
    const int code = context == &TheContext() ? work() : int(kWrongCall);
    if (trace) qpiTraceExit(trace, name, code);
    return code;
}

}  // namespace

std::shared_ptr<GlobalTransaction> TransactionFor(const void* map) {
    if (ThisThread().transaction) return ThisThread().transaction;
    Context& context = TheContext();
    const std::lock_guard guard(context.lock);
    const auto found = context.ofMaps.find(map);
    return found == context.ofMaps.end() ? nullptr : found->second.lock();
}

}  // namespace weft::db

using namespace weft;
using namespace weft::db;

extern "C" {

int32_t oledbadapterInitTXLib(const char* configuration, void** context) {
    if (!context) return kWrongCall;
    const std::string_view text = TextView(configuration);
    Context& own = TheContext();
    const std::lock_guard guard(own.lock);
    if (own.trace) qpiTraceDestroy(std::exchange(own.trace, nullptr));
    if (const size_t comma = text.find(','); comma != text.npos && comma + 1 < text.size()) {
        own.trace = qpiTraceCreateEx(std::string(text.substr(comma + 1)).c_str(), 1, 0x7FFFFFFF);
        Trace("GLOBAL TRACE ON");
    }
    *context = &own;
    return 0;
}

int32_t oledbadapterConnectToTM(void* context) {
    return Traced("oledbadapterConnectToTM", context, [] {
        ThisThread().isConnected = true;
        Trace("Obtained ITransactionDispenser");
        return 0;
    });
}

int32_t oledbadapterDisconnectFromTM(void* context) {
    return Traced("oledbadapterDisconnectFromTM", context, [] {
        if (std::exchange(ThisThread().isConnected, false)) Trace("Released ITranasctionDispenser");
        return 0;
    });
}

int32_t oledbadapterStartGlobalTX(QPIOBJ* map, void* context) {
    return Traced("oledbadapterStartGlobalTX", context, [&]() -> int {
        OfThread& own = ThisThread();
        if (!map || !own.isConnected) return kWrongCall;
        own.transaction = std::make_shared<GlobalTransaction>();  // what was open is rolled back
        Trace("Global transaction started");
        Trace("Transaction ID [&ITransaction] 0x%08X", uint32_t(reinterpret_cast<uintptr_t>(own.transaction.get())));
        {
            const std::lock_guard guard(TheContext().lock);
            TheContext().ofMaps[map] = own.transaction;
        }
        return qpiPropertySetPtr(map, QPI_MAP_GTX_CONTEXT, 0, context);
    });
}

int32_t oledbadapterEndGlobalTX(QPIOBJ* map, void* context, int32_t action) {
    return Traced("oledbadapterEndGlobalTX", context, [&]() -> int {
        enum Action { kCommit, kAbort };
        OfThread& own = ThisThread();
        if (!map || !own.transaction) return kWrongCall;
        if (action == kCommit && !own.transaction->Commit()) {
            Trace("Commit failed with HRESULT 0x%08X", 0x80004005u);
            for (const std::string& name : own.transaction->Unfinished())
                Trace("The prepared transaction '%s' still waits in its database: commit it there", name);
            return kNoCommit;
        }
        if (action == kCommit) Trace("Transaction committed successfully");
        if (action == kAbort && !own.transaction->Abort()) {
            Trace("Abort failed with HRESULT 0x%08X", 0x80004005u);
            return kNoAbort;
        }
        if (action == kAbort) Trace("Transaction aborted successfully");
        {
            const std::lock_guard guard(TheContext().lock);
            TheContext().ofMaps.erase(map);
        }
        own.transaction = nullptr;
        return action == kCommit || action == kAbort ? 0 : int(kWrongCall);
    });
}
}
