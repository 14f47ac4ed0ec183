// The exports for whoever designs maps: what there is in a database, and how it looks.

#include <algorithm>
#include <cstring>

#include "adapters/db/framework/column_list.h"
#include "adapters/db/framework/query.h"
#include "adapters/db/framework/session.h"
#include "adapters/db/framework/sql_names.h"
#include "host/blocks.h"

using namespace weft;
using namespace weft::db;

namespace {

/// One block with a record and the texts that it points to.
template <class Record>
Record* NewEntry(const std::string& name, const std::string& typeName, const char* Record::*second) {
    // The 2 is for the closing zeros of both texts. These lie right behind the record, so one
    // BlockFree of the record frees all.
    auto* entry = static_cast<Record*>(BlockAlloc(sizeof(Record) + name.size() + typeName.size() + 2));
    if (!entry) throw std::bad_alloc();
    char* texts = reinterpret_cast<char*>(entry + 1);
    entry->lpszName = std::strcpy(texts, name.c_str());
    if (second) entry->*second = std::strcpy(texts + name.size() + 1, typeName.c_str());
    return entry;
}

// Owns its entries until Release hands them over, so an exception while a list is built frees the
// part that exists. After Release `last_` still points into the list given away, so nothing may be
// added any more.
template <class Record>
class Chain {
  public:
    ~Chain() {
        while (Record* entry = first_) {
            first_ = entry->lpNext;
            BlockFree(entry);
        }
    }
    Record* Add(Record* entry) {
        (last_ ? last_->lpNext : first_) = entry;
        return last_ = entry;
    }
    Record* Release() { return std::exchange(first_, nullptr); }

