/*
 * Runs a session with a Sybase server in which a transaction is open from the end of Connect on;
 * End commits or rolls back and begins the next at once. Its own commands go through Run, which
 * frees the line first, so that an open query takes its remaining rows into memory. After a
 * failure Report fetches the client's words and asks whether the transaction still exists; if it
 * does not, IsAlive is false until a rollback begins a new one. Procedures that load rows are made
 * over a second session, opened on first need, and are reused by their texts until the destructor
 * drops them.
 */
#include "adapters/db/sybase/sybase_connection.h"

#include <algorithm>
#include <utility>

#include "adapters/db/framework/properties.h"
#include "adapters/db/framework/sql_names.h"
#include "adapters/db/framework/sql_tokens.h"
#include "adapters/db/sybase/sql_texts.h"
#include "adapters/db/sybase/sybase_statement.h"
#include "adapters/db/sybase/sybase_types.h"
#include "host/clock.h"
#include "host/process.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "host/threads.h"

namespace weft::db {
namespace {

// Also what OpenSecond answers when there is no usable session to make procedures in.
constexpr int kNotBegun = -1072;

// A failed command, a result without rows and a null all give 0, so callers need a meaning for 0
// that fits a failure too.
int NumberOf(const SybaseReply& reply) {
    const bool isThere = !reply.rows.empty() && !reply.rows[0].empty() && !reply.rows[0][0].isNull;
    return isThere ? atoi(reply.rows[0][0].text.c_str()) : 0;
}

std::string UseText(const std::string& database) {
    return "use " + SqlNamePart(database, "", "[");
}

std::string FirstText(const SybaseReply& reply) {
    return reply.rows.empty() || reply.rows[0].empty() ? std::string() : reply.rows[0][0].text;
}

}  // namespace

// The reader is replaced before KeepRest runs. A statement that asks for the line again is not
// told to keep its rest: its old rows are given up by the new command. Another statement's rows
// are read into memory here, which can take long for a large result.
int SybaseLine::Free(SybaseStatement* next) {
    SybaseStatement* before = std::exchange(reader, next);
    return before && before != next ? before->KeepRest() : 0;
}

// The plain names suffice for the drops, because OpenSecond left that session in the database that
// holds the procedures. The map has entries only after second_ was opened. Statements share line_
// and may outlive the connection, so the client must let go of trace and stops before these are
// destroyed.
SybaseConnection::~SybaseConnection() {
    for (const auto& [text, name] : procedures_) second_->Run("drop proc " + name);
    line_->client.Mute();
}

// Number and words are read first, since the command in IsInTransaction would replace them. When
// there are no words, lastError keeps what the caller put there, as Connect does before it calls
// this.
int SybaseConnection::Report(int code) {
    constexpr int kConflicts[] = {1205, 12205};  // a deadlock, a lock that others keep
    hadConflict = std::ranges::find(kConflicts, line_->client.WhyNumber()) != std::end(kConflicts);
    std::string why = line_->client.Why();
    if (why.empty() && !line_->client.IsAlive()) why = "The connection to the server is lost.";  // not always told
    if (stops.hasTimedOut) why = "The server has not answered in time.";
    if (!why.empty()) lastError = std::move(why);
    // A server can roll back by itself and leave the session usable. Without this check, later
    // rows would go in outside of a transaction and a commit would seem to succeed.
    if (hasBegun_ && line_->client.IsAlive() && !IsInTransaction()) hasLostTransaction_ = true;
    return code;
}

// Must not be used while a statement's rows are to stay on the wire: freeing the line moves them
// into memory.
SybaseReply SybaseConnection::Run(const std::string& sql) {
    SybaseReply reply;
    reply.code = line_->Free();
    if (reply.code == 0) reply = line_->client.Run(sql);
    return reply;
}

// ---- Sessions

int SybaseConnection::Connect(QPIOBJ* adapter) {
    login_ = {TextOf(adapter, DB_SERVER), TextOf(adapter, DB_USER), TextOf(adapter, DB_PASSWORD)};
    if (login_.server.empty()) login_.server = TextOf(adapter, DB_SOURCE);
    login_.time = std::chrono::seconds(IntegerOf(adapter, DB_LOGIN_TIME));
    stops.server = login_.server;
    // The same attempts and interval serve the login and, through MayRetry, statements that fail
    // later. Negative settings count as 0.
    if (IntegerOf(adapter, QPI_ADAPT_RETRY) != 0) {
        login_.attempts = std::max(IntegerOf(adapter, QPI_ADAPT_RETRY_ATTEMPTS), 0);
        login_.interval = std::chrono::seconds(std::max(IntegerOf(adapter, QPI_ADAPT_RETRY_INTERVAL), 0));
    }
    // Refused before a session is opened, so there is nothing to undo.
    if (IntegerOf(adapter, QPI_ADAPT_GLOBAL_TX) != 0) {
        lastError = kNoPartInGlobal;
        return DB_NO_GLOBAL_TRANSACTION;
    }
    if (const int code = line_->client.Connect(login_)) {
        // Stands as the reason only if the client has no words of its own; Report replaces it
        // otherwise.
        lastError = "Sybase Server connect failed.";
        trace.Error("%s", lastError);
        return Report(code);
    }
    // The order matters: user_id() in FindUserKind answers for the current database, so that must
    // be chosen first, and both come before the transaction begins.
    Choose(TextOf(adapter, DB_DATABASE));
    FindUserKind(login_.user);
    if (const int code = Begin()) return code;
    trace.Line("Connection to Sybase DB Server has been established.");
    TraceServer();
    lastError.clear();
    return 0;
}

/// What cannot be chosen leaves the session where its login begins. But no row is loaded there: tables are named with
/// the database that was wanted.
void SybaseConnection::Choose(const std::string& database) {
    const bool isChosen = database.empty() || Run(UseText(database)).code == 0;
    if (!isChosen) {
        trace.Line("Failed to change database to %s", database);
        trace.Line("Warning: failed to set the database to %s for user %s", database, login_.user);
        trace.Line("User has not been added to this DB or DB has no guest account");
    } else if (!database.empty()) {
        trace.Line("Changed database to %s", database);
    }
    // Asking the server gives the real name also when none was wanted and the login's default
    // applies. NewStatement and ListDatabases return to this database, and LoadedTable puts it
    // before table names.
    database_ = isChosen ? FirstText(Run("select db_name()")) : database;
}

// The kind decides whose objects List shows. When the query fails, NumberOf gives 0 and the user
// counts as Other, who sees just what belongs to the name itself.
void SybaseConnection::FindUserKind(const std::string& user) {
    enum UserId : int { kOwner = 1, kGuest = 2 };
    const SybaseReply id = Run("select user_id() id");
    if (id.code != 0) trace.Line("Warning: failed to determine user type/priviledge for user %s.", user);
    userKind_ = NumberOf(id) == kOwner ? UserKind::Owner : NumberOf(id) == kGuest ? UserKind::Guest : UserKind::Other;
    if (userKind_ != UserKind::Owner) return;
    // Number 1 is also what an administrator has in a database, so an owner is looked up once more
    // among the logins with role 0. A row found there makes List drop its limit on owners; a
    // failed query leaves the user an Owner.
    const SybaseReply roles =
        Run("select r.srid, l.name from master..syslogins l, master..sysloginroles r where l.suid = r.suid and "
            "r.srid = 0 and l.name = " +
            QuotedText(user));
    if (!roles.rows.empty()) userKind_ = UserKind::Administrator;
}

void SybaseConnection::TraceServer() {
    trace.Line("Servername/alias:->%s", line_->client.ServerName());
    trace.Line("Database Version/Type:->%s", FirstText(Run("select @@version szName")));
    trace.Line("Client Library/environment:->%s", line_->client.Version());
    trace.Line("Negotiated network packet size:->%d", line_->client.PacketSize());
}

// After a lost transaction this is false without asking the server, because IsAlive looks at
// hasLostTransaction_ too.
bool SybaseConnection::Answers() {
    return IsAlive() && Run("SELECT 1").code == 0;
}

// The mark of a lost transaction is cleared first, as a new one starts here. If that fails,
// hasBegun_ is false and Report does not look for a transaction.
int SybaseConnection::Begin() {
    hasLostTransaction_ = false;
    hasBegun_ = Run("BEGIN TRANSACTION").code == 0;
    if (!hasBegun_) {
        trace.Line("Failed to start a transaction.");
        return Report(kNotBegun);
    }
    trace.Line("A transaction was started.");
    return 0;
}

// If the question itself fails, the answer is no, so a caller treats the transaction as gone.
bool SybaseConnection::IsInTransaction() {
    return NumberOf(Run("select @@trancount")) > 0;
}

int SybaseConnection::End(bool rollBack) {
    // A server rolls back what a broken session left open, so a rollback has nothing more to do,
    // while a commit has failed.
    if (!line_->client.IsAlive()) return rollBack ? 0 : DB_COMMIT_FAILED;
    // Rows loaded before the loss are gone, so a commit must fail even though the session works.
    // The mark stays until a rollback comes, which then just begins anew.
    if (hasLostTransaction_) return rollBack ? Begin() : static_cast<int>(DB_COMMIT_FAILED);
    const SybaseReply reply = Run(rollBack ? "rollback transaction" : "commit work");
    // A server that gave the transaction up has rolled it back.
    const bool isDone = reply.code == 0 || (rollBack && !IsInTransaction());
    // The code is not needed here, but the words are, and the check of the transaction: if a
    // failed commit left none, the next rollback takes the short way above.
    if (!isDone) Report(0);
    trace.Line(rollBack
                   ? (isDone ? "The Transaction rollback was successful." : "Rolling back the transaction failed.")
                   : (isDone ? "The transaction was successfully committed." : "Committing the transaction failed."));
    // After a failure the old transaction may still be open. Beginning another inside it would
    // only raise @@trancount, and one commit would no longer end it.
    const int begun = isDone ? Begin() : 0;
    return isDone ? begun : rollBack ? DB_ROLLBACK_FAILED : DB_COMMIT_FAILED;
}

// With 2 attempts in the login, attempts 0 and 1 may be followed by another, which makes three
// runs at most. A deadlock's victim is not tried again: its transaction is gone, and a repeat
// would load this row without those before it.
bool SybaseConnection::MayRetry(int attempt) {
    if (attempt >= login_.attempts || !IsAlive() || !IsInTransaction()) return false;
    if (!WaitToRetry(login_.interval, lastError)) return false;
    trace.Line("Will retry execute operation.");
    return true;
}

std::unique_ptr<Statement> SybaseConnection::NewStatement() {
    // Going back is put off until here, so that a query still being read is not disturbed by the
    // statement that it may have come from.
    if (std::exchange(mayHaveLeft_, false)) Run(UseText(database_));
    return std::make_unique<SybaseStatement>(*this, line_);
}

// ---- Procedures that load rows

int SybaseConnection::OpenSecond() {
    // Stays local until all has worked. After a failure second_ is still empty, and the next call
    // of ProcedureFor tries again.
    auto client = std::make_unique<SybaseClient>(trace, stops);
    if (client->Connect(login_) != 0) {
        trace.Line("Sybase Server secondary connect for create stored proc failed.");
        lastError = client->Why();
        return kNotBegun;
    }
    std::optional<std::string> database = GetVariable("VRX_TEMPDB");
    if (!database) database = GetVariable("QUIL_TEMPDB");
    if (database) {
        trace.Line("Found environment variable VRX_TEMPDB=%s. Will create temporary stored procs in %s", *database,
                   *database);
    } else {
        trace.Line("Environment variable VRX_TEMPDB not set. Will create temporary stored procs in tempdb");
    }
    temporary_ = database.value_or("tempdb");
    // tempdb stands in only when neither variable is there. An empty name is a failure, not a
    // reason to fall back.
    if (temporary_.empty() || client->Run(UseText(temporary_)).code != 0) {
        trace.Line("Failed to set the database to %s.", temporary_);
        lastError = client->Why();
        return kNotBegun;
    }
    second_ = std::move(client);
    return 0;
}

int SybaseConnection::ProcedureFor(const std::string& parameters, const std::string& sql, char kind,
                                   std::string& name) {
    // The count must be taken directly after the statement, since the next one resets it. Three
    // changed rows make the procedure return 3; with none it runs to its end and the status is 0.
    // RunProcedure takes that status for the number of rows.
    const std::string text = parameters + " as declare @retcode int " + sql +
                             " select @retcode = @@rowcount if( @retcode > 0 )return @retcode";
    // The text holds the parameters with their types, so the same statement with other types gets
    // a procedure of its own.
    auto known = procedures_.find(text);
    if (known == procedures_.end()) {
        if (!second_) {
            if (const int code = OpenSecond()) return code;
        }
        // Kind, time, the low half of this object's address and the number of procedures so far
        // make the name. The third one for an insert at 14:05:09, with 0012AB40 from the address,
        // is M_i1405090012AB4002.
        const CalendarTime now = LocalNow();
        const std::string made =
            FormatTemplate("M_%s%02d%02d%02d%08X%02d", std::string(1, kind), now.hour, now.minute, now.second,
                           static_cast<uint32_t>(reinterpret_cast<uintptr_t>(this)), procedures_.size());
        trace.Line("The statement to be executed is: create proc %s %s", made, text);
        if (second_->Run("create proc " + made + " " + text).code != 0) {
            trace.Error("Failed to create stored procedure.");
            lastError = second_->Why();
            return DB_EXECUTE_FAILED;
        }
        trace.Line("Created stored procedure successfully");
        known = procedures_.emplace(text, made).first;
    }
    // The caller's session is in another database than the procedure, so the name must carry its
    // database.
    name = temporary_ + ".." + known->second;
    return 0;
}

// With D for the quoted database, orders becomes D..orders and dbo.orders becomes D.dbo.orders.
// Three parts stay as they are.
std::string SybaseConnection::LoadedTable(const std::string& quotedName) const {
    const size_t parts = NameParts(quotedName).size();
    const std::string database = SqlNamePart(database_, "", "[");
    return parts == 1 ? database + ".." + quotedName : parts == 2 ? database + "." + quotedName : quotedName;
}

// ---- What there is

int SybaseConnection::List(const std::string& condition, const TableFilter& filter, std::vector<std::string>& names) {
    // An administrator, or a filter for everybody's objects, gets no limit on owners. An owner
    // sees what belongs to dbo and to the user or the schema asked for.
    std::string owners = "and so.uid = su.uid";
    const std::string user = QuotedText(filter.schema.empty() ? login_.user : filter.schema);
    if (!filter.isEverybodys && userKind_ == UserKind::Guest) owners += " AND (su.name = 'guest')";
    if (!filter.isEverybodys && userKind_ == UserKind::Owner)
        owners += " AND (su.name = 'dbo' OR su.name = " + user + ")";
    if (!filter.isEverybodys && userKind_ == UserKind::Other) owners += " AND (su.name = " + user + ")";
    const SybaseReply reply =
        Run("select so.name, su.name from sysobjects so, sysusers su where " + condition + " " + owners);
    if (reply.code != 0) return Report(DB_DESCRIBE_FAILED);
    for (const Row& row : reply.rows) {
        const bool hasOwner = filter.isEverybodys && !row[1].text.empty();
        names.push_back(hasOwner ? row[1].text + "." + row[0].text : row[0].text);
    }
    return 0;
}

int SybaseConnection::ListTables(const TableFilter& filter, std::vector<std::string>& names) {
    if (!filter.hasTables && !filter.hasViews) return 0;
    // The brackets matter: List appends its limits with "and", which binds tighter than "or".
    // Without them, tables would come back past the join and the limit on owners.
    const char* types = !filter.hasViews ? "(type='U')" : filter.hasTables ? "(type='U' OR type='V')" : "type='V'";
    return List(types, filter, names);
}

int SybaseConnection::ListProcedures(const TableFilter& filter, std::vector<std::string>& names) {
    return List("type = 'P'", filter, names);
}

int SybaseConnection::ListDatabases(std::vector<std::string>& names) {
    constexpr int kNoDatabase = -1026;
    const SybaseReply reply = Run("select name from master.dbo.sysdatabases");
    if (reply.code != 0) return Report(reply.code);
    // Trying "use" is the test of whether the user may enter a database. It moves the session each
    // time, hence the way back to database_ after the loop.
    for (const Row& row : reply.rows) {
        if (Run(UseText(row[0].text)).code == 0) names.push_back(row[0].text);
    }
    Run(UseText(database_));
    return names.empty() ? kNoDatabase : 0;
}

// For the owner ann, ann.orders becomes orders and bob.orders stays. A table that is itself called
// ann, without an owner, stays too, as nothing would be left of it.
int SybaseConnection::TablesOf(const std::string& sql, const std::string& owner, std::vector<std::string>& names) {
    for (const std::string& table : TablesIn(sql)) {
        const bool isOwners = !owner.empty() && EqualFolded(table.substr(0, table.find('.')), owner);
        names.push_back(isOwners && table.size() > owner.size() ? table.substr(owner.size() + 1) : table);
    }
    return 0;
}

int SybaseConnection::DescribeObject(const std::string& name, bool isProcedure, std::vector<Column>& columns) {
    const std::vector<std::string> parts = NameParts(name);
    constexpr size_t kWithDatabase = 3;
    std::string plain;
    // Empty parts keep their dots, so that shop..orders comes out whole; object_id needs both.
    for (const std::string& part : parts) plain += (plain.empty() && &part == &parts[0] ? "" : ".") + part;
    const std::string catalog =
        parts.size() == kWithDatabase && !parts[0].empty() ? SqlNamePart(parts[0], "", "[") + ".." : "";
    trace.Line(isProcedure ? "Procedure name is %s" : "Table name is %s", plain);
    // Tables get a constant 0 in the last place, so that the places below hold for both kinds. An
    // unknown object gives no rows and no failure; DescribeProcedure looks into that itself.
    const SybaseReply reply = Run("select c.name, c.type, c.length, c.prec, c.scale, c.status, c.usertype, t.name, " +
                                  std::string(isProcedure ? "c.status2" : "0") + " from " + catalog + "syscolumns c, " +
                                  catalog + "systypes t where c.id = object_id(" + QuotedText(plain) +
                                  ") and t.usertype = c.usertype order by c.colid");
    if (reply.code != 0) return Report(DB_DESCRIBE_FAILED);
    enum Place : size_t { kName, kType, kLength, kPrecision, kScale, kStatus, kUserType, kTypeName, kPassing };
    enum Bits : int { kNullable = 0x8, kIdentity = 0x80, kOutput = 0x6 };
    constexpr int kFirstOfUsers = 100;
    for (const Row& row : reply.rows) {
        const auto number = [&](Place place) { return atoi(row[place].text.c_str()); };
        int type = number(kUserType);
        // A type that users defined is traced back to its base by storage type and length.
        if (type > kFirstOfUsers) type = UserTypeOfBase(number(kType), number(kLength));
        Column column;
        column.name = row[kName].text;
        SetSybaseType(column, type, number(kLength), number(kPrecision), number(kScale), row[kTypeName].text);
        column.isNullable = isProcedure || (number(kStatus) & kNullable) != 0;
        column.isCounter = !isProcedure && (number(kStatus) & kIdentity) != 0;
        // Adds to what SetSybaseType may have set already and must not clear it.
        column.isOwn |= column.isCounter;
        if (isProcedure && (number(kPassing) & kOutput) != 0) column.passing = Passing::InOut;
        columns.push_back(std::move(column));
    }
    trace.Line("Fetched %d row(s) of column/parameter list info", reply.rows.size());
    trace.Line("The %s are of the following types:", isProcedure ? "parameters" : "columns");
    for (size_t i = 0; i < columns.size(); ++i) {
        trace.Line("  %s %d (%s) is %s,%s.", isProcedure ? "Parameter" : "Column", i + 1, columns[i].name,
                   TypeDescription(columns[i]),
                   columns[i].isOwn        ? " IDENTITY/non-updatable"
                   : columns[i].isNullable ? " NULLable"
                                           : " NOT NULL");
    }
    return 0;
}

int SybaseConnection::DescribeTable(const std::string& quotedName, std::vector<Column>& columns) {
    return DescribeObject(quotedName, false, columns);
}

/// Every procedure returns a number, also one that has no parameters.
int SybaseConnection::DescribeProcedure(const std::string& name, std::vector<Column>& parameters) {
    constexpr int kInt = 7;
    // The return value has to be first: SybaseStatement::Call looks for it at place 0 and shifts
    // the others by one.
    Column& status = parameters.emplace_back();
    status.name = "RETURN_VALUE";
    status.passing = Passing::Return;
    SetSybaseType(status, kInt, sizeof(int32_t), 0, 0, "");
    if (const int code = DescribeObject(name, true, parameters)) return code;
    // With the return value alone, the procedure either has no parameters or does not exist. An
    // empty object_id tells which; then the list is emptied, and the answer is 0 in both cases.
    if (parameters.size() > 1) return 0;
    lastError = kNoParameters;
    if (FirstText(Run("select object_id(" + QuotedText(name) + ")")).empty()) {
        parameters.clear();
        TellMissingProcedure(name);
    }
    return 0;
}

}  // namespace weft::db
