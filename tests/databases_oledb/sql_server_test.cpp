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
    EXPECT_EQ(Copy(File("Given"), Table("goods")), "") << Read("trace.txt");
    EXPECT_EQ(Copy(Query("all"), File("Got")), "") << Read("trace.txt");
    EXPECT_EQ(Read("Got.txt"), rows);
}

}  // namespace
}  // namespace weft::test
