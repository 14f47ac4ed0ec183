// What callers of the library hold as a DBCONN.

#pragma once

#include <memory>
#include <new>

#include "adapters/db/framework/driver.h"
#include "adapters/db/framework/properties.h"
#include "adapters/db/framework/status_texts.h"
#include "host/blocks.h"
#include "host/remarks.h"

struct DBCONN {
    std::unique_ptr<weft::db::Connection> connection = weft::db::NewConnection();  ///< null while it is disconnected
    bool isInTransaction = false;  ///< of a card or rule; whatever else is asked of the database leaves none open
    int users = 0;                 ///< cards and rules that have it from its list, or work in its transaction

    std::unique_ptr<weft::db::Statement> statement;  ///< that a caller runs step by step
    weft::db::Row row;                               ///< of its result, the present one

    std::string identity;  ///< equal for adapters that may share it
    DBCONN** list = nullptr;
    DBCONN* next = nullptr;
};

namespace weft::db {

/// A text for whoever called the library, who frees it.
inline char* BlockOf(const std::string& text) {
    return static_cast<char*>(Block::CopyOf(text.c_str(), text.size() + 1).Release());
}

/// Runs one call for an adapter, with its trace lent to the connection, and says why it failed.
template <class Work>
int Call(QPIOBJ* adapter, Connection& connection, Work&& work) {
    const DBSETTINGS* settings = SettingsOf(adapter);
    if (!settings) return DB_NO_SETTINGS;
    connection.trace = RunTrace(*settings);
    connection.lastError.clear();
    connection.hadConflict = connection.hadNoRoom = false;
    const StopListener::Work attention(connection.stops, adapter);
    int code;
    try {
        code = work();
    } catch (const std::bad_alloc&) {
        code = DB_NO_MEMORY;
    }
    if (code < 0 || code == DB_ROWS_REJECTED)
        qpiObjectSetError(adapter, code, FailureText(code, connection.lastError).c_str());
    if (code < 0 && connection.hadConflict) TellConflict();
    connection.trace = {};
    return code;
}

}  // namespace weft::db
