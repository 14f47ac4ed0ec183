// What the databases of other tests never do: refuse to be reached, lose sessions when asked to, take part in global
// transactions, explain their plans.

#include <gtest/gtest.h>

#include <cstring>

#include "adapters/db/framework/load.h"
#include "adapters/db/odbc/driver/odbc_connection.h"
#include "adapters/db/odbc/driver/sql_types.h"
#include "adapters/db/odbc/handles/calls.h"
#include "formats/query_blocks.h"
#include "host/blocks.h"
#include "tests/databases/source_of_card.h"
#include "tests/databases_script/scripted_odbc.h"

namespace weft::db {

const char* const kDatabaseName = "Script";
const int kFreeingNothing = 0;
std::unique_ptr<Connection> NewConnection() {
    return std::make_unique<OdbcConnection>();
}
int ListSources(std::vector<std::string>&) {
    return 0;
}

}  // namespace weft::db

namespace weft::test {
namespace {

using namespace db;

class Driver : public testing::Test {
  protected:
    // The script is one global object, while gtest builds a new fixture for each test. Without
    // this reset, calls and unused failures of one test would reach the next.
    Driver() { script = {}; }
    SourceOfCard source_;
};

// Three further attempts make four connects in all. State and text decide together: 08001 is tried
// again with "nobody there", but not when the text tells of a failed password.
TEST_F(Driver, TriesAgainWhatMayPass) {
    const struct {
        const char *state, *text;
        size_t connects;
    } kCases[] = {{"08001", "nobody there", 4},
                  {"S1000", "busy", 4},
                  {"28000", "who?", 1},
                  {"08001", "password authentication failed", 1}};
    qpiPropertySetInteger(&source_.adapter, QPI_ADAPT_RETRY_ATTEMPTS, 0, 3);
    // Only one failure is scripted, so a second attempt would succeed: DB_CONNECT_FAILED shows
    // that none was made, although three are allowed.
    script.failures["SQLConnect"] = {1, {{"08001", "nobody there"}}};
    EXPECT_EQ(OdbcConnection().Connect(&source_.adapter), DB_CONNECT_FAILED) << "it is switched off";
    qpiPropertySetInteger(&source_.adapter, QPI_ADAPT_RETRY, 0, 1);
    for (const auto& c : kCases) {
        script = {};
        // Nine failures outlast the four attempts, so no case can end in success because the
        // script ran out.
        script.failures["SQLConnect"] = {9, {{c.state, "first"}, {c.state, c.text}}};
        OdbcConnection connection;
        EXPECT_EQ(connection.Connect(&source_.adapter), DB_CONNECT_FAILED);
        EXPECT_EQ(script.Count("SQLConnect"), c.connects) << c.text;
        EXPECT_EQ(connection.lastError, std::string("shop: ") + c.text)
            << "the source, and the last of several reasons";
    }

    script = {};
    OdbcConnection connection;
    ASSERT_EQ(connection.Connect(&source_.adapter), 0);
    // Both states get two failures. With S1T00 the third execution succeeds, hence 3; S1000 is
    // given up after the first, although the same state is tried again when connecting.
    for (const auto& [state, executions] : {std::pair{"S1T00", 3}, {"S1000", 1}}) {
        script.calls.clear();
        script.failures["SQLExecute"] = {2, {{state, "no"}}};
        const auto statement = connection.NewStatement();
        statement->Query("select 1", {});
        EXPECT_EQ(script.Count("SQLExecute"), static_cast<size_t>(executions)) << state;
    }
}

/// Deadlocks, and locks that others keep: ODBC has a state for some, each database numbers for the rest.
TEST_F(Driver, KnowsWhatMaySucceedSoon) {
    // One number can mean different things: 1205 is a conflict with MariaDB and none with Other,
    // where the standard state 40001 has to tell. For PostgreSQL both numbers are 1, so the state
    // decides.
    const struct {
        const char *product, *state;
        int number;
        bool hadConflict;
    } kCases[] = {{"PostgreSQL", "40P01", 1, true}, {"PostgreSQL", "23505", 1, false},
                  {"MariaDB", "S1000", 1205, true}, {"MariaDB", "23000", 1062, false},
                  {"SQLite", "S1000", 5, true},     {"Oracle", "S1000", 60, true},
                  {"Other", "40001", 0, true},      {"Other", "S1000", 1205, false}};
    for (const auto& c : kCases) {
        script = {};
        script.product = c.product;
        OdbcConnection connection;
        ASSERT_EQ(connection.Connect(&source_.adapter), 0);
        // Scripted only after Connect, so that no statement run while connecting can use it up.
        script.failures["SQLExecute"] = {{{c.state, "no", c.number}}};
        connection.NewStatement()->Query("update t set a = 1", {});
        EXPECT_EQ(connection.hadConflict, c.hadConflict) << c.product << c.number;
    }
}

TEST_F(Driver, ALostSessionCannotCommit) {
    OdbcConnection connection;
    ASSERT_EQ(connection.Connect(&source_.adapter), 0);
    script.failures["SQLExecute"] = {{{"S1000", "gone"}}};
    // SQLGetConnectAttr now reports the connection as dead, which tells this failure from that of
    // a mere bad statement.
    script.isLost = true;
    const auto statement = connection.NewStatement();
    EXPECT_EQ(statement->Query("insert", {}), DB_EXECUTE_FAILED);
    script.isLost = false;  // the client opens another one by itself, which knows of nothing
    // End(false) asks for a commit. The new session would grant it and so confirm an insert it
    // never saw, hence the refusal has to come before SQLTransact is called.
    EXPECT_EQ(connection.End(false), DB_COMMIT_FAILED);
    EXPECT_EQ(script.Count("SQLTransact commit"), 0u);
}

/// Clients roll back everything when they fail themselves, and begin anew without a word.
TEST_F(Driver, WithoutItsSavepointATransactionIsAnotherOne) {
    script.product = "PostgreSQL";
    OdbcConnection connection;
    ASSERT_EQ(connection.Connect(&source_.adapter), 0);
    EXPECT_EQ(connection.Savepoint(1, DB_SAVEPOINT_SET), 0);
    script.failures["SQLExecute"] = {{{"3B001", "savepoint does not exist"}}};
    EXPECT_EQ(connection.Savepoint(1, DB_SAVEPOINT_ROLL_BACK), DB_EXECUTE_FAILED);
    EXPECT_EQ(connection.End(false), DB_COMMIT_FAILED);
}

/// Its client calls such a row stored, and none is there.
TEST_F(Driver, MariaDbRefusesWhatItWouldCut) {
    script.driver = "libmaodbc.so";
    OdbcConnection connection;
    ASSERT_EQ(connection.Connect(&source_.adapter), 0);
    // A state that begins with 01 comes back as SQL_SUCCESS_WITH_INFO, a success by the rules of
    // ODBC. Query has to make a failure of it here.
    script.failures["SQLExecute"] = {{{"01000", "Data truncated"}}};
    EXPECT_EQ(connection.NewStatement()->Query("insert", {}), DB_EXECUTE_FAILED);
    EXPECT_EQ(connection.lastError, "Data truncated");
}

/// It counts only the rows that an UPDATE has changed; others are there all the same.
TEST_F(Driver, MariaDbKnowsRowsThatStayAsTheyAre) {
    script.product = "MariaDB";
    script.quote = "`";
    script.rows["SELECT *"] = {{"id", "key"}};
    OdbcConnection connection;
    ASSERT_EQ(connection.Connect(&source_.adapter), 0);

    constexpr char kKey[] = "id";
    // The key names lie directly behind the block, so the memory has to hold both. sizeof kKey is
    // 3, two letters and the closing zero, and nKeys counts that zero too.
    const Block memory(sizeof(QueryBlock) + sizeof kKey);
    auto* block = memory.As<QueryBlock>();
    std::memcpy(block + 1, kKey, sizeof kKey);
    PutNumber(block->nKeys, sizeof kKey);
    const RowLayout layout{.nDelimiter = "1", .nTerminator = "1", .Delimiter = "|", .Terminator = "\n"};
    std::memcpy(block->Layout, &layout, sizeof layout);
    // Only addresses are passed on from here, so the block and the settings have to live until
    // LoadTable has returned.
    DBSETTINGS settings{.lpBlock = block, .dwFlags = DB_UPDATE};
    qpiPropertySetPtr(&source_.adapter, QPI_ADAPT_PRIVATE, 0, &settings);
    qpiPropertySetText(&source_.adapter, DB_TABLE, 0, "\"lines\"", 7);
    QPIOBJ* stream = nullptr;
    qpiPropertyGetObject(&source_.adapter, QPI_ADAPT_INPUT_STREAM, 0, &stream);
    ASSERT_EQ(qpiStreamWrite(stream, "1|a\n", 4), 0);

    // From here an UPDATE reports 0 rows and any other statement 1. The UPDATE alone looks as if
    // the row were missing; the SELECT finds it, and so no INSERT may follow.
    script.changesRows = false;
    EXPECT_EQ(LoadTable(&source_.adapter, connection), 0) << connection.lastError;
    EXPECT_EQ(script.Count("SQLPrepare UPDATE `lines` SET `key`=? WHERE `id`=?"), 1u);
    EXPECT_EQ(script.Count("SQLPrepare SELECT 1 FROM `lines` WHERE `id`=? FOR UPDATE"), 1u);
    EXPECT_EQ(script.Count("SQLPrepare INSERT"), 0u);
}

TEST_F(Driver, TakesPartInGlobalTransactions) {
    using Kind = GlobalTransactions;
    // Enlisted needs manager 2 and Coordinated manager 1; the other pairs are refused before any
    // recorded call. Order matters: Enlisted passes its context to an open connection, Coordinated
    // sets its attributes before SQLConnect. The blank after "shop" stands before an empty user
    // name.
    const struct {
        Kind kind;
        int manager, result;
        const char* calls;
    } kCases[] = {
        {Kind::Enlisted, 2, 0, "SQLConnect shop , SQLSetConnectAttr 1207 7"},
        {Kind::Enlisted, 1, DB_NO_GLOBAL_TRANSACTION, ""},
        {Kind::Coordinated, 1, 0,
         "SQLSetConnectAttr 102 0, SQLSetConnectAttr 1255 2, SQLSetConnectAttr 1256 2, SQLConnect shop "},
        {Kind::Coordinated, 2, DB_NO_GLOBAL_TRANSACTION, ""},
        {Kind::None, 2, DB_NO_GLOBAL_TRANSACTION, ""},
    };
    qpiPropertySetInteger(&source_.adapter, QPI_ADAPT_GLOBAL_TX, 0, 1);
    qpiPropertySetPtr(&source_.map, QPI_MAP_GTX_CONTEXT, 0, reinterpret_cast<void*>(7));
    for (const auto& c : kCases) {
        script = {};
        qpiPropertySetInteger(&source_.map, QPI_MAP_GTX_MANAGER, 0, c.manager);
        OdbcConnection connection({.global = c.kind});
        EXPECT_EQ(connection.Connect(&source_.adapter), c.result);
        std::string calls;
        for (const std::string& call : script.calls) calls.append(calls.empty() ? "" : ", ").append(call);
        EXPECT_EQ(calls, c.calls);
    }
    // Some drivers answer to attributes that they do not know with "changed to something else".
    script = {};
    // 01S02 also arrives as SQL_SUCCESS_WITH_INFO. Connect may not be content with that, as the
    // connection would then stay outside the global transaction.
    script.failures["SQLSetConnectAttr"] = {{{"01S02", "option value changed"}}};
    qpiPropertySetInteger(&source_.map, QPI_MAP_GTX_MANAGER, 0, 2);
    OdbcConnection connection;
    EXPECT_EQ(connection.Connect(&source_.adapter), DB_CONNECT_FAILED);
}

TEST_F(Driver, KnowsWhatItsDatabasesAddToOdbc) {
    OdbcConnection waiting({.afterConnect = "SET LOCK MODE TO WAIT 30"});
    // It meets the afterConnect statement, the first to be executed. Connect has to go on and
    // leave no error text behind.
    script.failures["SQLExecute"] = {{{"42000", "what?"}}};
    EXPECT_EQ(waiting.Connect(&source_.adapter), 0) << "it is only a wish";
    EXPECT_EQ(script.Count("SQLPrepare SET LOCK MODE TO WAIT 30"), 1u);
    EXPECT_EQ(waiting.lastError, "");

    script = {};
    // Each row is a table and its owner. "ANNA" with or without trailing blanks equals the user
    // "anna", so ORDERS stands without owner and appears once for its two rows, while ITEMS keeps
    // BOB in front.
    script.rows["explain_object"] = {{"ORDERS", "ANNA    "}, {"ITEMS", "BOB"}, {"ORDERS", "ANNA"}};
    OdbcConnection explaining({.explainsTables = true});
    ASSERT_EQ(explaining.Connect(&source_.adapter), 0);
    std::vector<std::string> names;
    EXPECT_EQ(explaining.TablesOf("delete from orders", "anna", names), 0);
    EXPECT_EQ(names, (std::vector<std::string>{"ORDERS", "BOB.ITEMS"}));
    EXPECT_EQ(script.Count("SQLPrepare explain plan set querytag = 'Stillmere' for delete from orders"), 1u);
    // Count compares beginnings, so the explained statement, which has this text further on, does
    // not match.
    EXPECT_EQ(script.Count("SQLPrepare delete from orders"), 0u) << "looking is not running";

    EXPECT_EQ(DataSources(), (std::vector<std::string>{"shop", "lock"}));
    // The argument leaves sources out by their driver, whatever the case of its letters: "lock"
    // goes and "shop" stays.
    EXPECT_EQ(DataSources("ferrolite"), (std::vector<std::string>{"shop"}));
    EXPECT_STREQ(TypeName(-98), "<unknown>");
    EXPECT_STREQ(TypeName(-98, true), "BLOB");

    SQL_INTERVAL_STRUCT interval{};
    interval.interval_type = SQL_IS_DAY_TO_SECOND;
    interval.interval_sign = SQL_TRUE;
    // One day, 2 hours, 3 minutes, 4 seconds and no fraction. The sign is written once in front,
    // numbers get no leading zeros, and a fraction of 0 is dropped.
    interval.intval.day_second = {1, 2, 3, 4, 0};
    EXPECT_EQ(IntervalText(&interval), "-1 2:3:4");
}

}  // namespace
}  // namespace weft::test
