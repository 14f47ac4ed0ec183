// What designers ask of a database.

#include "tests/databases/asked_library.h"
#include "tests/databases/database_shop.h"

namespace weft::test {
namespace {

// Fixture for calling an adapter library by the names of its entries. Connect picks the server,
// loads the library and opens a connection; a test then fetches each entry with Call and hands it
// `connection_`. Lists come back as linked structures, which Names and Columns turn into one text
// that is easy to compare.
class Designers : public DatabaseShop {
  protected:
    // Has to run first in a test, as the other members rest on `library_`. Its ASSERT ends Connect
    // alone, not the test, so after a failure `connection_` is still null.
    void Connect(Server server, const std::string& name) {
        Use(server);
        library_.emplace(name);
        if (server == Server::Sqlite) {
            // ODBC remembers for a while where a data source of the same name was.
            Write("odbc.ini", "[lite]\nDriver=SQLite3\nDatabase=" + Path("shop.db") + "\nTimeout=2000\n");
            // Without this the library would keep the source it was set up with; only SQLite needs
            // a name that no other test has used.
            library_->Set(DB_SOURCE, "lite");
        }
        ASSERT_EQ(library_->Connect(), 0);
        connection_ = library_->connection;
    }
    // Function is a function type, mostly taken with decltype from the declaration, so the
    // arguments are checked by the compiler. The entry's name is a separate text: nothing but care
    // keeps the two alike.
    template <class Function>
    Function* Call(const std::string& entry) const {
        return library_->Call<Function>(entry);
    }
    static std::string Names(DBNAME* list) { return AskedLibrary::Names(list); }
    static std::string Columns(DBCOLUMN* list) { return AskedLibrary::Columns(list); }

