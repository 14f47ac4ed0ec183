// What every database adapter library exports. It is the same for all: the driver behind it differs.

#include <utility>

#include "adapters/db/framework/load.h"
#include "adapters/db/framework/query.h"
#include "adapters/db/framework/session.h"
#include "adapters/db/framework/triggers.h"

using namespace weft;
using namespace weft::db;

namespace {

enum Scope : int { kCardScope = 4 };

/// Changes that started a run in vain are offered once more, also when its session is gone.
void OfferAgain(QPIOBJ* adapter, Connection& connection, const char* changes) {
    if (connection.IsAlive()) {
        connection.Triggers()->Settle(changes, true);
        return;
    }
    const std::unique_ptr<Connection> other = NewConnection();
    other->trace = connection.trace;
    if (other->Connect(adapter) == 0) other->Triggers()->Settle(changes, true);
}

/// With what the database keeps of the changes that started the run.
int End(QPIOBJ* adapter, Connection& connection, bool rollBack) {
    const char* changes = std::exchange(SettingsOf(adapter)->lpszChanges, nullptr);
    if (changes && !connection.Triggers()) changes = nullptr;
    if (changes && !rollBack) connection.Triggers()->Settle(changes, false);
    const int code = connection.End(rollBack);
    if (changes && (rollBack || code != 0)) OfferAgain(adapter, connection, changes);
    return code;
}

int End(QPIOBJ* adapter, Connection& connection, bool rollBack, const char* why) {
    connection.trace.Line(rollBack ? "Rolling back the transaction since %s" : "Committing the transaction since %s",
                          why);
    return End(adapter, connection, rollBack);
}

/// A card that is a transaction of its own ends it here; all others leave that to the caller.
template <class Work>
int Transfer(QPIOBJ* adapter, DBCONN* handle, bool isQuery, Work&& work) {
    if (!handle) return DB_NO_SETTINGS;
    Connection& connection = *handle->connection;
    return Call(adapter, connection, [&] {
        TraceRunDescription(adapter, connection.trace);
        handle->isInTransaction = true;
        int code = work(adapter, connection);
        if (connection.stops.IsStopped()) code = DB_CANCELLED;  // the statement under way was cancelled
        const uint32_t commits = DB_COMMIT_CARD | (isQuery ? DB_COMMIT_STATEMENTS : 0);
        const bool isOwn =
            IntegerOf(adapter, QPI_ADAPT_SCOPE) == kCardScope || (SettingsOf(adapter)->dwFlags & commits) != 0;
        if (code == DB_CANCELLED) {
            handle->isInTransaction = false;
            End(adapter, connection, true, "the operation was cancelled by the user");
        } else if (isOwn && !(isQuery && code == 0)) {  // a query may have more rows to come
            handle->isInTransaction = false;
            const std::string text = connection.lastError;
            const int ended = End(adapter, connection, code < 0, "the scope is Card");
            if (code >= 0 && ended != 0) {
                connection.End(true);
                code = ended;
            }
            if (code < 0 && !text.empty()) connection.lastError = text;
        }
        return code;
    });
}

}  // namespace

extern "C" {

int32_t GetDatabaseConnection(QPIOBJ* adapter, DBCONN** connection) {
    auto made = std::make_unique<DBCONN>();
    const int code = Call(adapter, *made->connection, [&] { return made->connection->Connect(adapter); });
    *connection = code == 0 ? made.release() : nullptr;
    return code;
}

int32_t DBS_FreeConnection(DBCONN* connection) {
    delete connection;
    return 0;
}

int32_t DBS_TestConnection(DBCONN* connection) {
    constexpr int kSessionIsGone = -13;
    const bool isAlive = connection->connection->Answers();
    if (isAlive && !connection->isInTransaction) connection->connection->End(true);
    return isAlive ? 0 : kSessionIsGone;
}

int32_t DBS_CloseTransaction(QPIOBJ* adapter, DBCONN* connection, int32_t rollBack) {
    connection->isInTransaction = false;
    return Call(adapter, *connection->connection, [&] { return End(adapter, *connection->connection, rollBack != 0); });
}

int32_t LoadData(QPIOBJ* adapter, DBCONN* connection) {
    return Transfer(adapter, connection, false, LoadTable);
}

int32_t LoadProcData(QPIOBJ* adapter, DBCONN* connection) {
    return Transfer(adapter, connection, false, LoadProcedure);
}

int32_t ExecuteSQL(QPIOBJ* adapter, DBCONN* connection) {
    return Transfer(adapter, connection, true, RunQuery);
}

}  // extern "C"
