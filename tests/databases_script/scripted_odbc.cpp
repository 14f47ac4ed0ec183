/*
 * Implements ODBC functions without a database behind them: what they return comes from the global
 * script or is fixed. Calls that tests watch or make fail go through Answer, which records them
 * and uses up the next matching failure; its reasons then wait for SQLError. SQLPrepare keeps the
 * statement's text, by which Rows finds the scripted rows for fetching and describing, and
 * SQLExecute goes back to the first of them. This state belongs to no handle, so statements that
 * take turns would disturb each other.
 */
#include "tests/databases_script/scripted_odbc.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "adapters/db/odbc/handles/calls.h"

namespace weft::test {

Script script;

// Matches beginnings: "SQLPrepare INSERT" counts every prepared insert, whatever its table.
size_t Script::Count(const std::string& call) const {
    return static_cast<size_t>(
        std::ranges::count_if(calls, [&](const std::string& made) { return made.starts_with(call); }));
}

namespace {

// Reasons of the latest scripted failure that SQLError has not handed out yet; the next failure
// replaces them. Resetting the script does not touch these three variables.
std::vector<Script::Failure> reasons;
std::string prepared;
// How many rows have been fetched since the last execution, so the current one is at row - 1.
size_t row = 0;

// The call is recorded before a failure is looked for, so failed attempts count too, which the
// tests of retries rely on.
SQLRETURN Answer(const std::string& call) {
    script.calls.push_back(call);
    for (auto& [name, failures] : script.failures) {
        // A list that is used up stays in the map but is passed over, so later calls succeed.
        if (!call.starts_with(name) || failures.empty()) continue;
        reasons = failures.front();
        failures.pop_front();
        // The first reason alone decides: SQLSTATE class 01 is a warning, anything else an error.
        // Each scripted failure therefore needs at least one reason.
        return reasons[0].state.starts_with("01") ? SQL_SUCCESS_WITH_INFO : SQL_ERROR;
    }
    return SQL_SUCCESS;
}

// The key may stand anywhere in the prepared text. If several match, the first in the map's order
// wins; if none does, the statement has no rows.
const std::vector<std::vector<std::string>>& Rows() {
    static const std::vector<std::vector<std::string>> none;
    const auto found = std::ranges::find_if(
        script.rows, [](const auto& answer) { return prepared.find(answer.first) != prepared.npos; });
    return found == script.rows.end() ? none : found->second;
}

std::string TextOf(const SQLCHAR* text) {
    return text ? reinterpret_cast<const char*>(text) : "";
}

// strncpy fills what is left of the room with zeros. Without a target or room nothing is written.
void Give(const std::string& text, void* to, size_t room) {
    if (to && room > 0) std::strncpy(static_cast<char*>(to), text.c_str(), room);
}

// Its address serves as every handle. It only has to be something other than null, as nothing is
// looked up by it, and so the freeing functions have nothing to do.
int handle;

}  // namespace
}  // namespace weft::test

using namespace weft::test;

