// A statement that an outside program runs step by step.

#include <algorithm>

#include "adapters/db/framework/column_list.h"
#include "adapters/db/framework/session.h"
#include "adapters/db/oledb/oledb_exports.h"

using namespace weft;
using namespace weft::db;

namespace {

int Explained(DBCONN& handle, int code, char** message) {
    if (code < 0 && message) *message = BlockOf(handle.connection->lastError);
    return code;
}

bool IsOpen(DBCONN* handle) {
    return handle && handle->connection && handle->statement;
}

int ReadLong(Statement& statement, size_t column, Value& value) {
    value.text.clear();
    int code = 0;
    for (bool goesOn = true; goesOn && code == 0;) {
        bool isNull = value.isNull;
        code = statement.ReadPiece(column, value.text, isNull, goesOn);
        value.isNull = isNull;
    }
    return code;
}

}  // namespace

extern "C" {

int32_t DBS_InitializeDBAdapter(void) {
    return 0;
}

int32_t DBS_ExecuteStmtDirect(DBCONN* handle, void*, const char* sql, char** message, void*) {
    if (!handle || !handle->connection || !sql) return DB_NO_SETTINGS;
    handle->connection->lastError.clear();
    handle->statement = nullptr;  // some databases have one result at a time
    handle->statement = handle->connection->NewStatement();
    return Explained(*handle, handle->statement->Query(sql, {}), message);
}

int32_t DBS_DescribeQueryStmt(DBCONN* handle, DBCOLUMN** columns, uint16_t* count, char** message, uint32_t options) {
    if (!IsOpen(handle) || !columns || !count) return DB_NO_SETTINGS;
    std::vector<Column> found;
    const int code = handle->statement->Describe(found);
    *columns = code == 0 ? ListColumns(*handle->connection, found, options) : nullptr;
    *count = static_cast<uint16_t>(found.size());
    handle->row.resize(found.size());
    return Explained(*handle, code, message);
}

int32_t DBS_BindQuery(DBCONN* handle, void*, DBCOLUMN*, uint16_t count, int32_t* areAllBound) {
    if (!IsOpen(handle)) return DB_NO_SETTINGS;
    if (areAllBound) *areAllBound = count <= handle->row.size();
    handle->row.resize(std::min<size_t>(count, handle->row.size()));
    return 0;
}

int32_t DBS_FetchRow(DBCONN* handle, void*, DBCOLUMN* column) {
    if (!IsOpen(handle)) return DB_NO_SETTINGS;
    Statement& statement = *handle->statement;
    const size_t bound = handle->row.size();
    int code = statement.Fetch(handle->row);
    for (size_t i = 0; i < std::min(bound, handle->row.size()) && column && code == 0; ++i, column = column->lpNext) {
        Value& value = handle->row[i];
        if (statement.IsLong(i)) code = ReadLong(statement, i, value);
        column->bNull = value.isNull;
        column->lpValue = value.text.c_str();
        column->dwLength = static_cast<uint32_t>(value.text.size());
    }
    handle->row.resize(bound);
    return code;
}

int32_t DBS_ConvertData(DBCONN*, void*, DBCOLUMN*) {
    return 0;
}
}