    std::optional<AskedLibrary> library_;
    // Borrowed from `library_`, and null until Connect has succeeded.
    DBCONN* connection_ = nullptr;
};

TEST_F(Designers, AskPostgres) {
    Connect(Server::Postgres, "odbcadapter");
    // One of each thing the lists must tell apart: a table, a view, a table in a second schema and
    // a function, with a column whose name holds a blank.
    Sql("create table orders (id serial, name varchar(40) not null, price numeric(10,2), \"odd name\" date, weight "
        "real); "
        "create view names as select name from orders; create schema other; create table other.far (id integer); "
        "create function twice(n integer) returns integer language sql as 'select 2 * n'");
    const auto tables = Call<decltype(DBS_BuildTableList)>("DBS_BuildTableList");
    // The schema is found in either case: "PUBLIC" here and "public" below mean the same one.
    EXPECT_EQ(Names(tables(connection_, "PUBLIC", DB_LIST_TABLES)), "orders");
    EXPECT_EQ(Names(tables(connection_, "public", DB_LIST_VIEWS)), "names");
    EXPECT_EQ(Names(tables(connection_, "other", DB_LIST_TABLES)), "far");
    // With all owners asked for, names carry their schema, and there may be other tables beside
    // these. The blanks around list and name make sure that a whole entry matches.
    EXPECT_NE((" " + Names(tables(connection_, "", DB_LIST_TABLES | DB_LIST_ALL_OWNERS)) + " ").find(" other.far "),
              std::string::npos);
    EXPECT_EQ(Names(Call<decltype(DBS_BuildProcedureList)>("DBS_BuildProcedureList")(connection_, "public", 0)),
              "twice");

    // Lengths are those of the values as text: 11 for an integer such as -2147483648, 12 for
    // numeric(10,2) with its ten digits, sign and point. The column with a blank in its name is
    // given a made-up one, Expr1000.
    EXPECT_EQ(
        Columns(Call<decltype(DBS_DescribeTable)>("DBS_DescribeTable")(connection_, "public.orders", "", nullptr, 0)),
        "id 1 11 filled own, name 3 40 filled, price 8 12, Expr1000 0 10, weight 4 24");
    char* message = nullptr;
    const auto query = Call<decltype(DBS_DescribeQuery)>("DBS_DescribeQuery");
    // Packed, price takes 6 bytes instead of 12 characters: ten digits and a sign are eleven half
    // bytes, rounded up.
    EXPECT_EQ(
        Columns(query(connection_, "select count(*), price from orders group by price", &message, DB_DESCRIBE_PACKED)),
        "count 1 20 own, price 8 6");
    // A query that fails gives no list but a message, which then belongs to the caller.
    EXPECT_EQ(query(connection_, "select nothing", &message, 0), nullptr);
    EXPECT_NE(std::string(message).find("nothing"), std::string::npos) << message;
    // Freed and set to null in one step, so the next call cannot meet a pointer to memory that is
    // gone.
    BlockFree(std::exchange(message, nullptr));

    const auto procedure = Call<decltype(DBS_DescribeProcedure)>("DBS_DescribeProcedure");
    int32_t returnsValue = 0;
    EXPECT_EQ(Columns(procedure(connection_, "twice", nullptr, DB_COLUMN_IN | DB_COLUMN_RETURN, 0, &returnsValue)),
              "RETURN_VALUE 1 11 result, n 1 11");
    EXPECT_EQ(returnsValue, 1);
    const auto call = Call<decltype(DescribeProcCall)>("DescribeProcCall");
    // Only what the call leaves open is described: "?=" asks for the result, and the 7 is already
    // a value, so n is missing. In the next two calls n is open, once by "?" and once because no
    // arguments are given.
    EXPECT_EQ(Columns(call(connection_, "CALL ?= twice(7)", 0)), "RETURN_VALUE 1 11 result");
    EXPECT_EQ(Columns(call(connection_, "CALL twice(?)", 0)), "n 1 11");
    EXPECT_EQ(Columns(call(connection_, "CALL twice", 0)), "n 1 11");
    EXPECT_EQ(procedure(connection_, "nowhere", &message, DB_COLUMN_IN | DB_COLUMN_RETURN, 0, nullptr), nullptr);
    EXPECT_STREQ(message, "The stored procedure/function nowhere does not exist");
    BlockFree(std::exchange(message, nullptr));

    // Nothing is run, and nothing stays locked.
    Sql("insert into orders (name) values ('a')");
    char* read = nullptr;
    // Run for real, this statement would delete the row just inserted; the count below still finds
    // it.
    EXPECT_EQ(Call<decltype(DBS_GetTablesForStmt)>("DBS_GetTablesForStmt")(
                  connection_, "public", "delete from orders returning orders.id", &read),
              0);
    EXPECT_STREQ(read, "orders");
    BlockFree(read);
    EXPECT_EQ(Sql("select count(*) from orders"), "1\n");
    // If the connection still held a lock on the table, the drop would fail after a second instead
    // of hanging for good.
    EXPECT_EQ(Sql("set lock_timeout = 1000; drop view names; drop table orders"), "");
    const auto test = Call<decltype(DBS_TestConnection)>("DBS_TestConnection");
    EXPECT_EQ(test(connection_), 0);
    // Ends the adapter's session from outside, so the second test of the same connection has to
    // notice that nobody answers.
    Sql("select pg_terminate_backend(pid) from pg_stat_activity where pid <> pg_backend_pid()");
    EXPECT_EQ(test(connection_), -13);
}

TEST_F(Designers, AskSqlite) {
    Connect(Server::Sqlite, "ferroliteadapter");
    Sql("create table orders (id integer primary key, name varchar(40), price numeric(10,2), day date, photo blob)");
    EXPECT_EQ(Names(Call<decltype(DBS_BuildTableList)>("DBS_BuildTableList")(connection_, "", DB_LIST_TABLES)),
              "orders");
    // The same numeric(10,2) is 5 24 here and 8 12 in Postgres. The day is told as type 12 because
    // dates are asked for; AskPostgres does not ask, and gets 0 for its date.
    EXPECT_EQ(Columns(Call<decltype(DBS_DescribeTable)>("DBS_DescribeTable")(connection_, "orders", "[", nullptr,
                                                                             DB_DESCRIBE_DATES)),
              "id 1 11, name 3 40, price 5 24, day 12 10, photo 7 255");
    EXPECT_EQ(Sql("drop table orders"), "") << "a lock was left";
    DBNAME* sources = nullptr;
    int32_t count = 0;
    EXPECT_EQ(Call<decltype(DBS_BuildDSourceList)>("DBS_BuildDSourceList")(&sources, &count), 0);
    EXPECT_EQ(Names(sources), "lite");
    EXPECT_EQ(Call<int32_t(void*)>("DBS_WaitForTrigger")(nullptr), -1108);
}

/// Who opens a transaction ends it, whichever adapter he has at hand.
TEST_F(Designers, ShareConnections) {
    Connect(Server::Postgres, "odbcadapter");
    Sql("create table orders (id integer)");
    DBCONN *list = nullptr, *first = nullptr, *second = nullptr;
    // Begins as 1, so the 0 expected after the first call proves that the call has set it.
    int32_t isReused = 1;
    const auto get = Call<decltype(GetDatabaseConnection)>("GetDatabaseConnection");
    QPIOBJ* adapter = &library_->source.adapter;
    ASSERT_EQ(get(&list, adapter, &first, nullptr, &isReused), 0);
    EXPECT_EQ(isReused, 0);
    // The same list and the same settings lead to the connection that is open already, so `first`
    // and `second` are one and must be freed once.
    ASSERT_EQ(get(&list, adapter, &second, nullptr, &isReused), 0);
    EXPECT_EQ(isReused, 1);
    EXPECT_EQ(first, second);

    library_->Set(DB_STATEMENT, "insert into orders values (1)");
    const auto execute = Call<decltype(ExecuteSQL)>("ExecuteSQL");
    const auto close = Call<decltype(DBS_CloseTransaction)>("DBS_CloseTransaction");
    int32_t isOpen = 0;
    // The insert leaves its transaction open and says so in `isOpen`; nothing is kept until
    // somebody closes it.
    EXPECT_GE(execute(adapter, first, &isOpen), 0);
    EXPECT_EQ(isOpen, 1);
    // With zeros the row is kept and the connection goes on working: Sql, which looks from another
    // session, finds it.
    EXPECT_EQ(close(nullptr, first, 0, 0), 0);
    const auto test = Call<decltype(DBS_TestConnection)>("DBS_TestConnection");
    EXPECT_EQ(test(first), 0);
    EXPECT_EQ(test(nullptr), -13);
    EXPECT_EQ(Sql("select * from orders"), "1\n");
    EXPECT_GE(execute(adapter, first, &isOpen), 0);
    // With ones the second insert is undone, so the table still has one row, and the session ends.
    // Closing again is no error.
    EXPECT_EQ(close(nullptr, first, 1, 1), 0);
    EXPECT_EQ(close(nullptr, first, 1, 1), 0) << "the session is closed already";
    EXPECT_EQ(Sql("select * from orders"), "1\n");
    EXPECT_EQ(Call<decltype(DBS_FreeConnection)>("DBS_FreeConnection")(first), 0);
    // Freeing the last connection also takes it out of the caller's list, whose head becomes null.
    EXPECT_EQ(list, nullptr);
}

}  // namespace
}  // namespace weft::test
