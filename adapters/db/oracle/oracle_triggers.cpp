/*
 * Keeps table triggers, the servers that use them and their events in an Oracle database, partly
 * through procedures and partly by SQL on Trigger_Catalog, Trigger_Registry and Trigger_Events.
 * The number a server gets from BeginServer goes into its catalog rows and registrations.
 * Registrations carry a Reprocess flag: CloseEarlier and Settle set it, and TakeRepeated collects
 * and clears it. Many methods hand their code to End, but LockCatalog, the catalog lookups,
 * AddToCatalog and Create return theirs without it.
 */
#include "adapters/db/oracle/oracle_triggers.h"

#include <algorithm>

#include "adapters/db/framework/sql_names.h"
#include "adapters/db/odbc/handles/calls.h"
#include "host/texts.h"

namespace weft::db {
namespace {

// The catalog holds yes and no in this form, and FindInCatalog compares its columns with 'T'.
const char* Flag(bool isSet) {
    return isSet ? "T" : "F";
}

}  // namespace

// Without a schema the prefix is empty and the separator is not looked up. With schema "APP" and
// no separator set the result is "APP.", ready to stand directly before a table name, as Forget
// uses it.
std::string OracleTriggers::Schema() const {
    const std::optional<std::string> schema =
        FirstVariable({"VRX_DB_TRIGGER_SCHEMA_ORACLE", "VRX_DB_TRIGGER_SCHEMA", "QUILVARA_DB_TRIGGER_SCHEMA_ORACLE",
                       "QUILVARA_DB_TRIGGER_SCHEMA"});
    if (!schema || schema->empty()) return {};
    return *schema +
           FirstVariable({"VRX_DB_TRIGGER_SCHEMA_SEPARATOR_ORACLE", "VRX_DB_TRIGGER_SCHEMA_SEPARATOR",
                          "QUILVARA_DB_TRIGGER_SCHEMA_SEPARATOR_ORACLE", "QUILVARA_DB_TRIGGER_SCHEMA_SEPARATOR"})
               .value_or(".");
}

// ---- Statements

int OracleTriggers::Call(const char* name, const Texts& values, std::optional<size_t> result,
                         std::optional<int64_t>& number) {
    // Sized before the loop, so that the pointers collected in places stay valid.
    std::vector<Column> parameters(values.size());
    std::vector<const Column*> places;
    Row row;
    for (size_t i = 0; i < values.size(); ++i) {
        // True for an empty text too, while a sign or a point makes a value text: "42" goes as
        // SQL_BIGINT, "-5" as SQL_VARCHAR.
        const bool isNumber = std::ranges::all_of(values[i], [](char c) { return c >= '0' && c <= '9'; });
        parameters[i].type = isNumber || i == result ? SQL_BIGINT : SQL_VARCHAR;
        // An empty text at the result place is only received. One with content is sent as well, as
        // BeginServer does with the server number it already has.
        if (i == result) parameters[i].passing = values[i].empty() ? Passing::Out : Passing::InOut;
        places.push_back(&parameters[i]);
        // An empty text travels as NULL, so callers write "" for a value they do not have.
        row.push_back({values[i], values[i].empty()});
    }
    const std::string text = connection_.CallText(name, values.size(), false);
    if (const int code = connection_.NewStatement()->Call(text, places, row)) return code;
    // A NULL result leaves number as it was. Callers therefore pass an empty optional and can tell
    // NULL from 0.
    if (result && !row[*result].isNull) number = atoll(row[*result].text.c_str());
    return 0;
}

// ---- Servers and triggers

int OracleTriggers::BeginServer(const std::string& name, const std::string& address, int64_t& server) {
    std::optional<int64_t> number;
    const int code = Call("qsp_register_srvr", {std::to_string(server), name, address}, 0, number);
    // After a failure or a NULL the caller keeps the number it passed in.
    server = number.value_or(server);
    return End(code);
}

int OracleTriggers::EndServer(int64_t server) {
    std::optional<int64_t> none;
    return End(Call("qsp_shutdown_srvr", {std::to_string(server)}, {}, none));
}

// In Oracle a table lock lasts until the transaction ends. It therefore covers a lookup and the
// insert that follows only when both run in this same transaction.
int OracleTriggers::LockCatalog() {
    return Run("LOCK TABLE Trigger_Catalog IN EXCLUSIVE MODE");
}

// Searches for a trigger with the same table, schema, level, event and condition. Finding none is
// a success with isFound false; a find overwrites the trigger's name and catalogUser.
int OracleTriggers::FindInCatalog(TableTrigger& trigger, bool& isFound) {
    // An event other than 'I' or 'U' counts as a delete.
    const char* event = trigger.event == 'I'   ? "InsertEnabled"
                        : trigger.event == 'U' ? "UpdateEnabled"
                                               : "DeleteEnabled";
    std::string sql = FormatTemplate(
        "SELECT TriggerName, UserSchema FROM Trigger_Catalog WHERE TableName = ? AND TableSchema = ? AND %s = 'T' AND "
        "%s = 'T' AND ColumnCondition ",
        trigger.isRowBased ? "RowBased" : "TableBased", event);
    Texts values{trigger.table, trigger.schema};
    // In SQL nothing equals NULL, so a trigger without a condition needs IS NULL. The third value
    // is added only when there is a third marker for it.
    sql += trigger.rowCondition.empty() ? "IS NULL" : "= ?";
    if (!trigger.rowCondition.empty()) values.push_back(trigger.rowCondition);
    const auto statement = connection_.NewStatement();
    std::vector<Column> columns;
    if (const int code = statement->Query(sql, values)) return code;
    if (const int code = statement->Describe(columns)) return code;
    Row row;
    const int code = statement->Fetch(row);
    isFound = code == 0;
    if (!isFound) return code == DB_NO_MORE_ROWS ? 0 : code;
    trigger.name = row[0].text;
    trigger.catalogUser = row[1].isNull ? user_ : row[1].text;
    return 0;
}

int OracleTriggers::FindName(const TableTrigger& trigger, NameUse& use) {
    std::optional<int64_t> status;
    if (const int code = Call("qsp_trig_exists", {"", trigger.name, trigger.table}, 0, status)) return code;
    if (status && *status < 0) return DB_EXECUTE_FAILED;
    // No status means that the name is free, 1 that this table has it, and another number that it
    // is used elsewhere; negative ones were turned into an error above.
    use = !status ? NameUse::Free : *status == 1 ? NameUse::OnThisTable : NameUse::Elsewhere;
    return 0;
}

// The values follow the order of the column list. The condition comes last in both, so leaving it
// out does not move the other ten.
int OracleTriggers::AddToCatalog(int64_t server, const TableTrigger& trigger) {
    Texts values{trigger.table,
                 trigger.schema,
                 trigger.name,
                 Flag(trigger.isRowBased),
                 Flag(!trigger.isRowBased),
                 std::to_string(server),
                 trigger.catalogUser,
                 Flag(trigger.event == 'I'),
                 Flag(trigger.event == 'U'),
                 Flag(trigger.event == 'D')};
    const bool hasCondition = !trigger.rowCondition.empty();
    if (hasCondition) values.push_back(trigger.rowCondition);
    return Run(std::string("INSERT INTO Trigger_Catalog (TableName, TableSchema, TriggerName, RowBased, TableBased, "
                           "ServerID, UserSchema, InsertEnabled, UpdateEnabled, DeleteEnabled") +
                   (hasCondition ? ", ColumnCondition" : "") + ") VALUES (?,?,?,?,?,?,?,?,?,?" +
                   (hasCondition ? ",?)" : ")"),
               values);
}

int OracleTriggers::Create(const TableTrigger& trigger) {
    const char kind = trigger.isRowBased ? 'R' : 'T';
    // Arguments for the recording, as 'T1','R',:new.ROWID for a row trigger named T1. A table
    // trigger has no row to name, so a fixed text takes that place.
    const std::string recording =
        QuotedText(trigger.name) + ",'" + kind + "'," + (trigger.isRowBased ? ":new.ROWID" : "'AAAAAAAAAAAAAAAAAA'");
    Texts values{trigger.name,        trigger.schema, trigger.table, recording, std::string(1, trigger.event),
                 std::string(1, kind)};
    // The procedure gets a seventh value only when there is a condition, and six otherwise.
    if (!trigger.rowCondition.empty()) values.push_back(" WHEN(" + trigger.rowCondition + ") ");
    std::optional<int64_t> none;
    return Call("qsp_create_trigger", values, {}, none);
}

// The catalog row of this server goes first, so that the count sees only what other servers still
// hold. The trigger itself is dropped when nobody is left and it was marked ready.
int OracleTriggers::Drop(int64_t server, const TableTrigger& trigger) {
    const Texts values{trigger.table, trigger.schema, trigger.name};
    const std::string where = " FROM Trigger_Catalog WHERE TableName = ? AND TableSchema = ? AND TriggerName = ?";
    std::vector<int64_t> left;
    int code = Run("DELETE" + where + " AND ServerID = " + std::to_string(server), values);
    if (code == 0) code = Numbers("SELECT COUNT(ServerID)" + where, values, left);
    // COUNT without GROUP BY yields one row, on which left[0] relies; the test of code keeps it
    // from being read after a failure.
    if (code == 0 && left[0] == 0 && trigger.isReady) {
        std::optional<int64_t> none;
        code = Call("qsp_drop_trigger", {trigger.name}, {}, none);
    }
    return End(code);
}

// ---- Events

int OracleTriggers::Register(const Registration& registration, int64_t earlier, int64_t& event) {
    std::optional<int64_t> made;
    int code = Call(
        "qsp_register",
        {"", registration.trigger, registration.isRowBased ? "R" : "T", std::to_string(earlier),
         std::to_string(registration.server), std::to_string(registration.watch), std::to_string(registration.card)},
        0, made);
    // Success without an event number counts as a failure, so made has a value when it is read
    // below.
    if (code == 0 && !made) code = DB_EXECUTE_FAILED;
    code = End(code);
    if (code != 0) return code;
    event = *made;
    // 0 stands for no earlier event. An earlier one is signalled only after the new registration
    // has succeeded, so a failure above leaves it in place. If Signal fails, event is already set.
    return earlier != 0 ? Signal(earlier) : 0;
}

// The end flag is looked at only between two calls, so a call under way finishes first. Stopping
// by the flag returns 0 just as an event does; a caller that must know which it was has to check
// the flag.
int OracleTriggers::Wait(int64_t event, const std::atomic<bool>& ends) {
    while (!ends) {
        std::optional<int64_t> status;
        if (const int code = End(Call("qsp_wait_event", {std::to_string(event), ""}, 1, status))) return code;
        // A NULL status is unequal to 0 and leads to another round, as other numbers do.
        if (status == 0) return 0;
    }
    return 0;
}

int OracleTriggers::Signal(int64_t event) {
    std::optional<int64_t> none;
    int code = Call("qsp_signal_event", {std::to_string(event)}, {}, none);
    // The event is removed only once it has been signalled; End gets the code either way.
    if (code == 0) code = Call("qsp_remove_event", {std::to_string(event)}, {}, none);
    return End(code);
}

int OracleTriggers::CloseEarlier(const Registration& registration, int64_t event, bool& hasChanges) {
    const std::string earlier = "TriggerName = ? AND ServerID = ? AND WatchNum = ? AND CardNum = ? AND ID <> ?";
    const Texts values{registration.trigger, std::to_string(registration.server), std::to_string(registration.watch),
                       std::to_string(registration.card), std::to_string(event)};
    std::vector<int64_t> changes;
    // Setting ProcessDate also takes these rows out of the reach of Forget, which deletes only
    // rows where it is NULL. The newest registration is spared by "ID <> ?".
    int code =
        Run("UPDATE Trigger_Registry SET Reprocess = 'T', ProcessDate = LOCALTIMESTAMP WHERE " + earlier, values);
    if (code == 0) {
        code = Numbers(
            "SELECT COUNT(ID) FROM Trigger_Events WHERE ID IN (SELECT ID FROM Trigger_Registry WHERE " + earlier + ")",
            values, changes);
    }
    hasChanges = code == 0 && changes[0] > 0;
    return End(code);
}

int OracleTriggers::TakeRepeated(const Registration& registration, std::vector<int64_t>& events) {
    const std::string repeated =
        " Trigger_Registry WHERE TriggerName = ? AND ServerID = ? AND WatchNum = ? AND CardNum = ? AND Reprocess = 'T'";
    const Texts values{registration.trigger, std::to_string(registration.server), std::to_string(registration.watch),
                       std::to_string(registration.card)};
    int code = Numbers("SELECT ID FROM" + repeated, values, events);
    // Clears the flag by the IDs just read and not by the condition, so that a further row flagged
    // in between is kept for the next time.
    if (code == 0 && !events.empty())
        code = Run("UPDATE Trigger_Registry SET Reprocess = 'F' WHERE ID IN (" + EventList(events) + ")");
    return End(code);
}

int OracleTriggers::Forget(int64_t server, const std::vector<int64_t>& events) {
    const std::string schema = Schema();
    const std::string open = schema + "Trigger_Registry WHERE ProcessDate IS NULL AND ID IN (" + EventList(events) +
                             ") AND ServerID = " + std::to_string(server);
    // Events go before registrations, because the subquery finds them through the rows that the
    // second statement deletes.
    int code = Run("DELETE FROM  " + schema + "Trigger_Events WHERE ID IN ( SELECT ID FROM " + open + ")");
    if (code == 0) code = Run("DELETE FROM  " + open);
    return End(code);
}

// Events to repeat are flagged before the finished ones are deleted, and a failure in flagging
// prevents the deletion.
int OracleTriggers::Settle(std::string_view message, bool isUndone) {
    const auto [done, repeated] = ReadSettledEvents(message, isUndone);
    int code = 0;
    if (!repeated.empty())
        code = Run("UPDATE Trigger_Registry SET Reprocess = 'T' WHERE ID IN (" + EventList(repeated) + ")");
    if (code == 0 && !done.empty()) {
        const std::string sql = "DELETE FROM Trigger_Registry WHERE ID IN (" + EventList(done) + ")";
        connection_.trace.Line("Cleanup stmt: %s.", sql);
        code = Run(sql);
        if (code != 0) {
            connection_.trace.Error(
                "Failed to cleanup trigger-related rows used during selective row processing:\r\n%s", sql);
        }
    }
    // Only for undone work does the code go through End here; otherwise that is left to the
    // caller.
    return isUndone ? End(code) : code;
}

}  // namespace weft::db
