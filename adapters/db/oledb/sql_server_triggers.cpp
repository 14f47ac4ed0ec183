#include "adapters/db/oledb/sql_server_triggers.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "adapters/db/framework/sql_names.h"
#include "adapters/db/odbc/handles/calls.h"
#include "host/texts.h"

namespace weft::db {
namespace {

using namespace std::chrono_literals;

/// Servers that this process has registered, and the number of the first one.
std::atomic<int> openServers = 0;
std::atomic<int64_t> firstServer = 0;

const char* Flag(bool isSet) {
    return isSet ? "T" : "F";
}
const char* Kind(bool isRowBased) {
    return isRowBased ? "R" : "T";
}

std::string Qualified(const std::string& schema, const std::string& name) {
    return (schema.empty() ? "" : SqlNamePart(schema, "", "[") + ".") + SqlNamePart(name, "", "[");
}

std::string RegistrationsOf(const Registration& registration) {
    return FormatTemplate("TriggerName = ? AND ServerID = %d AND WatchNum = %d AND CardNum = %d", registration.server,
                          registration.watch, registration.card);
}

}  // namespace

SqlServerTriggers::SqlServerTriggers(OdbcConnection& connection)
    : TriggerStatements(connection), odbc_(connection), database_(connection.Session().Info(SQL_DATABASE_NAME)) {
    schema_ = FirstVariable({"VRX_DB_TRIGGER_SCHEMA_SQLSVR", "VRX_DB_TRIGGER_SCHEMA",
                             "QUILVARA_DB_TRIGGER_SCHEMA_SQLSVR", "QUILVARA_DB_TRIGGER_SCHEMA"})
                  .value_or("");
    const std::string separator =
        FirstVariable({"VRX_DB_TRIGGER_SCHEMA_SEPARATOR_SQLSVR", "VRX_DB_TRIGGER_SCHEMA_SEPARATOR",
                       "QUILVARA_DB_TRIGGER_SCHEMA_SEPARATOR_SQLSVR", "QUILVARA_DB_TRIGGER_SCHEMA_SEPARATOR"})
            .value_or(".");
    const std::string qualifier = QualifierOfProcedures();
    if (!qualifier.empty()) prefix_ = qualifier + separator;
    prefix_ += schema_;
    if (!prefix_.empty()) prefix_ += separator;
}

/// The database that has the procedures: this one, "master", or the one that a setting names.
std::string SqlServerTriggers::QualifierOfProcedures() {
    for (const char* qualifier : {"", "master"}) {
        const std::string name = *qualifier ? std::string(qualifier) + "..qsp_register" : "qsp_register";
        std::vector<int64_t> found;
        if (Numbers("SELECT object_id (" + QuotedText(name) + ")", {}, found) == 0 && !found.empty() && found[0] != 0)
            return qualifier;
    }
    return FirstVariable({"VRX_DB_TRIGGER_QUALIFIER_SQLSVR", "VRX_DB_TRIGGER_QUALIFIER",
                          "QUILVARA_DB_TRIGGER_QUALIFIER_SQLSVR", "QUILVARA_DB_TRIGGER_QUALIFIER"})
        .value_or("");
}

/// All parameters are texts: the server turns them into its numbers.
int SqlServerTriggers::Call(const std::string& name, const Texts& values, std::string* result) {
    constexpr int kRoom = 255;
    std::vector<Column> parameters(values.size() + (result ? 1 : 0));
    std::vector<const Column*> places;
    Row row;
    for (Column& parameter : parameters) {
        const bool isResult = result && row.empty();
        parameter.type = SQL_VARCHAR;
        parameter.precision = kRoom;
        parameter.passing = isResult ? Passing::Out : Passing::In;
        const std::string value = isResult ? "" : values[row.size() - (result ? 1 : 0)];
        places.push_back(&parameter);
        row.push_back({value, isResult});
    }
    const std::string text = connection_.CallText(name, row.size(), false);
    if (const int code = connection_.NewStatement()->Call(text, places, row)) return code;
    if (result) *result = row[0].isNull ? "" : row[0].text;
    return 0;
}

// ---- Servers and triggers

int SqlServerTriggers::BeginServer(const std::string& name, const std::string& address, int64_t& server) {
    std::string number;
    if (const int code = End(Call(prefix_ + "qsp_register_srvr", {name, address}, &number))) return code;
    server = atoll(number.c_str());
    int64_t none = 0;
    firstServer.compare_exchange_strong(none, server);
    ++openServers;
    return 0;
}

int SqlServerTriggers::EndServer(int64_t server) {
    if (--openServers == 0) RegisterForSignals(firstServer);
    std::string none;
    return End(Call(prefix_ + "qsp_shutdown_srvr", {std::to_string(server)}, &none));
}

int SqlServerTriggers::RegisterForSignals(int64_t server) {
    return Call("master..xp_vrxregister", {"0", "0", std::to_string(server), database_}, nullptr);
}

int SqlServerTriggers::LockCatalog() {
    std::vector<int64_t> all;
    return Numbers("SELECT * FROM " + prefix_ + "Trigger_Catalog WITH (TABLOCKX)", {}, all);
}

int SqlServerTriggers::FindKey(const std::string& schema, const std::string& table, std::string& key) {
    return Call(prefix_ + "qsp_get_rbt_col", {table, schema}, &key);
}

int SqlServerTriggers::FindInCatalog(TableTrigger& trigger, bool& isFound) {
    isFound = false;
    if (!trigger.rowCondition.empty()) {
        connection_.lastError = "Triggers of an SQL Server have no conditions (WHEN).";
        return DB_TRIGGER_NOT_MADE;
    }
    if (trigger.isRowBased && trigger.event != 'D') {
        if (const int code = FindKey(trigger.schema, trigger.table, trigger.key)) return code;
        if (trigger.key.empty()) {
            connection_.lastError = "The table " + trigger.table + " has no column that tells its rows apart.";
            return DB_NO_KEY_COLUMNS;
        }
    }
    const auto statement = connection_.NewStatement();
    const Texts values{trigger.table, std::string(1, trigger.event), trigger.schema};
    std::vector<Column> columns;
    const std::string sql = "SELECT TriggerName FROM " + prefix_ +
                            "Trigger_Catalog WHERE TableName = ? AND EventType = ? AND TableOwner = ? AND " +
                            (trigger.isRowBased ? "RowBased" : "TableBased") + " = 'T'";
    if (const int code = statement->Query(sql, values)) return code;
    if (const int code = statement->Describe(columns)) return code;
    Row row;
    const int code = statement->Fetch(row);
    isFound = code == 0;
    if (isFound) trigger.name = row[0].text;
    return code == DB_NO_MORE_ROWS ? 0 : code;
}

int SqlServerTriggers::FindName(const TableTrigger& trigger, NameUse& use) {
    std::vector<int64_t> count;
    const int code = Numbers("SELECT COUNT(*) FROM  sysobjects WHERE name = ?", {trigger.name}, count);
    use = count.empty() || count[0] == 0 ? NameUse::Free : NameUse::Elsewhere;
    return code;
}

int SqlServerTriggers::AddToCatalog(int64_t server, const TableTrigger& trigger) {
    static std::atomic<bool> isRegistered = false;
    const int code = Run("INSERT INTO " + prefix_ +
                             "Trigger_Catalog (TableName, EventType, TriggerName, RowBased, TableBased, ServerID, "
                             "TableOwner) VALUES (?,?,?,?,?," +
                             std::to_string(server) + ",?)",
                         {trigger.table, std::string(1, trigger.event), trigger.name, Flag(trigger.isRowBased),
                          Flag(!trigger.isRowBased), trigger.schema});
    if (code == 0 && !isRegistered.exchange(true)) RegisterForSignals(server);
    return code;
}

/// Notes the change for each open event of the trigger, and wakes who waits for it. The events stay locked until the
/// transaction ends: one that closes in the meantime has all changes that belong to it. Counts of the trigger's own
/// statements would be taken for those of the statement that made the change.
int SqlServerTriggers::Create(const TableTrigger& trigger) {
    constexpr const char* kText =
        "CREATE TRIGGER %s ON %s FOR %s AS BEGIN SET NOCOUNT ON DECLARE @tr_id numeric(18,0), @str_tr_id varchar(%d) "
        "DECLARE waiting_events_cursor CURSOR FOR SELECT TR.ID FROM   %sTrigger_Registry TR WITH (REPEATABLEREAD) "
        "WHERE  TR.TriggerName = %s AND  TR.ProcessDate IS NULL AND  TR.ActionType = '%s' OPEN waiting_events_cursor "
        "FETCH NEXT FROM waiting_events_cursor INTO @tr_id WHILE @@FETCH_STATUS = 0 BEGIN INSERT INTO "
        "%sTrigger_Events(ID, ST_ROWID) %s SET @str_tr_id = CAST(@tr_id as VARCHAR(18)) + %s EXEC master..xp_vrxsignal "
        "@str_tr_id FETCH NEXT FROM waiting_events_cursor INTO @tr_id END CLOSE waiting_events_cursor DEALLOCATE "
        "waiting_events_cursor END";
    constexpr size_t kDigits = 18;
    const bool isDelete = trigger.event == 'D';
    const std::string rows = !trigger.isRowBased ? "VALUES (@tr_id, NULL) "
                             : isDelete
                                 ? "SELECT @tr_id, NULL FROM deleted "
                                 : "SELECT @tr_id, ins." + SqlNamePart(trigger.key, "", "[") + " FROM inserted ins ";
    const char* event = isDelete ? "DELETE" : trigger.event == 'U' ? "UPDATE" : "INSERT";
    return Run(FormatTemplate(kText, Qualified(trigger.schema, trigger.name), Qualified(trigger.schema, trigger.table),
                              event, kDigits + std::max<size_t>(database_.size(), 65), prefix_,
                              QuotedText(trigger.name), Kind(trigger.isRowBased), prefix_, rows,
                              QuotedText(database_)));
}

int SqlServerTriggers::Drop(int64_t server, const TableTrigger& trigger) {
    const std::string where = " FROM " + prefix_ + "Trigger_Catalog WHERE TableName = ? AND TriggerName = ?";
    const Texts values{trigger.table, trigger.name};
    std::vector<int64_t> left;
    NameUse use = NameUse::Free;
    int code = Run("DELETE" + where + " AND ServerID     = " + std::to_string(server), values);
    if (code == 0) code = Numbers("SELECT COUNT(ServerID)" + where, values, left);
    const bool isLast = code == 0 && !left.empty() && left[0] == 0 && trigger.isReady;
    if (isLast) code = FindName(trigger, use);  // somebody else may have dropped it
    if (isLast && code == 0 && use != NameUse::Free)
        code = Run("DROP TRIGGER " + Qualified(trigger.schema, trigger.name));
    return End(code);
}

// ---- Events

int SqlServerTriggers::Register(const Registration& registration, int64_t earlier, int64_t& event) {
    std::string made;
    int code = Call(
        prefix_ + "qsp_register",
        {registration.trigger, Kind(registration.isRowBased), std::to_string(earlier),
         std::to_string(registration.server), std::to_string(registration.watch), std::to_string(registration.card)},
        &made);
    if (code == 0 && made.empty()) code = DB_EXECUTE_FAILED;
    code = End(code);
    if (code == 0) event = atoll(made.c_str());
    seen_.erase(earlier);
    return code;
}

int SqlServerTriggers::CountChanges(int64_t event, int64_t& count) {
    std::string text;
    const int code = Call(prefix_ + "qsp_get_trans_cnt", {std::to_string(event)}, &text);
    count = atoll(text.c_str());
    return End(code);
}

/// No longer than a while, as a signal may have come before the wait began.
int SqlServerTriggers::WaitForSignal(int64_t event, bool& isSignalled) {
    constexpr int kSeconds = 30;
    constexpr std::string_view kTimeIsUp[] = {"S1T00", "HYT00"};
    OdbcStatement statement(odbc_.Session());
    SQLSetStmtOption(statement.Handle(), SQL_QUERY_TIMEOUT, kSeconds);
    const std::string sql = "{call master..xp_vrxwait (" + QuotedText(EventName(event)) + ")}";
    isSignalled = statement.Prepare(sql) && Succeeded(SQLRETURN(statement.Execute()));
    if (isSignalled) return 0;
    const Diagnostics why = statement.Why("SQLExecute");
    const bool isOver = std::ranges::any_of(kTimeIsUp, [&](std::string_view state) { return why.Has(state); });
    return isOver ? 0 : odbc_.Report(why, DB_EXECUTE_FAILED);
}

/// Triggers signal before their transaction is committed, and some are rolled back: after a signal the changes are
/// counted again and again for a minute.
int SqlServerTriggers::Wait(int64_t event, const std::atomic<bool>& ends) {
    constexpr std::chrono::milliseconds kFirstPause = 20ms, kLongestPause = 1s;
    using Clock = std::chrono::steady_clock;
    Clock::time_point mayCome{};
    std::chrono::milliseconds pause = kFirstPause;
    while (!ends) {
        int64_t count = 0;
        if (const int code = CountChanges(event, count)) return code;
        if (count > seen_[event]) {
            seen_[event] = count;
            return 0;
        }
        if (Clock::now() < mayCome) {
            std::this_thread::sleep_for(pause);
            pause = std::min(pause * 2, kLongestPause);
            continue;
        }
        bool isSignalled = false;
        if (const int code = WaitForSignal(event, isSignalled)) return code;
        if (isSignalled) mayCome = Clock::now() + 1min;
        pause = kFirstPause;
    }
    return 0;
}

int SqlServerTriggers::Signal(int64_t event) {
    return End(Call("master..xp_vrxsignal", {EventName(event), "C"}, nullptr));
}

int SqlServerTriggers::CloseEarlier(const Registration& registration, int64_t event, bool& hasChanges) {
    std::vector<int64_t> earlier, changes;
    int code = Numbers("SELECT ID FROM " + prefix_ + "Trigger_Registry WHERE " + RegistrationsOf(registration) +
                           " AND ID         != " + std::to_string(event),
                       {registration.trigger}, earlier);
    if (code == 0 && !earlier.empty()) {
        const std::string these = "WHERE ID in (" + EventList(earlier) + ")";
        code =
            Run("UPDATE " + prefix_ + "Trigger_Registry SET Reprocess = 'T', ProcessDate = CURRENT_TIMESTAMP " + these);
        if (code == 0) code = Numbers("SELECT COUNT(ID) FROM " + prefix_ + "Trigger_Events " + these, {}, changes);
    }
    hasChanges = !changes.empty() && changes[0] > 0;
    code = End(code);
    for (const int64_t old : earlier) {
        if (code == 0) code = Signal(old);  // whoever still waits for it
    }
    return code;
}

int SqlServerTriggers::TakeRepeated(const Registration& registration, std::vector<int64_t>& events) {
    int code = Numbers("SELECT ID FROM " + prefix_ + "Trigger_Registry WHERE " + RegistrationsOf(registration) +
                           " AND  Reprocess   = 'T'",
                       {registration.trigger}, events);
    if (code == 0 && !events.empty())
        code =
            Run("UPDATE " + prefix_ + "Trigger_Registry SET Reprocess = 'F' WHERE ID in (" + EventList(events) + ")");
    return End(code);
}

int SqlServerTriggers::Forget(int64_t server, const std::vector<int64_t>& events) {
    const std::string open = prefix_ + "Trigger_Registry WHERE ProcessDate IS NULL AND ID IN (" + EventList(events) +
                             ") AND ServerID = " + std::to_string(server);
    int code = Run("DELETE FROM  " + prefix_ + "Trigger_Events WHERE ID IN ( SELECT ID FROM " + open + ")");
    if (code == 0) code = Run("DELETE FROM  " + open);
    return End(code);
}

int SqlServerTriggers::Settle(std::string_view message, bool isUndone) {
    const auto [done, repeated] = ReadSettledEvents(message, isUndone);
    int code = 0;
    if (!repeated.empty()) {
        const std::string events = EventList(repeated);
        code = Run("UPDATE " + prefix_ + "Trigger_Registry SET Reprocess = 'T' WHERE ID in (" + events + ")");
        if (code != 0) connection_.trace.Error("Failed to reprocess event ID: %s.", events);
    }
    const std::string events = EventList(done);
    for (const char* table : {"Trigger_Events", "Trigger_Registry"}) {
        if (code != 0 || done.empty()) break;
        code = Run("DELETE FROM " + prefix_ + table + " WHERE ID in (" + events + ")");
        if (code != 0) {
            connection_.trace.Error(
                "Failed to cleanup trigger-related rows used during selective row processing:\r\n%s", events);
        }
    }
    return isUndone ? End(code) : code;
}

}  // namespace weft::db