  private:
    Record *first_ = nullptr, *last_ = nullptr;
};

// No names give a null pointer, not an empty entry.
DBNAME* ListOf(const std::vector<std::string>& names) {
    Chain<DBNAME> chain;
    for (const std::string& name : names) chain.Add(NewEntry<DBNAME>(name, "", nullptr));
    return chain.Release();
}

/// Asks the database; what fails leaves its reason in `message`. No transaction stays open because of it.
template <class Work>
int Ask(DBCONN* handle, char** message, Work&& work) {
    if (!handle || !handle->connection) return DB_NO_SETTINGS;
    Connection& connection = *handle->connection;
    // Cleared first, so that a text found there afterwards comes from this call;
    // DBS_DescribeProcedure reads it even when the code is 0.
    connection.lastError.clear();
    int code;
    try {
        code = work(connection);
        // `message` is left as it was on success, and also when memory runs out.
        if (code != 0 && message) *message = BlockOf(connection.lastError);
    } catch (const std::bad_alloc&) {
        code = DB_NO_MEMORY;
    }
    // Reached on failure, too. A transaction that the caller has begun is left for the caller to
    // end.
    if (!handle->isInTransaction) connection.End(true);
    return code;
}

// ---- Descriptions

constexpr std::pair<ValueKind, DatabaseKind> kKinds[] = {
    {ValueKind::FixedText, DB_KIND_FIXED_TEXT}, {ValueKind::Whole, DB_KIND_WHOLE},
    {ValueKind::Float, DB_KIND_FLOAT8},         {ValueKind::Binary, DB_KIND_BINARY},
    {ValueKind::Decimal, DB_KIND_DECIMAL},
};

// The order counts: dates are asked first, and isSingle comes before the table, which knows only
// DB_KIND_FLOAT8 for a Float. Kinds that are not in the table, such as List, count as text.
DatabaseKind KindOf(const Connection& connection, const Column& column, uint32_t options) {
    if (IsDate(column.kind)) return connection.ShowsDate(column, options) ? DB_KIND_DATE : DB_KIND_FIXED_TEXT;
    if (column.isSingle) return DB_KIND_FLOAT4;
    const auto found = std::ranges::find(kKinds, column.kind, &std::pair<ValueKind, DatabaseKind>::first);
    return found == std::end(kKinds) ? DB_KIND_TEXT : found->second;
}

uint32_t FlagOf(Passing passing) {
    // Indexed by the value of `passing`, so the flags must stand in the order of Passing's
    // enumerators.
    constexpr uint32_t kFlags[] = {DB_COLUMN_IN, DB_COLUMN_OUT, DB_COLUMN_IN_OUT, DB_COLUMN_RETURN};
    return kFlags[static_cast<size_t>(passing)];
}

// Adds the column and, for a group, its members and a closing entry: a group G of a and b becomes
// G, a, b, G, the first marked as start and the last as end. Groups in groups nest by recursion.
// The answer is the column's first entry, so ListColumns sets the charset there and not on the
// closing one.
DBCOLUMN* Describe(const Connection& connection, Chain<DBCOLUMN>& chain, const Column& column, uint32_t options) {
    DBCOLUMN* out = chain.Add(NewEntry(column.name, column.typeName, &DBCOLUMN::lpszTypeName));
    out->dwWidth = static_cast<uint32_t>(column.width);
    out->dwLongest = static_cast<uint32_t>(column.longest);
    out->nKind = KindOf(connection, column, options);
    out->nType = column.type;
    out->nPrecision = column.precision;
    out->nScale = column.scale;
    out->dwFlags = FlagOf(column.passing);
    out->bNullable = column.isNullable;
    out->bNotLoaded = column.isOwn;
    out->bBinary = column.kind == ValueKind::Binary;
    if (column.kind == ValueKind::Decimal && (options & DB_DESCRIBE_PACKED) != 0) {
        out->bPacked = out->bBinary = true;
        // Precision 7 takes 7 / 2 + 1 = 4 bytes, where the last digit shares its byte with the
        // sign; precision 8 takes 5.
        out->dwWidth = static_cast<uint32_t>(column.precision / 2 + 1);  // two digits a byte, and the sign
    }
    if (!IsGroup(column.kind)) return out;
    out->dwFlags |= DB_COLUMN_GROUP_START | (column.kind == ValueKind::List ? DB_COLUMN_LIST : 0);
    for (const Column& member : column.members) Describe(connection, chain, member, options);
    chain.Add(NewEntry(column.name, column.typeName, &DBCOLUMN::lpszTypeName))->dwFlags = DB_COLUMN_GROUP_END;
    return out;
}

int DescribeStatement(Connection& connection, const std::string& sql, std::vector<Column>& columns) {
    const auto statement = connection.NewStatement();
    const int code = statement->Prepare(sql);
    return code != 0 ? code : statement->Describe(columns);
}

TableFilter FilterOf(const char* schema, uint32_t options) {
    TableFilter filter;
    constexpr uint32_t kKindBits = DB_LIST_TABLES | DB_LIST_VIEWS | DB_LIST_SYNONYMS;
    // No kind asked for means all of them: options of 0 list tables, views and synonyms,
    // DB_LIST_VIEWS alone lists only views.
    const bool areAll = (options & kKindBits) == 0;
    filter.hasTables = areAll || (options & DB_LIST_TABLES) != 0;
    filter.hasViews = areAll || (options & DB_LIST_VIEWS) != 0;
    filter.hasSynonyms = areAll || (options & DB_LIST_SYNONYMS) != 0;
    filter.isEverybodys = (options & DB_LIST_ALL_OWNERS) != 0;
    if (schema) filter.schema = schema;
    return filter;
}

}  // namespace

DBCOLUMN* weft::db::ListColumns(const Connection& connection, std::span<Column> columns, uint32_t options) {
    Chain<DBCOLUMN> chain;
    for (Column& column : columns) {
        // The charset is asked for while the column is still as the database described it, since
        // ShowAsDesigned may change it.
        const int charset = connection.CharsetAsDesigned(column, options);
        connection.ShowAsDesigned(column);
        Describe(connection, chain, column, options)->nCharset = charset;
    }
    return chain.Release();
}

