// What every database adapter library exports. It is the same for all: the driver behind it differs.

#include <new>

#include "adapters/db/framework/driver.h"
#include "adapters/db/framework/load.h"
#include "adapters/db/framework/properties.h"
#include "adapters/db/framework/query.h"

using namespace weft;
using namespace weft::db;

struct DBCONN {
    std::unique_ptr<Connection> connection = NewConnection();
};

namespace {

enum Scope : int { kCardScope = 4 };

/// Runs one call, with its trace lent to the connection, and says why it failed.
template <class Work>
int Call(QPIOBJ* adapter, Connection& connection, Work&& work) {
    const DBSETTINGS* settings = SettingsOf(adapter);
    if (!settings) return DB_NO_SETTINGS;
    connection.trace = RunTrace(*settings);
    connection.lastError.clear();
    int code;
    try {
        code = work();
    } catch (const std::bad_alloc&) {
        code = DB_NO_MEMORY;
    }
    if (code < 0 && code != DB_CANCELLED) qpiObjectSetError(adapter, code, connection.lastError.c_str());
    connection.trace = {};
    return code;
}

int End(Connection& connection, bool rollBack, const char* why) {
    connection.trace.Line(rollBack ? "Rolling back the transaction since %s" : "Committing the transaction since %s",
                          why);
    return connection.End(rollBack);
}

/// A card that is a transaction of its own ends it here; all others leave that to the caller.
template <class Work>
int Transfer(QPIOBJ* adapter, DBCONN* handle, bool isQuery, Work&& work) {
    if (!handle) return DB_NO_SETTINGS;
    Connection& connection = *handle->connection;
    return Call(adapter, connection, [&] {
        TraceRunDescription(adapter, connection.trace);
        int code = work(adapter, connection);
        const bool isOwn =
            IntegerOf(adapter, QPI_ADAPT_SCOPE) == kCardScope || (SettingsOf(adapter)->dwFlags & DB_COMMIT_CARD) != 0;
        if (code == DB_CANCELLED) {
            End(connection, true, "the operation was cancelled by the user");
        } else if (isOwn && !(isQuery && code == 0)) {  // a query may have more rows to come
            const std::string text = connection.lastError;
            const int ended = End(connection, code < 0, "the scope is Card");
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
    return connection->connection->IsAlive() ? 0 : kSessionIsGone;
}

int32_t DBS_CloseTransaction(QPIOBJ* adapter, DBCONN* connection, int32_t rollBack) {
    return Call(adapter, *connection->connection, [&] { return connection->connection->End(rollBack != 0); });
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
