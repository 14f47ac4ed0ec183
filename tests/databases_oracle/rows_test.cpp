/*
 * Loads rows with many column types, looks at them in the database and unloads them again, to show
 * which values come back unchanged and which take another form. Dates are also tried with items of
 * several sizes, and one test describes a table twice in the same session while a column changes
 * its type in between.
 */
#include "tests/databases/asked_library.h"
#include "tests/databases_oracle/oracle_shop.h"

namespace weft::test {
namespace {

TEST_F(OracleShop, RowsGoInAndOutWithAllTypes) {
    Rows({"Id", "Price", "Count", "Weight", "Name", "Code", "Born", "Seen", "Zoned", "Lasts", "Waits", "Note"});
    Sql("create table goods (id number, price numeric(10,2), count integer, weight float8, name varchar2(30), "
        "code char(5), born date, seen timestamp(6), zoned timestamptz, lasts interval year to month, "
        "waits interval day to second(0), note clob)");
    Queries({{"all", "select * from goods order by id"}});
    // The first row fills every column. The second leaves most of them empty, has a number of 31
    // digits that must lose none, and a name that would end the statement if it were pasted into
    // the SQL.
    Write("Given.txt",
          "1|12.25|7|1.5|Smith!|Sons|abc|2004-07-15 13:05:09.7|2004-07-15 13:05:09.5|2004-07-15 13:05:09+02|2-3|"
          "3 04:05:06|long\n"
          "123456789012345678901234567890.5||-7||x'); DROP TABLE goods; --||2004-07-15|||||none\n");
    const std::string loaded = Copy(File("Given"), Table("goods", "-TRACE " + Path("trace.txt")));
    EXPECT_EQ(code_, 0) << loaded << Read("trace.txt");
    // A date drops the .7 and is not rounded up to second 10, while timestamp(6) keeps its .5. The
    // time at +02 is stored as 11:05:09 in UTC, and char(5) fills "abc" with two blanks.
    EXPECT_EQ(Sql("select * from goods order by id"),
              "1|12.25|7|1.5|Smith|Sons|abc  |2004-07-15 13:05:09|2004-07-15 13:05:09.5|2004-07-15 11:05:09+00|"
              "2 years 3 mons|3 days 04:05:06|long\n"
              "123456789012345678901234567890.5||-7||x'); DROP TABLE goods; --||2004-07-15 00:00:00|||||none\n");
    const std::string unloaded = Copy(Query("all", "-TRACE " + Path("trace2.txt")), File("Got"));
    EXPECT_EQ(code_, 0) << unloaded << Read("trace2.txt");
    // On the way out the timestamp shows all six digits, the zone appears by its name, and the
    // hours of the interval lose their leading zero. The ! before the bar is back, as the name
    // contains a delimiter.
    EXPECT_EQ(Read("Got.txt"),
              "1|12.25|7|1.5|Smith!|Sons|abc  |2004-07-15 13:05:09|2004-07-15 13:05:09.500000|"
              "2004-07-15 11:05:09 Etc/UTC|2-3|3 4:05:06|long\n"
              "123456789012345678901234567890.5||-7||x'); DROP TABLE goods; --||2004-07-15 00:00:00|||||none\n");
    // The statement names its columns and has variables where the values go.
    EXPECT_NE(Read("trace.txt").find("\"lasts\",\"waits\",\"note\") VALUES (:a00,:a01,"), std::string::npos)
        << Read("trace.txt");

    // There is no month 13. The load must fail, and the table must keep just the two rows from
    // before.
    Write("Given.txt", "2|1|1|1|no date||2004-13-45\n");
    EXPECT_NE(Copy(File("Given"), Table("goods")), "");
    EXPECT_NE(code_, 0);
    EXPECT_EQ(Sql("select count(*) from goods"), "2\n");
}

TEST_F(OracleShop, DatesTakeTheFormOfTheirItems) {
    // The size of the item decides the form of the date: 19 characters hold date and time, 10 the
    // date alone, and 9 the form 15-JUL-04.
    for (const auto& [item, size] : {std::pair("Long", 19), {"Day", 10}, {"Short", 9}}) shop_.Item(item, 0, 0, size);
    Row({{"Long", 0, 1}, {"Day", 0, 1}, {"Short", 0, 1}});
    Sql("create table days (a date, b date, c date)");
    Queries({{"all", "select * from days"}});
    const std::string rows = "2004-07-15 13:05:09|2004-07-15|15-JUL-04\n";
    Write("Given.txt", rows);
    const std::string loaded = Copy(File("Given"), Table("days"));
    EXPECT_EQ(code_, 0) << loaded;
    // Where the text has no time, midnight is stored, and the year 04 is read as 2004.
    EXPECT_EQ(Sql("select * from days"), "2004-07-15 13:05:09|2004-07-15 00:00:00|2004-07-15 00:00:00\n");
    const std::string unloaded = Copy(Query("all"), File("Got"));
    EXPECT_EQ(code_, 0) << unloaded;
    EXPECT_EQ(Read("Got.txt"), rows);
}

/// A session may live for weeks, and tables change meanwhile.
TEST_F(OracleShop, SessionsSeeWhatTablesAreNow) {
    Sql("create table al (a number, b timestamp(0)); insert into al values (1, '2024-02-03')");
    AskedLibrary library("oracleadapter");
    ASSERT_EQ(library.Connect(), 0);
    // Each call describes the table anew over the one connection, so an answer kept from the first
    // call would show up in the second.
    const auto kind = [&] {
        char* message = nullptr;
        return AskedLibrary::Columns(library.Call<decltype(DBS_DescribeTable)>("DBS_DescribeTable")(
            library.connection, "al", nullptr, &message, DB_DESCRIBE_DATES));
    };
    EXPECT_EQ(kind(), "a 8 40, b 12 19");
    Sql("alter table al alter b type varchar(40)");
    EXPECT_EQ(kind(), "a 8 40, b 3 40");
}

}  // namespace
}  // namespace weft::test
