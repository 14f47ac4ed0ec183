#include "tests/databases_sybase/sybase_shop.h"

namespace weft::test {
namespace {

TEST_F(SybaseShop, RowsOfAllTypesGoInAndOut) {
    Rows({"Id", "Name", "Code", "Price", "Cost", "Weight", "Born", "Seen", "Small", "Big"});
    Sql("create table goods (id int, name varchar(30), code char(5), price numeric(10,2), cost money, weight float, "
        "born datetime, seen smalldatetime, small tinyint, big bigint)");
    Catalog("<QUERY name='all'><SQLStmt>select * from goods order by id</SQLStmt></QUERY>");
    const std::string rows =
        "1|Smith!|Sons|abc  |12.25|1234.5678|1.5|2004-02-29 13:05:00.500|2004-02-29 13:05|255|9007199254740993\n"
        "2|x'); DROP TABLE goods; --||-0.01|-3.50|0.1|1900-01-01 00:00:00.000||0|-1\n"
        "3|Z\u00fcrich\n";
    Write("Given.txt", rows);
    EXPECT_EQ(Copy(File("Given"), Table("goods", "-USER dbo -TRACE " + Path("trace.txt"))), "")
        << Read("trace.txt") << Log();
    EXPECT_EQ(Sql("select id, name, price, seen from goods"),
              "1|Smith|Sons|12.25|2004-02-29 13:05:00\n2|x'); DROP TABLE goods; --|-0.01|\n3|Z\u00fcrich||\n");
    EXPECT_EQ(Copy(Query("all", "-USER dbo -TRACE " + Path("trace.txt")), File("Got")), "") << Read("trace.txt");
    EXPECT_EQ(Read("Got.txt"), rows);
}

}  // namespace
}  // namespace weft::test
