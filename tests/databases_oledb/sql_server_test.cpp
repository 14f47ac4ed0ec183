// Maps that reach an SQL Server.

#include "tests/databases_oledb/sql_server_shop.h"

namespace weft::test {
namespace {

TEST_F(SqlServerShop, RowsOfAllTypesGoInAndOut) {
    Rows({"Id", "Name", "Code", "Price", "Cost", "Weight", "Born", "Seen", "Small", "Big", "Note"});
    Sql("create table goods (id int, name nvarchar(200), code char(5), price numeric(10,2), cost money, weight float, "
        "born datetime, seen smalldatetime, small tinyint, big bigint, note text)");
    Catalog("<QUERY name='all'><SQLStmt>select * from goods order by id</SQLStmt></QUERY>");
    const std::string longName(200, 'n'), longNote(100'000, '\'');
    const std::string rows =
        "1|Smith!|Sons|abc  |12.25|1234.5678|1.5|2004-02-29 13:05:00.500|2004-02-29 "
        "13:05:00|255|9007199254740993|some\n"
        "2|x'); DROP TABLE goods; --||-0.01|-3.5000|0.1|1900-01-01 00:00:00.000||0|-1\n"
        "3|Z\u00fcrich\n4|" +
        longName + "|||||||||" + longNote + "\n";
    Write("Given.txt", rows);
    for (const std::string version : {"5.0", "7.1"}) {
        Speak(version);
        EXPECT_EQ(Copy(File("Given"), Table("goods")), "") << Read("trace.txt");
        EXPECT_EQ(Copy(Query("all"), File("Got")), "") << Read("trace.txt");
        EXPECT_EQ(Read("Got.txt"), rows) << version;
        Sql("delete from goods");
    }
}

/// Source and target share a session, which has one result at a time.
TEST_F(SqlServerShop, RowsWaitWhileOthersAreCommitted) {
    Rows({"Id", "Note"});
    Sql("create table orders (id int, note text); create table copies (id int, note text);"
        "with recursive n(i) as (select 1 union all select i + 1 from n where i < 500) insert into orders select i, "
        "'note ' || i from n");
    Catalog("<QUERY name='all'><SQLStmt>select * from orders order by id</SQLStmt></QUERY>");
    CardOf source = Query("all");
    const auto edit = source.edit;
    source.edit = [&](SourceCard& card) {
        edit(card);
        card.bIntegralMode = 0;
        card.dwFetchUnit = 30;
    };
    EXPECT_EQ(Copy(source, Table("copies", "-CSTMT 10")), "") << CutText(Read("trace.txt"), 5000);
    EXPECT_EQ(Sql("select count(*), min(id), max(id), count(distinct note) from copies"), "500|1|500|500\n");
}

TEST_F(SqlServerShop, TheServerFillsItsOwnColumns) {
    Sql("create table things (name varchar(9), number integer primary key, key uniqueidentifier rowguidcol)");
    Rows({"Name", "Number", "Key"});
    Write("Given.txt", "one|7|x\ntwo|7|x\n");
    EXPECT_EQ(Copy(File("Given"), Table("things")), "") << Read("trace.txt");
    EXPECT_EQ(Sql("select name, number, length(key) from things"), "one|1|36\ntwo|2|36\n") << Read("trace.txt");
}

}  // namespace
}  // namespace weft::test
