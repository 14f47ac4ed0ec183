// What designers ask of an Oracle database beside the questions that all adapters answer.

#include <algorithm>
#include <cstring>

#include "adapters/db/framework/column_list.h"
#include "adapters/db/framework/name_array.h"
#include "adapters/db/framework/session.h"
#include "adapters/db/framework/sql_names.h"
#include "adapters/db/oracle/oracle_connection.h"
#include "adapters/db/oracle/oracle_exports.h"
#include "host/blocks.h"
#include "host/texts.h"

using namespace weft;
using namespace weft::db;

namespace {

// The outer parentheses matter: this follows an "and" behind the join, and a bare "or" would pair
// each non-persistent queue with every queue table.
constexpr const char* kNormal = "(q.queue_type = 'NORMAL_QUEUE' or q.queue_type = 'NON_PERSISTENT_QUEUE')";
constexpr const char* kOwnQueues =
    "select q.name, qt.type, qt.object_type from user_queue_tables qt, user_queues q where q.queue_table = "
    "qt.queue_table and ";
constexpr const char* kAllQueues =
    "select q.owner || '.' || q.name, qt.type, qt.object_type from sys.dba_queue_tables qt, sys.dba_queues q where "
    "q.queue_table = qt.queue_table and ";

// Appends to `rows` and returns 0 when the rows run out, since DB_NO_MORE_ROWS is the normal end
// here. Describe runs although its columns are dropped, because OracleStatement::Fetch finishes
// values by the columns remembered there.
int ReadRows(Connection& connection, const std::string& sql, std::vector<Row>& rows) {
    const auto statement = connection.NewStatement();
    std::vector<Column> columns;
    if (const int code = statement->Query(sql, {})) return code;
    if (const int code = statement->Describe(columns)) return code;
    Row row;
    int code;
    while ((code = statement->Fetch(row)) == 0) rows.push_back(row);
    return code == DB_NO_MORE_ROWS ? 0 : code;
}

// Struct and texts share one block, so that a single BlockFree releases an entry. Texts of 3, 5
// and 0 bytes need 4 + 6 + 1 = 11 bytes behind the struct, with their zeros.
DBQUEUE* NewQueue(const Row& row) {
    size_t size = sizeof(DBQUEUE);
    for (const Value& value : row) size += value.text.size() + 1;
    auto* queue = static_cast<DBQUEUE*>(BlockAlloc(size));
    if (!queue) throw std::bad_alloc();
    char* text = reinterpret_cast<char*>(queue + 1);
    size_t i = 0;
    // The order of these fields must match the columns of both queries above.
    for (const char* DBQUEUE::*field : {&DBQUEUE::lpszName, &DBQUEUE::lpszPayload, &DBQUEUE::lpszObjectType}) {
        queue->*field = std::strcpy(text, row[i].text.c_str());
        text += row[i++].text.size() + 1;
    }
    return queue;
}

}  // namespace

extern "C" {

DBQUEUE* DBS_BuildQueueList(DBCONN* handle, uint32_t options) {
    if (!handle || !handle->connection) return nullptr;
    Connection& connection = *handle->connection;
    std::vector<Row> rows;
    const bool areAll = (options & DB_LIST_ALL_OWNERS) != 0;
    int code = ReadRows(connection, std::string(areAll ? kAllQueues : kOwnQueues) + kNormal, rows);
    if (code != 0 && areAll) {  // not everybody may see what others have
        // PostgreSQL refuses further statements in a failed transaction until it is rolled back,
        // so the second query needs this first.
        connection.End(true);
        code = ReadRows(connection, std::string(kOwnQueues) + "q.queue_type = 'NORMAL_QUEUE'", rows);
    }
    // Nothing was changed, so a transaction that was opened just for reading is dropped; one that
    // the caller holds stays open.
    if (!handle->isInTransaction) connection.End(true);
    if (code != 0) return nullptr;
    DBQUEUE* first = nullptr;
    DBQUEUE** end = &first;
    // `end` points to the link that the next entry goes into, which keeps the order of the rows.
    // Without rows the result stays null.
    for (const Row& row : rows) end = &(*end = NewQueue(row))->lpNext;
    return first;
}

int32_t DBS_DescribeType(DBCONN* handle, DBCOLUMN** members, const char* type, const char*, char** message,
                         uint32_t options) {
    if (!handle || !handle->connection || !members) return DB_NO_SETTINGS;
    auto& connection = static_cast<OracleConnection&>(*handle->connection);
    Column column;
    if (TextView(type).empty()) {
        constexpr size_t kWidest = INT32_MAX, kLongest = 65536;
        column.members.push_back({.name = "RawData", .kind = ValueKind::Binary, .width = kWidest, .longest = kLongest});
    } else {
        // PostgreSQL keeps unquoted names in lower case, and SetType looks the name up as it is
        // given.
        connection.SetType(column, LowerAscii(TextView(type)));
        // End also forgets the declared columns, but the members have been copied into `column` by
        // now.
        if (!handle->isInTransaction) connection.End(true);
    }
    *members = ListColumns(connection, column.members, options);
    if (*members) return 0;
    if (message) *message = BlockOf(FormatTemplate("The database has no type %s with parts.", type));
    return DB_DESCRIBE_FAILED;
}

int32_t DBS_GetTriggerableTables(const char* sql, const char* tables, char** found, char** all) {
    constexpr int kNoStatement = -1025;
    if (!sql) return kNoStatement;
    if (!tables) return DB_NO_COLUMNS;
    std::vector<std::string> names;
    // Each step jumps over a name and its zero, and the empty name ends the loop. A list of emp
    // and "Dept" gives EMP and "Dept": quoted names keep their case and their quotes.
    for (; *tables; tables += std::strlen(tables) + 1) {
        names.push_back(*tables == '"' ? std::string(tables) : UpperAscii(std::string_view(tables)));
    }
    const bool areFound = std::ranges::all_of(names, [&](const std::string& name) { return NamesTable(sql, name); });
    char* list = ListBlock(names);
    if (!list) return DB_NO_MEMORY;
    *(areFound ? found : all) = list;
    return 0;
}
}