extern "C" {

int32_t DBS_BuildDSourceList(DBNAME** names, int32_t* count) {
    std::vector<std::string> sources;
    // Both results are set whatever the code is, so sources found before a failure still reach the
    // caller.
    const int code = ListSources(sources);
    *names = ListOf(sources);
    *count = static_cast<int32_t>(sources.size());
    return code;
}

// Null stands for a failure as well as for an empty list, and no message tells them apart.
DBNAME* DBS_BuildTableList(DBCONN* connection, const char* schema, uint32_t options) {
    std::vector<std::string> names;
    const auto list = [&](Connection& at) { return at.ListTables(FilterOf(schema, options), names); };
    return Ask(connection, nullptr, list) == 0 ? ListOf(names) : nullptr;
}

DBNAME* DBS_BuildProcedureList(DBCONN* connection, const char* schema, uint32_t options) {
    std::vector<std::string> names;
    const auto list = [&](Connection& at) { return at.ListProcedures(FilterOf(schema, options), names); };
    return Ask(connection, nullptr, list) == 0 ? ListOf(names) : nullptr;
}

DBCOLUMN* DBS_DescribeQuery(DBCONN* connection, const char* sql, char** message, uint32_t options) {
    std::vector<Column> columns;
    const auto describe = [&](Connection& at) { return DescribeStatement(at, sql, columns); };
    // Ask answers 0 only when the handle has a connection, so it can be used here without another
    // check.
    return Ask(connection, message, describe) == 0 ? ListColumns(*connection->connection, columns, options) : nullptr;
}

DBCOLUMN* DBS_DescribeTable(DBCONN* connection, const char* table, const char* surround, char** message,
                            uint32_t options) {
    std::vector<Column> columns;
    const auto describe = [&](Connection& at) {
        // The name is built in here because the quote character comes from the connection, which
        // Ask has checked by then.
        return at.DescribeTable(SqlName(table, surround ? surround : "", at.Quote()), columns);
    };
    return Ask(connection, message, describe) == 0 ? ListColumns(*connection->connection, columns, options) : nullptr;
}

DBCOLUMN* DBS_DescribeProcedure(DBCONN* connection, const char* procedure, char** message, uint32_t passing,
                                uint32_t options, int32_t* returnsValue) {
    std::vector<Column> parameters;
    const auto describe = [&](Connection& at) {
        // Widens `passing` for the filter further down; the lambda has it by reference, and Ask
        // runs before the filter.
        if (at.AlwaysDescribesResult() && (options & DB_DESCRIBE_NO_RESULT) == 0) passing |= DB_COLUMN_RETURN;
        return at.DescribeProcedure(procedure, parameters);
    };
    if (Ask(connection, message, describe) != 0) return nullptr;
    const auto isReturn = [](const Column& column) { return column.passing == Passing::Return; };
    // Has to come before the filter, which may drop the return value: the caller learns of it even
    // when it is not in the list.
    if (returnsValue) *returnsValue = std::ranges::any_of(parameters, isReturn);
    std::erase_if(parameters, [&](const Column& column) { return (FlagOf(column.passing) & passing) == 0; });
    std::string& why = connection->connection->lastError;  // it may not be there
    // An empty list with code 0 still gets a reason: the one that the driver left, or else
    // kNoParameters.
    if (parameters.empty() && why.empty()) why = kNoParameters;
    if (!why.empty() && message) *message = BlockOf(why);
    return ListColumns(*connection->connection, parameters, options);
}

DBCOLUMN* DescribeProcCall(DBCONN* connection, const char* call, uint32_t options) {
    std::vector<Column> wanted;
    const auto describe = [&](Connection& at) {
        CallPlan plan;
        const int code = PlanCall(at, call, plan);
        // Only parameters given as markers are listed. They are collected before the code is
        // looked at, so a bad call can still show them.
        for (const CallPlan::Parameter& parameter : plan.parameters) {
            if (parameter.isMarker) wanted.push_back(parameter.column);
        }
        return code == DB_BAD_CALL && !plan.parameters.empty() ? 0 : code;  // the call may still be written
    };
    return Ask(connection, nullptr, describe) == 0 ? ListColumns(*connection->connection, wanted, options) : nullptr;
}

int32_t DBS_GetTablesForStmt(DBCONN* connection, const char* owner, const char* sql, char** names) {
    *names = nullptr;
    std::vector<std::string> tables;
    const int code =
        Ask(connection, nullptr, [&](Connection& at) { return at.TablesOf(sql, owner ? owner : "", tables); });
    std::string all;
    // A zero ends each name, so the tables A and B become "A", zero, "B", zero.
    for (const std::string& table : tables) all.append(table).append(1, '\0');
    // With this code there is a list, though it may be empty.
    if ((code == 0 && !all.empty()) || code == DB_NO_MORE_ROWS) *names = BlockOf(all);
    // With code 0 and no tables, `names` has stayed null.
    return code;
}

}  // extern "C"
