// What callers of the library hold as a DBCONN.

#pragma once

#include <memory>
#include <new>

#include "adapters/db/framework/driver.h"
#include "adapters/db/framework/properties.h"

struct DBCONN {
    std::unique_ptr<weft::db::Connection> connection = weft::db::NewConnection();
    bool isInTransaction = false;  ///< of a card or rule; whatever else is asked of the database leaves none open
};

namespace weft::db {

/// Runs one call for an adapter, with its trace lent to the connection, and says why it failed.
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

}  // namespace weft::db
