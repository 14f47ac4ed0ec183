// What the driver says of a server, and of one that goes.

#include "adapters/db/sybase/sybase_connection.h"
#include "tests/databases/asked_library.h"
#include "tests/databases_sybase/sybase_shop.h"

namespace weft::test {
namespace {

using namespace db;

class SybaseDriver : public SybaseShop {
  protected:
    // The password is set even if empty, so one from an earlier call does not linger. connection_
    // is kept when connecting fails, so that its lastError can be read.
    int Connect(const std::string& user, const std::string& password = "") {
        qpiPropertySetText(&source_.adapter, DB_USER, 0, user.c_str(), static_cast<int>(user.size()));
        qpiPropertySetText(&source_.adapter, DB_PASSWORD, 0, password.c_str(), static_cast<int>(password.size()));
        connection_ = NewConnection();
        return connection_->Connect(&source_.adapter);
    }
    std::string Tables(const TableFilter& filter) {
        std::vector<std::string> names;
        EXPECT_EQ(connection_->ListTables(filter, names), 0);
        return Joined(names);
    }
    static std::string Joined(const std::vector<std::string>& names) {
        std::string text;
        for (const std::string& name : names) text += (text.empty() ? "" : " ") + name;
        return text;
    }
    // Marks only what departs from the usual: "filled" for a column that takes no null, "own"
    // where isOwn is set.
    static std::string Text(const std::vector<Column>& columns) {
        std::string text;
        for (const Column& column : columns) {
            text += (text.empty() ? "" : ", ") + column.name + " " + column.typeName +
                    (column.isNullable ? "" : " filled") + (column.isOwn ? " own" : "");
        }
        return text;
    }

