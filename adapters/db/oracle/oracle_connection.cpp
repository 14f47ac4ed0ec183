/*
 * Connects over ODBC and answers questions about columns, types, procedures and tables in the way
 * Oracle's own client would. Connect sets isPostgres_, and most methods branch on it: PostgreSQL
 * is asked through its catalog and its plans, other databases through the base class. Declared
 * caches the columns of tables and object types until End, and SetType builds the members of
 * objects and lists from it, calling itself for nested ones. DescribeProcedure leaves casts in
 * casts_ under the name it was given, and CallText reads them under the same name, so a procedure
 * has to be described before its call is built.
 */
#include "adapters/db/oracle/oracle_connection.h"

#include <algorithm>
#include <utility>

#include "adapters/db/odbc/driver/sql_types.h"
#include "adapters/db/odbc/handles/calls.h"
#include "adapters/db/oracle/oracle_statement.h"
#include "adapters/db/oracle/oracle_triggers.h"
#include "adapters/db/oracle/oracle_types.h"
#include "adapters/db/oracle/value_in_pieces.h"

namespace weft::db {
namespace {

// Pairs of the ODBC call that failed and the OCI call that traces show instead. ClientCall passes
// on names that are not listed here unchanged.
constexpr std::pair<std::string_view, const char*> kClientCalls[] = {
    {"SQLConnect", "OCIServerAttach"},
    {"SQLTransact(SQL_COMMIT)", "OCITransCommit"},
    {"SQLTransact(SQL_ROLLBACK)", "OCITransRollback"},
    {"SQLPrepare", "OCIStmtPrepare"},
    {"SQLBindParameter", "OCIBindByName"},
    {"SQLExecute", "OCIStmtExecute"},
    {"SQLNumResultCols", "OCIAttrGet"},
    {"SQLDescribeCol", "OCIParamGet"},
    {"SQLFetch", "OCIStmtFetch"},
    {"SQLGetData", "OCILobRead"},
    {"SQLProcedureColumns", "OCIDescribeAny"},
};

// SQLSTATE class 28 stands for a refused authorization. The message is searched as well, for
// drivers that report a wrong password under another state.
bool IsLoginRefused(const Diagnostics& why) {
    return std::ranges::any_of(why.records, [](const Diagnostics::Record& record) {
        return record.state.starts_with("28") || record.text.find("authentication failed") != std::string::npos;
    });
}

// ODBC connects and logs in with one call where OCI needs two. A refused login is therefore told
// as OCISessionBegin, other failures to connect as OCIServerAttach.
std::string ClientCall(const Diagnostics& why) {
    if (why.call == "SQLConnect" && IsLoginRefused(why)) return "OCISessionBegin";
    const auto found =
        std::ranges::find(kClientCalls, std::string_view(why.call), &std::pair<std::string_view, const char*>::first);
    return found == std::end(kClientCalls) ? why.call : found->second;
}

// Drops the driver manager's prefix and puts the state behind: "[unixODBC]no such table" with
// state 42P01 becomes "no such table (42P01)".
std::string MessageText(const Diagnostics::Record& record) {
    constexpr std::string_view kManager = "[unixODBC]";
    const std::string_view text = record.text;
    return std::string(text.substr(text.starts_with(kManager) ? kManager.size() : 0)) + " (" + record.state + ")";
}

}  // namespace

// Hands `code` back unchanged, so that callers can report and return in one statement. With code 0
// the records are only traced and lastError keeps its text; otherwise the first record becomes
// lastError and further ones go to the trace alone.
int OracleConnection::Report(const Diagnostics& why, int code) {
    const std::string call = ClientCall(why);
    const char* kind = code == 0 ? "Success with info" : "Error";
    const char* line = "%s returned by %s, errcode=%d\r\n%s";
    if (why.records.empty()) {
        const char* text = code == 0 ? "No extended error information available" : "Error";
        trace.Error(line, kind, call, code, text);
        if (code != 0) lastError = text;
    }
    for (size_t i = 0; i < why.records.size(); ++i) {
        const std::string text = MessageText(why.records[i]);
        if (i == 0) trace.Error(line, kind, call, why.records[i].number, text);
        if (i > 0) trace.Error("\r\n  Next errcode=%d\r\n%s", why.records[i].number, text);
        if (i == 0 && code != 0) lastError = text;
    }
    NoticeFailure(why);
    return code;
}

int OracleConnection::Connect(QPIOBJ* adapter) {
    if (const int code = OdbcConnection::Connect(adapter)) {
        trace.Line("Oracle connect failed.");
        return code;
    }
    trace.Line("Connection to Oracle has been established.");
    isPostgres_ = database_->actsAsOracle;
    // The session settings below are PostgreSQL's, so other databases are ready here.
    if (!isPostgres_) return 0;
    // Intervals as Oracle writes them: "2-3" and "3 4:05:06".
    const OdbcStatement statement(*session_);
    const auto run = [&](const char* sql) {
        return Succeeded(SQLExecDirect(statement.Handle(), Text(std::string(sql)), SQL_NTS));
    };
    // Both run on the same handle. SET has no result, so the row fetched next is the name of the
    // time zone, which Zone hands out later.
    if (!run("SET intervalstyle = sql_standard") || !run("SELECT current_setting('TimeZone')"))
        return Report(statement.Why("SQLExecute"), DB_CONNECT_FAILED);
    if (Succeeded(SQLFetch(statement.Handle()))) zone_ = statement.ValueText(1);
    // The cursor has to be closed before the transaction ends and the handle is used no more.
    SQLFreeStmt(statement.Handle(), SQL_CLOSE);
    // Commits, because PostgreSQL takes back a SET when its transaction is rolled back.
    return End(false);
}

// The outcome of the query is ignored, as a refused statement does not mean a lost connection. It
// only makes the driver talk to the server before the base class is asked.
bool OracleConnection::IsAlive() {
    const OdbcStatement statement(*session_);
    if (!statement.Handle()) return false;
    SQLExecDirect(statement.Handle(), Text("select 1 from dual"), SQL_NTS);  // the driver notices when nobody answers
    return OdbcConnection::IsAlive();
}

// An empty list comes back when the database is not PostgreSQL and its users are not schemas.
std::vector<std::string> OracleConnection::OwnSchemas() {
    if (isPostgres_) return {CurrentSchema()};
    return database_->usersAreSchemas ? std::vector{session_->Info(SQL_USER_NAME)} : std::vector<std::string>();
}

std::unique_ptr<Statement> OracleConnection::NewStatement() {
    return std::make_unique<OracleStatement>(*this, session_);
}

// Null for databases other than PostgreSQL. The counter gives each value of this connection a
// number of its own, beginning with 1.
std::shared_ptr<LargeValue> OracleConnection::NewLargeValue(const Column& column) {
    if (!isPostgres_) return nullptr;
    return std::make_shared<ValueInPieces>(*this, column.kind == ValueKind::Binary, ++valuesInPieces_);
}

// Made at the first request, with the user name that the session has then. The connection keeps
// ownership, so callers must not delete it.
TriggerDriver* OracleConnection::Triggers() {
    if (!triggers_) triggers_ = std::make_unique<OracleTriggers>(*this, session_->Info(SQL_USER_NAME));
    return triggers_.get();
}

// ---- Columns

const OracleConnection::DeclaredColumns& OracleConnection::Declared(const std::string& schema,
                                                                    const std::string& table) {
    // The entry is made before the database is asked. An unknown table, or a look-up that failed,
    // is thus remembered as a list without columns until End clears the cache. The reference
    // returned becomes invalid with that End, too.
    const auto [entry, isNew] = declared_.try_emplace(schema + '.' + table);
    DeclaredColumns& columns = entry->second;
    if (!isNew) return columns;
    const OdbcStatement statement(*session_);
    if (!Succeeded(SQLColumns(statement.Handle(), nullptr, 0, schema.empty() ? nullptr : Text(schema), SQL_NTS,
                              Text(table), SQL_NTS, nullptr, 0)))
        return columns;
    // Places in the result of SQLColumns, counted from 1: kName to kPrecision follow as 4 to 7,
    // and place 8, the length of the buffer, is skipped. They are read below in rising order,
    // which many drivers demand.
    enum Place : SQLUSMALLINT { kTable = 3, kName, kType, kTypeName, kPrecision, kScale = 9 };
    const auto text = [&](Place place) { return statement.ValueText(place); };
    while (Succeeded(SQLFetch(statement.Handle()))) {
        if (text(kTable) != table) continue;  // "_" stands for any character in what was asked
        DeclaredColumn& column = columns.emplace_back();
        column.name = text(kName);
        column.odbcType = atoi(text(kType).c_str());
        column.type = text(kTypeName);
        column.precision = atoi(text(kPrecision).c_str());
        column.scale = atoi(text(kScale).c_str());
    }
    return columns;
}

// Compares the column's name exactly, case included. A column that is not found stays as it was.
void OracleConnection::Refine(Column& column, const std::string& schema, const std::string& table,
                              const std::string& name) {
    const DeclaredColumns& columns = Declared(schema, table);
    const auto found = std::ranges::find(columns, name, &DeclaredColumn::name);
    if (found != columns.end()) SetType(column, found->type);
}

// Types that SetDeclaredType knows are done at once. Otherwise a leading "_", PostgreSQL's mark
// for an array type, makes a list, and other names are looked up as object types. "_address"
// becomes a List with the type name ADDRESS and one member ELEMENT_NAME, which is in turn a Group
// with the parts of address.
void OracleConnection::SetType(Column& column, const std::string& declared) {
    constexpr int kTextType = SQL_VARCHAR;
    if (SetDeclaredType(column, declared) || !isPostgres_) return;
    const bool isList = declared.starts_with('_');
    std::vector<Column> members;
    if (isList) {
        // The element starts as a copy of the list's column, so what the recursive call leaves
        // alone is inherited from there.
        Column& element = members.emplace_back(column);
        element.name = "ELEMENT_NAME";
        SetType(element, declared.substr(1));
    } else {
        const DeclaredColumns copy = Declared("", declared);  // members may be objects, too
        for (const DeclaredColumn& part : copy) {
            Column& member = members.emplace_back();
            member.name = part.name;
            // The ODBC type gives the member its basic form with precision and scale; the declared
            // name then refines it and may give it members of its own.
            db::SetType(member, part.odbcType, part.precision, part.scale);
            SetType(member, part.type);
        }
    }
    // No columns were found under this name, so it is no object type and the column stays as it
    // came. Lists do not end here, as they have their element.
    if (members.empty()) return;
    column.kind = isList ? ValueKind::List : ValueKind::Group;
    column.typeName = UpperAscii(declared.substr(isList ? 1 : 0));
    column.members = std::move(members);
    // Objects and lists travel as one text, so they are bound as such. Length, precision and scale
    // of that text mean nothing and are cleared.
    column.type = kTextType;
    column.longest = column.width = 0;
    column.precision = column.scale = 0;
}

/// There, everybody's synonyms have a schema that statements do not name.
int OracleConnection::DescribeTable(const std::string& quotedName, std::vector<Column>& columns) {
    // "PUBLIC.EMP" is looked up as "EMP". In PostgreSQL, public is a real schema, so the name
    // stays whole there.
    constexpr std::string_view kEverybodys = "PUBLIC.";
    const bool isSynonym = !isPostgres_ && quotedName.starts_with(kEverybodys);
    return OdbcConnection::DescribeTable(quotedName.substr(isSynonym ? kEverybodys.size() : 0), columns);
}

// ---- Procedures

int OracleConnection::FindInPostgres(const std::string& schema, const std::string& name,
                                     std::vector<Subprogram>& found) {
    const auto statement = NewStatement();
    // One value for each "?" in the order of the text: the name twice, then the schema three
    // times. An empty name matches all, the schema "%" means all but the system's own, and an
    // empty schema means what the search path makes visible.
    const std::string binds[] = {name, name, schema, schema, schema};
    // Gives one row for each parameter, with those of one subprogram together and in order. A
    // result gets place 0 when there are no modes; with modes it shows in the out parameters. The
    // left joins keep a subprogram without parameters as one row whose type is null.
    // proallargtypes is null when all arguments are plain inputs, hence the fallback to
    // proargtypes.
    const char* text =
        "SELECT n.nspname, p.proname, p.oid, a.name::varchar(128), coalesce(a.mode, 'i')::varchar(1), "
        "t.typname, format_type(t.oid, -1)::varchar(200) FROM pg_proc p"
        " JOIN pg_namespace n ON n.oid = p.pronamespace LEFT JOIN LATERAL ("
        "SELECT 0 AS place, 'RETURN_VALUE' AS name, 'r' AS mode, p.prorettype AS type"
        " WHERE p.prokind <> 'p' AND p.proargmodes IS NULL AND p.prorettype <> 'void'::regtype UNION ALL "
        "SELECT u.place, u.name, u.mode::text, u.type FROM ROWS FROM (unnest(coalesce(p.proallargtypes,"
        " p.proargtypes::oid[])), unnest(p.proargnames), unnest(p.proargmodes)) WITH ORDINALITY u(type, name, mode,"
        " place)) a ON true LEFT JOIN pg_type t ON t.oid = a.type WHERE p.prokind IN ('f', 'p')"
        " AND (? = '' OR lower(p.proname) = lower(?)) AND (lower(n.nspname) = lower(?) OR (? = '%' AND n.nspname !~ "
        "'^(pg_|information_schema$|oracle$)') OR (? = '' AND "
        "pg_function_is_visible(p.oid)))"
        " ORDER BY p.oid, a.place";
    if (const int code = statement->Query(text, binds)) return code;
    std::vector<Column> columns;
    const RunTrace ofCall = std::exchange(trace, {});  // these columns are nobody's
    const int described = statement->Describe(columns);
    trace = ofCall;
    // Looked at only now, so that a failure does not leave the connection without its trace.
    if (described != 0) return described;
    enum Place { kSchema, kName, kId, kParameter, kMode, kType, kCast };
    std::string id;
    Row row;
    int code;
    while ((code = statement->Fetch(row)) == 0) {
        // Overloads share schema and name but not the oid, so a new oid starts the next entry.
        // This relies on the rows being sorted by it.
        if (id != row[kId].text) {
            found.push_back({row[kSchema].text, row[kName].text});
            id = row[kId].text;
        }
        // The single row of a subprogram that has neither parameters nor a result: its entry
        // stays, with empty lists.
        if (row[kType].isNull) continue;
        const char mode = row[kMode].text[0];
        // `types` and `parameters` grow together; DescribeProcedure uses one index for both.
        found.back().types.push_back(row[kCast].text);
        Column& parameter = found.back().parameters.emplace_back();
        parameter.name = UpperAscii(row[kParameter].text);
        parameter.passing = mode == 'r'   ? Passing::Return
                            : mode == 'o' ? Passing::Out
                            : mode == 'b' ? Passing::InOut
                                          : Passing::In;
        // Nearly all functions there take texts of no declared length: these are no large objects.
        const std::string declared = row[kType].text == "text" ? "varchar" : row[kType].text;
        db::SetType(parameter, OdbcTypeOf(declared), 0, 0);
        SetType(parameter, declared);
    }
    return code == DB_NO_MORE_ROWS ? 0 : code;
}

int OracleConnection::FindSubprograms(const std::string& schema, const std::string& name,
                                      std::vector<Subprogram>& found) {
    if (isPostgres_) return FindInPostgres(schema, name, found);
    Subprogram subprogram{schema, name};
    const std::string whole = schema.empty() ? name : schema + "." + name;
    // The base class describes at most one subprogram here and gives no declared types, so `types`
    // stays empty and no casts arise later. Without any parameters nothing is added to `found`.
    const int code = OdbcConnection::DescribeProcedure(whole, subprogram.parameters);
    for (Column& parameter : subprogram.parameters) parameter.typeName = TypeName(parameter.type);
    if (!subprogram.parameters.empty()) found.push_back(std::move(subprogram));
    return code;
}

/// Where several have one name, what tells them apart stands behind it.
int OracleConnection::ListProcedures(const TableFilter& filter, std::vector<std::string>& names) {
    if (!isPostgres_) return OdbcConnection::ListProcedures(filter, names);
    std::vector<Subprogram> found;
    // Everybody's procedures are asked for with "%"; without a schema in the filter, the current
    // one counts.
    const std::string schema = filter.isEverybodys ? "%" : filter.schema.empty() ? CurrentSchema() : filter.schema;
    if (const int code = FindInPostgres(schema, "", found)) return code;
    for (const Subprogram& one : found) {
        const auto hasItsName = [&](const Subprogram& other) {
            return other.schema == one.schema && other.name == one.name;
        };
        std::string name = filter.isEverybodys ? one.schema + "." + one.name : one.name;
        const std::string signature = one.Signature();
        // The count includes the procedure itself, so more than 1 means a real overload. Two
        // functions area give names such as "area (integer)", while a single one is listed as
        // "area". DescribeProcedure takes the signature off again to find the right one.
        if (std::ranges::count_if(found, hasItsName) > 1) name += (signature.starts_with('(') ? " " : "") + signature;
        names.push_back(std::move(name));
    }
    return 0;
}

/// The database's plan tells them: a statement may read a table of which its result has no column.
int OracleConnection::TablesOf(const std::string& sql, const std::string& owner, std::vector<std::string>& names) {
    if (!isPostgres_) return OdbcConnection::TablesOf(sql, owner, names);
    if (!IsOneStatement(sql)) {  // a second one would be run
        lastError = "Only one statement can be looked at.";
        return DB_PREPARE_FAILED;
    }
    const OdbcStatement statement(*session_);
    const std::string explain = "EXPLAIN (VERBOSE, FORMAT JSON) " + ToOdbc(sql, true);
    // EXPLAIN without ANALYZE plans the statement but does not run it. The whole plan comes as one
    // value in one row.
    const bool isTold =
        Succeeded(SQLExecDirect(statement.Handle(), Text(explain), SQL_NTS)) && Succeeded(SQLFetch(statement.Handle()));
    if (!isTold) return Report(statement.Why("SQLExecute"), DB_EXECUTE_FAILED);
    const std::string plan = statement.ValueText(1);
    constexpr std::string_view kTable = "\"Relation Name\": \"", kSchema = "\"Schema\": \"";
    // Returns the text between the key and the next quote, and leaves `at` at its start for the
    // next search. When the key is missing, `at` becomes npos, and a further search from there
    // finds nothing either.
    const auto textBehind = [&](std::string_view key, size_t& at) {
        at = plan.find(key, at);
        if (at == plan.npos) return std::string();
        at += key.size();
        return plan.substr(at, plan.find('"', at) - at);
    };
    // VERBOSE makes the plan name the schema behind each table. With "Relation Name": "emp" and
    // "Schema": "hr", the owner HR gets emp, and the owner SCOTT gets hr.emp.
    for (size_t at = 0; at != plan.npos;) {
        std::string table = textBehind(kTable, at);
        const std::string schema = textBehind(kSchema, at);
        if (!EqualFolded(schema, owner)) table.insert(0, schema + ".");
        // The round after the last table ends with npos and must not add its empty name. A table
        // that is read twice, as in a self-join, is listed once.
        if (at != plan.npos && std::ranges::find(names, table) == names.end()) names.push_back(std::move(table));
    }
    std::ranges::sort(names);  // the plan's order changes with the sizes of the tables
    return 0;
}

int OracleConnection::DescribeProcedure(const std::string& name, std::vector<Column>& parameters) {
    const SubprogramName wanted = SplitSubprogramName(name);
    std::vector<Subprogram> found;
    if (const int code = FindSubprograms(wanted.schema, wanted.name, found)) return code;
    const auto matches = [&](const Subprogram& one) {
        // Only as many characters are compared as were asked for. A name without a signature
        // compares none, so the first subprogram found is taken.
        return EqualFolded(one.Signature().substr(0, wanted.signature.size()), wanted.signature);
    };
    const auto one = std::ranges::find_if(found, matches);
    if (one == found.end()) {
        // A missing procedure does not fail: the result is 0, and `parameters` stays untouched.
        TellMissingProcedure(name);
        return 0;
    }
    // Checked before anything is handed over, so a refusal leaves `parameters` and the casts of an
    // earlier description as they were.
    for (const Column& parameter : one->parameters) {
        if (parameter.typeName != "CLOB" && parameter.typeName != "BLOB") continue;
        lastError =
            FormatTemplate("The parameter %s of %s is a large object, which no call can pass.", parameter.name, name);
        trace.Error("%s", lastError);
        return DB_UNSUPPORTED_TYPE;
    }
    parameters = one->parameters;
    // The key is the name as the caller wrote it, with its signature. Old casts are dropped, since
    // the procedure may have changed since.
    std::vector<std::string>& casts = casts_[name];
    casts.clear();
    for (size_t i = 0; i < one->types.size(); ++i) {
        const Passing passing = parameters[i].passing;
        // The result has no marker among the arguments. Skipping it makes the index in `casts`
        // equal to the marker's place in CallText.
        if (passing == Passing::Return) continue;
        // Dates go there as timestamps, which PostgreSQL's own date does not take by itself.
        const std::string& type = one->types[i];
        // With two functions area, an integer argument gets "::integer", which picks the overload;
        // in a single function only dates get a cast. Arguments without one add an empty text, so
        // that later ones keep their place.
        const bool isNeeded =
            passing != Passing::Out && (found.size() > 1 || type == "date" || type == "pg_catalog.date");
        casts.push_back(isNeeded ? "::" + type : "");
    }
    return 0;
}

// For hr.area with a result and two arguments, the first cast to integer, the text reads: begin,
// return marker, " := hr.area(", marker 0, "::integer,", marker 1, "); end;". The signature is
// left out, as the casts take its part. A name that was not described has no casts.
std::string OracleConnection::CallText(const std::string& name, size_t markers, bool returnsValue) {
    const SubprogramName parts = SplitSubprogramName(name);
    std::string text = "begin ";
    if (returnsValue) text += std::string(kReturnMarker) + " := ";
    text += parts.schema.empty() ? parts.name : parts.schema + "." + parts.name;
    const std::vector<std::string>& casts = casts_[name];
    for (size_t i = 0; i < markers; ++i) {
        text += (i == 0 ? "(" : ",") + MarkerText(i);
        if (i < casts.size()) text += casts[i];
    }
    // Without markers the opening parenthesis has not been written by the loop, so both are added
    // here.
    return text + (markers == 0 ? "()" : ")") + "; end;";
}

}  // namespace weft::db
