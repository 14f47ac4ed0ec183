// What only Oracle databases tell designers, and texts that only they understand.

#include "adapters/db/oracle/oracle_exports.h"
#include "host/blocks.h"
#include "host/libraries.h"
#include "tests/databases/asked_library.h"
#include "tests/databases/source_of_card.h"
#include "tests/databases_oracle/oracle_shop.h"

namespace weft::test {
namespace {

/// The names of a list, which it ends.
template <class Entry>
std::string Names(Entry* list) {
    std::string text;
    while (list) {
        text.append(text.empty() ? "" : "; ").append(list->lpszName);
        // The exchange reads lpNext and moves list on before BlockFree gets the old entry, so no
        // entry is read after it is freed.
        BlockFree(std::exchange(list, list->lpNext));
    }
    return text;
}

// The functions are looked up in the loaded library by name, with their types taken from the
// header. One connection serves the lists and the statement check; the search for triggerable
// tables at the end needs none.
TEST_F(OracleShop, DesignersSeeProceduresAndQueues) {
    Sql("create schema pkg; create function pkg.calc(a number) returns number language sql as 'select $1';"
        "create function pkg.calc() returns number language sql as 'select 1::number';"
        "create procedure pkg.note(a varchar2) language sql as '';"
        "create table user_queues (name text, queue_table text, queue_type text);"
        "create table user_queue_tables (queue_table text, type varchar(30), object_type varchar(30));"
        "alter table user_queues alter name type varchar(30);"
        "insert into user_queues values ('ORDERS_Q', 'QT', 'NORMAL_QUEUE'), ('E', 'QT', 'EXCEPTION_QUEUE');"
        "insert into user_queue_tables values ('QT', 'OBJECT', 'ORDER_T')");
    const Library library("oracleadapter");
    ASSERT_TRUE(library) << library.Error();
    SourceOfCard source;
    DBCONN* connection = nullptr;
    ASSERT_EQ(library.Find<decltype(GetDatabaseConnection)>("GetDatabaseConnection")(nullptr, &source.adapter,
                                                                                     &connection, nullptr, nullptr),
              0);
    // Two functions are called calc, so each entry shows its arguments and result to tell them
    // apart. There is one note, and it appears by its bare name although it takes an argument.
    EXPECT_EQ(Names(library.Find<decltype(DBS_BuildProcedureList)>("DBS_BuildProcedureList")(connection, "PKG", 0)),
              "calc (A in NUMBER)=NUMBER; calc=NUMBER; note");
    Sql("create table orders (id number); create table pkg.far (id number); create procedure own() language sql as ''");
    // byteaout is a function built into PostgreSQL. Without an owner the list must still leave out
    // what belongs to the server itself.
    EXPECT_EQ(Names(library.Find<decltype(DBS_BuildProcedureList)>("DBS_BuildProcedureList")(connection, nullptr, 0))
                  .find("byteaout"),
              std::string::npos);
    const std::string own =
        Names(library.Find<decltype(DBS_BuildTableList)>("DBS_BuildTableList")(connection, nullptr, DB_LIST_TABLES));
    EXPECT_NE(own.find("orders"), std::string::npos) << own;
    EXPECT_EQ(own.find("far"), std::string::npos) << "its name does not lead there: " << own;
    const auto queues = library.Find<decltype(DBS_BuildQueueList)>("DBS_BuildQueueList");
    // The queue E is of the type EXCEPTION_QUEUE and does not appear in the list.
    EXPECT_EQ(Names(queues(connection, 0)), "ORDERS_Q");
    EXPECT_EQ(Names(queues(connection, DB_LIST_ALL_OWNERS)), "ORDERS_Q") << "others' queues are not for everybody";
    const auto tables = library.Find<decltype(DBS_GetTablesForStmt)>("DBS_GetTablesForStmt");
    char* read = nullptr;
    // The semicolon stands in a comment and so does not begin a second statement.
    EXPECT_EQ(tables(connection, "public", "select count(*) from user_queues, pkg.far -- ; all", &read), 0);
    // The names follow each other, each with a null behind it: 8 bytes for pkg.far and 12 for
    // user_queues make 20. Both strings need an explicit length, or they would end at the first
    // null.
    EXPECT_EQ(std::string(read, 20), std::string("pkg.far\0user_queues\0", 20));
    BlockFree(read);
    // A second statement makes the call fail, and the two rows that are still there prove that the
    // delete was not run.
    EXPECT_NE(tables(connection, "public", "select 1; delete from user_queues", &read), 0);
    EXPECT_EQ(Sql("select count(*) from user_queues"), "2\n");
    library.Find<decltype(DBS_FreeConnection)>("DBS_FreeConnection")(connection);

    const auto triggerable = library.Find<decltype(DBS_GetTriggerableTables)>("DBS_GetTriggerableTables");
    char *found = nullptr, *all = nullptr;
    // The literal adds a null of its own, so the list of names ends with two. The names come back
    // in capitals, and the second begins 4 bytes on, behind "EMP" and its null.
    EXPECT_EQ(triggerable("select * from Employees, emp", "emp\0employees\0", &found, &all), 0);
    EXPECT_STREQ(found, "EMP");
    EXPECT_STREQ(found + 4, "EMPLOYEES");
    BlockFree(found);
    // Here emp occurs only inside quotes and as the beginning of employees.
    EXPECT_EQ(triggerable("select 'emp' from employees", "emp\0", &found, &all), 0);
    EXPECT_STREQ(all, "EMP") << "a part of a name is no name";
    BlockFree(all);
}

TEST_F(OracleShop, StatementsAreThoseOfOracle) {
    Rows({"A", "B", "C"});
    // What looks like a variable or like SYSDATE inside quotes and comments has to stay as it is;
    // only the SYSDATE in the comparison is evaluated. The sign > is written as an entity because
    // the statement becomes part of an XML file.
    Queries(
        {{"now",
          "select ':a00' as a, 'SYSDATE -- ?' as b, /* :a01 SYSDATE */ case when SYSDATE &gt; date '2000-01-01' then "
          "'now' end as c from dual -- :a02"}});
    const std::string output = Copy(Query("now"), File("Got"));
    EXPECT_EQ(code_, 0) << output;
    EXPECT_EQ(Read("Got.txt"), ":a00|SYSDATE -- ?|now\n");
}

TEST_F(OracleShop, DesignersSeeWhatObjectsConsistOf) {
    Sql("create type place as (street varchar(30), number integer)");
    AskedLibrary library("oracleadapter");
    ASSERT_EQ(library.Connect(), 0);
    const auto describe = library.Call<decltype(DBS_DescribeType)>("DBS_DescribeType");
    DBCOLUMN* members = nullptr;
    char* message = nullptr;
    EXPECT_EQ(describe(library.connection, &members, "PLACE", "HOME", nullptr, 0), 0);
    // Each part is written as name, type and size: street, a varchar(30), gives "3 30".
    EXPECT_EQ(library.Columns(members), "street 3 30, number 1 11");
    EXPECT_EQ(describe(library.connection, &members, "", nullptr, nullptr, 0), 0);
    EXPECT_EQ(library.Columns(members), "RawData 7 2147483647");
    // The size of a time is the length of its text: 19 characters up to the seconds, and for
    // timestamp(3) a point and three digits more, which makes 23.
    Sql("create table wide (at timestamp(3), day date, document clob, photo blob, share double precision)");
    EXPECT_EQ(library.Columns(library.Call<decltype(DBS_DescribeTable)>("DBS_DescribeTable")(library.connection, "wide",
                                                                                             nullptr, nullptr, 0)),
              "at 12 23, day 0 19, document 3 2147483647, photo 7 2147483647, share 8 40");
    // A failed description hands out a message, which the caller has to free.
    EXPECT_EQ(describe(library.connection, &members, "NOWHERE", nullptr, &message, 0), DB_DESCRIBE_FAILED);
    EXPECT_STREQ(message, "The database has no type NOWHERE with parts.");
    BlockFree(message);
}

}  // namespace
}  // namespace weft::test