    SourceOfCard source_;
    // Declared last and so destroyed first, while source_ and what the base class holds still
    // exist.
    std::unique_ptr<Connection> connection_;
};

TEST_F(SybaseDriver, TellsWhatThereIs) {
    // The quoted "ann.orders" is a single name here, which the driver has to see as table orders
    // of owner ann. The row in procs describes procedure p.
    Sql("create table orders (id int primary key, name varchar(40) not null, own id_t(9), price decimal(8,0), stamp "
        "timestamp, photo image); create view names as select name from orders; create table \"ann.orders\" (far int);"
        "create table procs (name, parameters, body); insert into procs values ('p', '@a int, @b money output', '');"
        "insert into orders (id, name) values (1, 'a')");
    ASSERT_EQ(Connect("dbo"), 0);
    EXPECT_EQ(Tables({}), "orders procs");
    EXPECT_EQ(Tables({.hasTables = false, .hasViews = true}), "names");
    // With isEverybodys each name carries its owner, even the user's own tables; without it
    // ann.orders is missing and no owner is shown.
    EXPECT_EQ(Tables({.isEverybodys = true}), "dbo.orders ann.orders dbo.procs");
    std::vector<Column> columns;
    // The type id_t(9) is reported as the VARCHAR(9) beneath it, and decimal(8,0) loses its scale
    // of 0.
    EXPECT_EQ(connection_->DescribeTable("orders", columns), 0);
    EXPECT_EQ(Text(columns),
              "id INT filled own, name VARCHAR(40) filled, own VARCHAR(9), price DECIMAL(8), stamp "
              "timestamp own, photo IMAGE");
    columns.clear();
    EXPECT_EQ(connection_->DescribeTable("ann.[orders]", columns), 0);
    EXPECT_EQ(Text(columns), "far INT");
    columns.clear();
    EXPECT_EQ(connection_->DescribeProcedure("p", columns), 0);
    EXPECT_EQ(Text(columns), "RETURN_VALUE INT, @a INT, @b MONEY");
    // RETURN_VALUE comes first, so the parameters begin at 1. One declared as output can also
    // carry a value in, hence InOut.
    EXPECT_TRUE(columns[1].passing == Passing::In && columns[2].passing == Passing::InOut);
    columns.clear();
    // An unknown procedure is no error code: the result is 0, and only the empty list and
    // lastError tell.
    EXPECT_EQ(connection_->DescribeProcedure("nowhere", columns), 0);
    EXPECT_EQ(Text(columns), "");
    EXPECT_EQ(connection_->lastError, "The stored procedure/function nowhere does not exist");

    // A statement has to run before its columns are known; nothing of it stays.
    const auto statement = connection_->NewStatement();
    columns.clear();
    EXPECT_EQ(statement->Prepare("delete from orders"), 0);
    // The columns are not cleared after this, so any that the delete reported would show up in the
    // text compared below.
    EXPECT_EQ(statement->Describe(columns), 0);
    EXPECT_EQ(statement->Prepare("select id, count(*), upper(name) from orders"), 0);
    EXPECT_EQ(statement->Describe(columns), 0);
    // Columns without a name get one, numbered from 1000 in their order.
    EXPECT_EQ(Text(columns), "id INT, Expr1000 INT, Expr1001 VARCHAR(255)");
    // End(false) commits, so had describing the delete left anything behind, the count below would
    // be 0.
    EXPECT_EQ(connection_->End(false), 0);
    EXPECT_EQ(Sql("select count(*) from orders"), "1\n");
    std::vector<std::string> names;
    // The words inside the string literal name no table. The owner dbo is dropped because it is
    // the given user, ann stays, brackets go, and orders is listed twice because the subquery
    // reads it again.
    EXPECT_EQ(connection_->TablesOf("select 'from x' from dbo.orders o, [odd name] join ann.t on 1 = 1 where id in "
                                    "(select id from orders)",
                                    "dbo", names),
              0);
    EXPECT_EQ(Joined(names), "orders odd name ann.t orders");

    names.clear();
    EXPECT_EQ(static_cast<SybaseConnection&>(*connection_).ListDatabases(names), 0);
    EXPECT_EQ(Joined(names), "main tempdb");

    ASSERT_EQ(Connect("ann"), 0);
    EXPECT_EQ(Tables({}), "orders");
    ASSERT_EQ(Connect("guest"), 0);
    EXPECT_EQ(Tables({}), "");
}

TEST_F(SybaseDriver, RowsAreKeptForWhoeverReadsThem) {
    Sql("create table orders (id int, photo image, note text); insert into orders values (1, x'00ff', 'one'), "
        "(2, null, 'two'), (3, x'', null)");
    ASSERT_EQ(Connect("dbo"), 0);
    const auto statement = connection_->NewStatement();
    // The first condition lets all three rows through. The second value contains a quote, which
    // must not end a literal on its way to the server.
    ASSERT_EQ(
        statement->Query("select * from orders where id < ? or note = ?", std::vector<std::string>{"[N] 9", "it's"}),
        0);
    db::Row row;
    ASSERT_EQ(statement->Fetch(row), 0);
    // Committing between two fetches must cost neither the long values of the current row nor the
    // rows still to come.
    EXPECT_EQ(connection_->End(false), 0);  // the first row's long values still lie with the server
    std::string all;
    // Starts with 0 because the first row was fetched above; the next Fetch comes only after the
    // current row's values are read.
    for (int code = 0; code == 0; code = statement->Fetch(row)) {
        all += row[0].text;
        for (size_t column : {1, 2}) {
            std::string value;
            bool isNull = false, goesOn = false;
            ASSERT_TRUE(statement->IsLong(column));
            ASSERT_EQ(statement->ReadPiece(column, value, isNull, goesOn), 0);
            // Null and empty have to stay apart: row 3 has an empty photo and a null note, which
            // gives "3||null".
            all += "|" + (isNull ? "null" : value);
        }
        all += "\n";
    }
    // The length is given because the first photo begins with a zero byte, where a plain C string
    // would end. The lines have 9, 11 and 8 bytes, 28 in all.
    EXPECT_EQ(all, std::string("1|\0\xff|one\n2|null|two\n3||null\n", 28));
}

/// Programs that load the adapter themselves see its types, and may leave the end of their work to it.
TEST_F(SybaseDriver, ProgramsUseTheLibrary) {
    Sql("create table orders (id int)");
    AskedLibrary library("sybaseadapter");
    library.Set(DB_USER, "dbo");
    ASSERT_EQ(library.Connect(), 0);
    Sql("create table numbers (is_true bit, single real, double_one float)");
    // decltype supplies only the signature; the function itself is found in the library by the
    // name in quotes, so the two have to agree.
    EXPECT_EQ(library.Columns(library.Call<decltype(DBS_DescribeTable)>("DBS_DescribeTable")(
                  library.connection, "numbers", nullptr, nullptr, 0)),
              "is_true 0 1, single 4 4, double_one 5 8");
    library.Set(DB_STATEMENT, "insert into orders values (1)");
    const auto execute = library.Call<decltype(ExecuteSQL)>("ExecuteSQL");
    // Results above 0 are fine too; only a negative one is a failure.
    EXPECT_GE(execute(&library.source.adapter, library.connection, nullptr), 0);
    // Nothing has committed the insert so far. The count of 1 below shows that disconnecting did.
    library.Disconnect();
    EXPECT_EQ(Sql("select count(*) from orders"), "1\n");
}

TEST_F(SybaseDriver, FailuresAreNoSuccess) {
    EXPECT_EQ(Connect("dbo", "wrong"), DB_CONNECT_FAILED);
    EXPECT_EQ(connection_->lastError, "Login failed.");
    ASSERT_EQ(Connect("dbo"), 0);
    const auto statement = connection_->NewStatement();
    // This error leaves the session usable, as Answers confirms; the next one takes the
    // transaction with it.
    EXPECT_EQ(statement->Query("raise message", {}), DB_EXECUTE_FAILED);
    EXPECT_EQ(connection_->lastError, "Something is wrong.");
    EXPECT_TRUE(connection_->Answers());
    // The server gave the transaction up, as with a deadlock: what follows must not stay row by row.
    EXPECT_EQ(statement->Query("raise rollback", {}), DB_EXECUTE_FAILED);
    EXPECT_FALSE(connection_->IsAlive());
    // The work before the roll back is lost, so a commit has to fail. Only End(true), which gives
    // the transaction up, makes the connection usable again.
    EXPECT_EQ(connection_->End(false), DB_COMMIT_FAILED);
    EXPECT_EQ(connection_->End(true), 0);
    EXPECT_TRUE(connection_->Answers());
    server_.End();
    EXPECT_FALSE(connection_->Answers());
    EXPECT_EQ(connection_->End(false), DB_COMMIT_FAILED);
    server_.Restart();
    // Connect builds a new connection object, so this shows that the restarted server can be
    // reached, not that the old session came back.
    EXPECT_EQ(Connect("dbo"), 0);
}

}  // namespace
}  // namespace weft::test
