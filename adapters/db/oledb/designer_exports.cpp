// The databases of a server, for whoever designs maps.

#include "adapters/db/framework/name_array.h"
#include "adapters/db/framework/session.h"
#include "adapters/db/odbc/driver/odbc_connection.h"
#include "adapters/db/odbc/handles/calls.h"
#include "adapters/db/oledb/oledb_exports.h"

using namespace weft;
using namespace weft::db;

extern "C" int32_t DBS_BuildDatabaseList(DBCONN* handle, char*** names, int32_t* count) {
    constexpr int kNoDatabases = -1075;
    if (!handle || !names || !count) return kNoDatabases;
    *names = nullptr;
    *count = 0;
    const auto& connection = static_cast<const OdbcConnection&>(*handle->connection);
    const OdbcStatement statement(connection.Session());
    std::string all = SQL_ALL_CATALOGS, none;
    if (!Succeeded(SQLTables(statement.Handle(), Text(all), SQL_NTS, Text(none), 0, Text(none), 0, Text(none), 0)))
        return kNoDatabases;
    std::vector<std::string> found;
    while (Succeeded(SQLFetch(statement.Handle()))) {
        if (std::string name = statement.ValueText(1); !name.empty()) found.push_back(std::move(name));
    }
    return HandOut(found, names, count);
}