extern "C" {

SQLRETURN SQLAllocEnv(SQLHENV* out) {
    return *out = &handle, SQL_SUCCESS;
}
SQLRETURN SQLAllocConnect(SQLHENV, SQLHDBC* out) {
    return *out = &handle, SQL_SUCCESS;
}
SQLRETURN SQLAllocStmt(SQLHDBC, SQLHSTMT* out) {
    return *out = &handle, SQL_SUCCESS;
}
SQLRETURN SQLAllocHandle(SQLSMALLINT, SQLHANDLE, SQLHANDLE* out) {
    return *out = &handle, SQL_SUCCESS;
}
SQLRETURN SQLFreeEnv(SQLHENV) {
    return SQL_SUCCESS;
}
SQLRETURN SQLFreeConnect(SQLHDBC) {
    return SQL_SUCCESS;
}
SQLRETURN SQLFreeStmt(SQLHSTMT, SQLUSMALLINT) {
    return SQL_SUCCESS;
}
SQLRETURN SQLDisconnect(SQLHDBC) {
    return Answer("SQLDisconnect");
}
SQLRETURN SQLCancel(SQLHSTMT) {
    return SQL_SUCCESS;
}

SQLRETURN SQLConnect(SQLHDBC, SQLCHAR* source, SQLSMALLINT, SQLCHAR* user, SQLSMALLINT, SQLCHAR*, SQLSMALLINT) {
    return Answer("SQLConnect " + TextOf(source) + " " + TextOf(user));
}
// Not recorded, so a test can neither see nor fail it, unlike SQLSetConnectAttr.
SQLRETURN SQLSetConnectOption(SQLHDBC, SQLUSMALLINT, SQLULEN) {
    return SQL_SUCCESS;
}
SQLRETURN SQLSetConnectAttr(SQLHDBC, SQLINTEGER attribute, SQLPOINTER value, SQLINTEGER) {
    return Answer("SQLSetConnectAttr " + std::to_string(attribute) + " " +
                  std::to_string(reinterpret_cast<uintptr_t>(value)));
}
// Whatever attribute is asked for, the answer is whether the session is lost.
SQLRETURN SQLGetConnectAttr(SQLHDBC, SQLINTEGER, SQLPOINTER value, SQLINTEGER, SQLINTEGER*) {
    *static_cast<SQLUINTEGER*>(value) = script.isLost ? SQL_CD_TRUE : SQL_CD_FALSE;
    return SQL_SUCCESS;
}
SQLRETURN SQLSetEnvAttr(SQLHENV, SQLINTEGER, SQLPOINTER, SQLINTEGER) {
    return SQL_SUCCESS;
}
SQLRETURN SQLTransact(SQLHENV, SQLHDBC, SQLUSMALLINT kind) {
    return Answer(kind == SQL_COMMIT ? "SQLTransact commit" : "SQLTransact roll back");
}
SQLRETURN SQLGetInfo(SQLHDBC, SQLUSMALLINT what, SQLPOINTER value, SQLSMALLINT room, SQLSMALLINT*) {
    // Cleared first, so that whatever the script does not cover reads as zero or as empty text.
    // The room has to be the true size of the buffer, for numbers as well.
    std::memset(value, 0, static_cast<size_t>(room));
    if (what == SQL_DBMS_NAME) Give(script.product, static_cast<SQLCHAR*>(value), static_cast<size_t>(room));
    if (what == SQL_DRIVER_NAME) Give(script.driver, static_cast<SQLCHAR*>(value), static_cast<size_t>(room));
    if (what == SQL_IDENTIFIER_QUOTE_CHAR) Give(script.quote, static_cast<SQLCHAR*>(value), static_cast<size_t>(room));
    return SQL_SUCCESS;
}
SQLRETURN SQLGetFunctions(SQLHDBC, SQLUSMALLINT, SQLUSMALLINT* has) {
    return *has = SQL_FALSE, SQL_SUCCESS;
}
// Hands out one reason per call and removes it, so a caller that asks until SQL_NO_DATA gets them
// in the scripted order.
SQLRETURN SQLError(SQLHENV, SQLHDBC, SQLHSTMT, SQLCHAR* state, SQLINTEGER* number, SQLCHAR* text, SQLSMALLINT room,
                   SQLSMALLINT* length) {
    if (reasons.empty()) return SQL_NO_DATA;
    Give(reasons.front().state, state, SQL_SQLSTATE_SIZE + 1);
    Give(reasons.front().text, text, static_cast<size_t>(room));
    *length = SQLSMALLINT(reasons.front().text.size());
    *number = reasons.front().number;
    reasons.erase(reasons.begin());
    return SQL_SUCCESS;
}

SQLRETURN SQLGetDiagField(SQLSMALLINT, SQLHANDLE, SQLSMALLINT, SQLSMALLINT, SQLPOINTER number, SQLSMALLINT,
                          SQLSMALLINT*) {
    constexpr SQLINTEGER kCut = 1265;
    return *static_cast<SQLINTEGER*>(number) = kCut, SQL_SUCCESS;
}

SQLRETURN SQLPrepare(SQLHSTMT, SQLCHAR* sql, SQLINTEGER) {
    prepared = TextOf(sql);
    return Answer("SQLPrepare " + prepared);
}
SQLRETURN SQLExecute(SQLHSTMT) {
    // Executing again starts at the first row again, without another SQLPrepare.
    row = 0;
    return Answer("SQLExecute");
}
// Takes the way of a prepared statement, so tests find the same two records for either kind.
SQLRETURN SQLExecDirect(SQLHSTMT statement, SQLCHAR* sql, SQLINTEGER) {
    SQLPrepare(statement, sql, SQL_NTS);
    return SQLExecute(statement);
}
SQLRETURN SQLFetch(SQLHSTMT) {
    // With two rows, row becomes 1, then 2, and stays there while SQL_NO_DATA is returned.
    return row < Rows().size() ? ++row, SQL_SUCCESS : SQL_NO_DATA;
}
SQLRETURN SQLExtendedFetch(SQLHSTMT, SQLUSMALLINT, SQLLEN, SQLULEN*, SQLUSMALLINT*) {
    return SQL_ERROR;
}
SQLRETURN SQLGetData(SQLHSTMT, SQLUSMALLINT column, SQLSMALLINT, SQLPOINTER value, SQLLEN room, SQLLEN* length) {
    // Columns count from 1, and SQLFetch has already moved row past the current one. Without a
    // fetch before it, row - 1 would wrap around.
    const std::string& text = Rows()[row - 1][column - size_t{1}];
    Give(text, value, static_cast<size_t>(room));
    *length = SQLLEN(text.size());
    return SQL_SUCCESS;
}
// The first scripted row sets the number of columns; a statement without rows looks like one
// without a result.
SQLRETURN SQLNumResultCols(SQLHSTMT, SQLSMALLINT* count) {
    *count = Rows().empty() ? SQLSMALLINT(0) : SQLSMALLINT(Rows()[0].size());
    return SQL_SUCCESS;
}
SQLRETURN SQLMoreResults(SQLHSTMT) {
    return SQL_NO_DATA;
}
SQLRETURN SQLRowCount(SQLHSTMT, SQLLEN* count) {
    // 0 comes only from a statement that begins with UPDATE while changesRows is off. A SELECT
    // that ends in FOR UPDATE still reports 1.
    return *count = script.changesRows || !prepared.starts_with("UPDATE") ? 1 : 0, SQL_SUCCESS;
}
SQLRETURN SQLBindParameter(SQLHSTMT, SQLUSMALLINT, SQLSMALLINT, SQLSMALLINT, SQLSMALLINT, SQLULEN, SQLSMALLINT,
                           SQLPOINTER, SQLLEN, SQLLEN*) {
    return SQL_SUCCESS;
}
SQLRETURN SQLBindCol(SQLHSTMT, SQLUSMALLINT, SQLSMALLINT, SQLPOINTER, SQLLEN, SQLLEN*) {
    return SQL_ERROR;
}
SQLRETURN SQLSetPos(SQLHSTMT, SQLSETPOSIROW, SQLUSMALLINT, SQLUSMALLINT) {
    return SQL_ERROR;
}
SQLRETURN SQLSetStmtOption(SQLHSTMT, SQLUSMALLINT, SQLULEN) {
    return SQL_SUCCESS;
}
/// The first row has the names.
SQLRETURN SQLDescribeCol(SQLHSTMT, SQLUSMALLINT column, SQLCHAR* name, SQLSMALLINT room, SQLSMALLINT*,
                         SQLSMALLINT* type, SQLULEN*, SQLSMALLINT*, SQLSMALLINT*) {
    Give(Rows()[0][column - size_t{1}], name, static_cast<size_t>(room));
    *type = SQL_VARCHAR;
    return SQL_SUCCESS;
}
SQLRETURN SQLColAttributes(SQLHSTMT, SQLUSMALLINT, SQLUSMALLINT, SQLPOINTER, SQLSMALLINT, SQLSMALLINT*, SQLLEN*) {
    return SQL_SUCCESS;
}
SQLRETURN SQLTables(SQLHSTMT, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT, SQLCHAR*,
                    SQLSMALLINT) {
    return SQL_SUCCESS;
}
SQLRETURN SQLProcedures(SQLHSTMT, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT) {
    return SQL_SUCCESS;
}
SQLRETURN SQLProcedureColumns(SQLHSTMT, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT, SQLCHAR*, SQLSMALLINT, SQLCHAR*,
                              SQLSMALLINT) {
    return SQL_SUCCESS;
}
SQLRETURN SQLDataSources(SQLHENV, SQLUSMALLINT which, SQLCHAR* name, SQLSMALLINT room, SQLSMALLINT*, SQLCHAR* driver,
                         SQLSMALLINT driverRoom, SQLSMALLINT*) {
    static const char* const kSources[][2] = {{"shop", "SQLite3"}, {"lock", "FERROLITE"}};
    // The position outlives the call, as each call returns one source. SQL_FETCH_FIRST takes it
    // back, without which a second listing would find nothing.
    static size_t next = 0;
    if (which == SQL_FETCH_FIRST) next = 0;
    if (next == std::size(kSources)) return SQL_NO_DATA;
    Give(kSources[next][0], name, static_cast<size_t>(room));
    Give(kSources[next++][1], driver, static_cast<size_t>(driverRoom));
    return SQL_SUCCESS;
}
}
