/*
 * Moves rows between text cards and tables of SQLite and Postgres, and compares what arrives. A
 * test picks server and adapter with Use, describes its row, makes the table with plain SQL and
 * writes Given.txt; Copy then runs a map between two cards and answers with an empty text or with
 * the failure. Sql looks into the database past the adapter, and Got.txt holds what a query has
 * brought back. The suites with parameters call Use in the fixture's constructor, while tests on
 * DatabaseShop itself have to do it first. Queries and update keys that go by name come from
 * Catalog.
 */
#include <sstream>

#include "tests/databases/database_shop.h"

namespace weft::test {
namespace {

// A server together with the adapter type that leads to it.
struct Road {
    Server server;
    const char* type;
};
// The server is chosen in the constructor, so a test's body can begin with its rows and tables.
class Databases : public DatabaseShop, public testing::WithParamInterface<Road> {
  protected:
    Databases() { Use(GetParam().server, GetParam().type); }
};
/// With each adapter that reaches them.
class Adapters : public Databases {};

// googletest allows only letters, digits and underscores in these names, and wants each of them
// once in a suite.
std::string NameOf(const testing::TestParamInfo<Road>& road) {
    return std::string(road.param.type) + (road.param.server == Server::Sqlite ? "_Sqlite" : "_Postgres");
}
// Here each server is also reached without ODBC. That costs one more run for each test, so the
// suite is kept for the basic way in and out.
INSTANTIATE_TEST_SUITE_P(All, Adapters,
                         testing::Values(Road{Server::Sqlite, "BASALT"}, Road{Server::Postgres, "ODBC"},
                                         Road{Server::Postgres, "FERROLITE"}),
                         NameOf);
INSTANTIATE_TEST_SUITE_P(All, Databases, testing::Values(Road{Server::Sqlite, "ODBC"}, Road{Server::Postgres, "ODBC"}),
                         NameOf);

TEST_P(Adapters, RowsGoInAndOut) {
    Rows({"Id", "Name", "Day", "Price", "Note"});
    Sql("create table orders (id integer, name varchar(40) not null, day date, price numeric(10,2), note text)");
    Catalog("<QUERY name='all'><SQLStmt>select * from orders order by id</SQLStmt></QUERY>");
    const std::string longText(1200000, 'x');
    // Each row has its trap: a released delimiter, a quote that would end a careless statement, a
    // released "!" beside a very long text, and a name that is empty in a column that refuses
    // NULL.
    const std::string rows =
        "1|Smith!|Sons|2024-01-31|12.25|two\n"
        "2|x'); DROP TABLE orders; --\n"
        "3|Zo\u00eb!!|2024-02-29|-1.50|" +
        longText +
        "!|end\n"
        "4|||0.01\n";
    Write("Given.txt", rows);
    EXPECT_EQ(Copy(File("Given"), Table("orders")), "");
    // The longest note has 1200004 characters: the x's and "|end", whose release character is not
    // stored.
    EXPECT_EQ(Sql("select count(*), min(length(note)), max(length(note)) from orders"), "4|3|1200004\n");
    // The empty line is the name of row 4, stored as an empty text.
    EXPECT_EQ(Sql("select name from orders where id in (2, 4) order by id"), "x'); DROP TABLE orders; --\n\n");
    // The note may be NULL, and is so both where the row ends early and where nothing follows the
    // price.
    EXPECT_EQ(Sql("select id from orders where note is null and name is not null order by id"), "2\n4\n");
    // Four rows in blocks of three, so that the last block is not full.
    for (const char* options : {"", "-ROWS 3"}) {
        EXPECT_EQ(Copy(Query("all", options), File("Got")), "") << options;
        std::string expected = rows;
        if (!isPostgres_) expected.replace(expected.find("-1.50"), 5, "-1.5");  // it keeps floating numbers
        // Not EXPECT_EQ, which would print more than a million characters when it fails.
        EXPECT_TRUE(Read("Got.txt") == expected) << options << "\n" << CutText(Read("Got.txt"), 200);
    }
}

TEST_P(Databases, KnownRowsAreChanged) {
    Rows({"Id", "Name", "Note"});
    // Table a names its key. For b the first column finds the row and the third is the one that
    // gets set, which is why its names stay 'old' below.
    Catalog("<TABLE name='a'><KEYS>id</KEYS></TABLE><TABLE name='b'><KEYS>W1,S3</KEYS></TABLE>");
    const std::string known = " (id integer, name varchar(9), note varchar(9)); insert into ";
    const std::string values = " values (1,'old','old'), (null,'old','old'), (7,'old','old');";
    for (const char* table : {"a", "b"}) Sql(std::string("create table ") + table + known + table + values);
    // One row with a known key, one whose key is NULL, and one that is new.
    Write("Given.txt", "1|new|new\n|none|none\n9|more|more\n");
    const std::string trace = Path("trace.txt");
    EXPECT_EQ(Copy(File("Given"), Table("a", "-UPDATE -TRACE " + trace)), "");
    // The row without an id is changed and not added, though NULL equals nothing in SQL. Sorting
    // by coalesce is needed because the two servers put NULL at different ends.
    EXPECT_EQ(Sql("select * from a order by coalesce(id, 0)"), "|none|none\n1|new|new\n7|old|old\n9|more|more\n");
    // The second row's NULL needs another condition than the 1 before it, so the statement is
    // changed after one row.
    EXPECT_NE(Read("trace.txt").find("(1572) Changed update statement after processing 1 row."), std::string::npos)
        << Read("trace.txt");
    EXPECT_EQ(Copy(File("Given"), Table("b", "-UPDATE ONLY")), "");
    // With ONLY, the unknown row 9 is not added.
    EXPECT_EQ(Sql("select * from b order by coalesce(id, 0)"), "|old|none\n1|old|new\n7|old|old\n");
}

/// With other keys no row would be found again, and each run would add all of them anew.
TEST_P(Databases, CountersAreKeysLikeOthers) {
    Rows({"Id", "Name"});
    Catalog("<TABLE name='a'><KEYS>id</KEYS></TABLE><TABLE name='b'><KEYS>id</KEYS></TABLE>");
    const std::string counter = isPostgres_ ? "serial primary key" : "integer primary key autoincrement";
    // In Postgres b has a column that refuses given values unless the insert insists on them; the
    // counter of a takes them.
    Sql("create table a (id " + counter + ", name text); create table b (id " +
        (isPostgres_ ? "integer generated always as identity" : counter) + ", name text)");
    Write("Given.txt", "|new\n1|Ann\n2|Bob\n0|new\n0|new\n");
    for (const char* table : {"a", "b"}) {
        EXPECT_EQ(Copy(File("Given"), Table(table, "-UPDATE")), "");
        // The second run must find 1 and 2 again, and adds only the rows that have no key of their
        // own.
        EXPECT_EQ(Copy(File("Given"), Table(table, "-UPDATE")), "");
        const std::string others = std::string(" from ") + table + " where name = 'new'";
        EXPECT_EQ(Sql(std::string("select * from ") + table + " where name <> 'new' order by id"), "1|Ann\n2|Bob\n");
        // An empty id and a 0 both ask for a new value: three such rows in each of two runs make
        // six, with ids above 0.
        EXPECT_EQ(Sql("select count(*), min(id) > 0" + others), isPostgres_ ? "6|t\n" : "6|1\n")
            << Sql("select *" + others);
    }
    // Elsewhere maps give such columns anything, and the database makes the value.
    Sql("delete from a");
    // Without -UPDATE no column is a key, so the given 1 and 2 have no use and are left out with a
    // message.
    const std::string told = Start({WEFT_LUMO, Make(File("Given"), Table("a"))});
    EXPECT_NE(told.find("a makes the values of column id by itself, and 2 given ones were left out"), told.npos)
        << told;
    // Deleting rows does not set the counter back, so none of the five gets 1 or 2 again.
    EXPECT_EQ(Sql("select count(*), sum(case when id in (1, 2) then 1 else 0 end) from a"), "5|0\n");
}

TEST_P(Databases, ColumnsHaveAnyName) {
    // The items have other names than the columns; they find each other by their order.
    Rows({"Id", "Count", "Group", "Words"});
    Catalog("<TABLE name='odd'><KEYS>Kd.Nr</KEYS></TABLE>");
    // A dot could be read as the end of a table's name, and the last two are words of SQL, so each
    // name has to be quoted wherever the adapter writes it.
    Sql("create table odd (\"Kd.Nr\" integer, \"total#\" integer, \"group\" varchar(9), \"returning\" varchar(9)); "
        "insert into odd values (1, 1, 'old', 'old')");
    Write("Given.txt", "1|2|new|new\n2|3|more|more\n");
    EXPECT_EQ(Copy(File("Given"), Table("odd", "-UPDATE")), "");
    EXPECT_EQ(Sql("select * from odd order by 1"), "1|2|new|new\n2|3|more|more\n");
}

TEST_P(Databases, KeysAloneCannotBeChanged) {
    Rows({"Id", "Tag"});
    Catalog("<TABLE name='tags'><KEYS>id,tag</KEYS></TABLE>");
    Sql("create table tags (id integer, tag varchar(9), primary key (id, tag))");
    Write("Given.txt", "1|new\n");
    const std::string failure = Copy(File("Given"), Table("tags", "-UPDATE"));
    // With both columns used to find the row there is nothing left to set, and the failure says
    // so.
    EXPECT_NE(failure.find("All columns of the table are update keys"), std::string::npos) << failure;
}

/// A value in the midst of a block may be longer than its column says.
TEST_P(Databases, RowsComeInBlocks) {
    Rows({"Id", "Name"});
    Sql("create table orders (id integer, name varchar)");
    Catalog("<QUERY name='all'><SQLStmt>select * from orders order by id</SQLStmt></QUERY>");
    std::string rows;
    // Blocks of 100 make three fetches. Row 130 lies in the second, with 20000 characters among
    // rows of three.
    for (int i = 1; i <= 250; ++i) rows += std::to_string(i) + "|" + std::string(i == 130 ? 20000 : 3, 'x') + "\n";
    Write("Given.txt", rows);
    EXPECT_EQ(Copy(File("Given"), Table("orders")), "");
    EXPECT_EQ(Copy(Query("all", "-ROWS 100 -TRACE trace.txt"), File("Got")), "");
    EXPECT_TRUE(Read("Got.txt") == rows) << CutText(Read("Got.txt"), 200);
    // SQLite's driver cannot hand out again what was cut in a block.
    EXPECT_EQ(Read("trace.txt").find("Retrieving 100 rows per fetch.") != std::string::npos, isPostgres_)
        << Read("trace.txt");
}

/// The text behind the NUL would be lost; one that only fills a field may go.
TEST_P(Databases, TextsAreNotCut) {
    Rows({"Id", "Name"});
    Sql("create table orders (id integer, name text)");
    // The length is given because the literal holds a NUL, at which a plain conversion would stop.
    const std::string cut("2|Smith\0Sons\n", 13);
    Write("Given.txt", "1|Jones\n" + cut + std::string("3|Miller\0\0\n", 11));
    // Refused as a whole, so row 1 is not stored yet; the count of two below would be three
    // otherwise.
    EXPECT_NE(Copy(File("Given"), Table("orders")), "");
    EXPECT_EQ(Copy(File("Given"), Table("orders", "-BADDATA bad.txt")), "");
    // The refused row is kept as it was given, with its NUL.
    EXPECT_EQ(Read("bad.txt"), cut);
    EXPECT_EQ(Sql("select count(*), max(id) from orders"), "2|3\n");
}

/// Row by row, each takes the place of the one before.
TEST_P(Databases, BytesKeepTheirLength) {
    Rows({"Id", "Photo"});
    Sql(std::string("create table photos (id integer, photo ") + (isPostgres_ ? "bytea)" : "blob)"));
    Write("Given.txt", "1|a\n2|abcd\n3|\n4|ab\n");
    // One row for each statement, with lengths 1, 4, none and 2: a length left over from row 2
    // would show in row 3 or 4.
    EXPECT_EQ(Copy(File("Given"), Table("photos", "-CSTMT 1")), "");
    EXPECT_EQ(Sql("select id, length(photo) from photos order by id"), "1|1\n2|4\n3|\n4|2\n");
}

/// The first row's total is whole, the others are not.
TEST_P(Databases, ComputedValuesKeepTheirDecimals) {
    Rows({"Total"});
    // The totals are 80 and 2.75, and the higher price comes first. Whoever took the type from the
    // first row alone would make 2 of the second.
    Sql("create table orders (quantity integer, price numeric(10,2)); insert into orders values (2, 40), (1, 2.75)");
    Catalog("<QUERY name='all'><SQLStmt>select quantity * price from orders order by price desc</SQLStmt></QUERY>");
    EXPECT_EQ(Copy(Query("all"), File("Got")), "");
    EXPECT_EQ(Read("Got.txt"), isPostgres_ ? "80.00\n2.75\n" : "80\n2.75\n");
}

TEST_P(Databases, BlanksAreNoPartOfDates) {
    Rows({"Id", "Day", "At"});
    Sql("create table orders (id integer, day date, at timestamp)");
    // Blanks alone are no value and become NULL; around a date they are dropped. A date without a
    // time means midnight.
    Write("Given.txt", "1|          | \n2| 2024-02-03| 2024-02-03 \n");
    EXPECT_EQ(Copy(File("Given"), Table("orders")), "");
    EXPECT_EQ(Sql("select id from orders where day is null and at is null"), "1\n");
    EXPECT_EQ(Sql("select day, at from orders where id = 2"), "2024-02-03|2024-02-03 00:00:00\n");
    Write("Given.txt", "3|04:05|\n");
    EXPECT_NE(Copy(File("Given"), Table("orders")), "") << "a time alone is no day";
}

/// Nothing is guessed: a date whose year is not sure would be another one for good.
TEST_P(Databases, ShortDatesBeginWithTheirYear) {
    Rows({"Id", "Day", "Time"});
    Sql("create table days (id varchar(30), day date, at time)");
    // A text and the day it stands for, or nothing where it must be refused. A missing month or
    // day counts as the first, so "2024-12" is 2024-12-01, while 24-02-03 could be read in more
    // than one way.
    const std::pair<const char*, const char*> kDays[] = {
        {"2024-12-25", "2024-12-25"},
        {"2024/12/25", "2024-12-25"},
        {"2024-1-5 10:30", "2024-01-05"},
        {"2024-12-25 10", "2024-12-25"},
        {"2024-12-25 10:00 +02:00", "2024-12-25"},
        {"2024-12-25T10:00:00.5Z", "2024-12-25"},
        {"25-OCT-24", "2024-10-25"},
        {"2024-12", "2024-12-01"},
        {"1999", "1999-01-01"},
        {"25/12/24", ""},
        {"24-02-03", ""},
        {"0", ""},
        {"5", ""},
        {"1.5", ""},
        {"99", ""},
        {"2024 02 03", ""},
        {"2024-12-25 and more", ""},
        {"2024-12-25+02:00", ""},
        {"25-DEC-5", ""},
        {"2024-12-25 99", ""},
    };
    std::string given, expected;
    for (const auto& [text, day] : kDays) {
        // The text goes into the id as well, so a wrong day shows beside what it was made from.
        given += std::string(text) + "|" + text + "|\n";
        if (*day != '\0') expected += std::string(text) + "|" + day + "\n";
    }
    // Times have their limits too: 24:00 is the end of a day and is taken, 25:10 and a bare 45 are
    // not.
    Write("Given.txt", given + "x||45\nx||25:10\nx||24:00\nx||24:00:00\n");
    // The refused rows go to their file so that the others are stored; the tables below tell what
    // became of each.
    Copy(File("Given"), Table("days", "-BADDATA " + Path("bad.txt")));
    EXPECT_EQ(Sql("select id, day from days where day is not null"), expected);
    EXPECT_EQ(Sql("select at from days where id = 'x'"), "24:00:00\n24:00:00\n") << Read("bad.txt");
    Write("Given.txt", "1|25/12/24\n");
    const std::string told = Copy(File("Given"), Table("days"));
    // The message shows the form that would do, with the same day.
    EXPECT_NE(told.find("'25/12/24' is no value for column day, as 2024-12-25 would be."), told.npos) << told;
}

/// A line of a file ends behind its last text; a table that refuses NULL has an empty one there.
TEST_P(Databases, TextsBehindTheRowsEndAreEmpty) {
    Rows({"A", "B", "C"});
    Sql("create table notes (a varchar(9) not null, b varchar(9) not null, c varchar(9) not null)");
    // The second row lacks its last text and the third its last two. In a column that takes NULL
    // they would be NULL, as the notes in RowsGoInAndOut are.
    Write("Given.txt", "x||z\nx|y\nx\n");
    EXPECT_EQ(Copy(File("Given"), Table("notes")), "");
    EXPECT_EQ(Sql("select * from notes"), "x||z\nx|y|\nx||\n");
}

TEST_P(Databases, NamesMayHoldAnything) {
    Rows({"Id", "Name", "Note"});
    Catalog("<TABLE name='my \"orders; --'><KEYS>the id</KEYS></TABLE>");
    // In SQL a quote within a name is doubled; the catalogue and the card spell the name as it is.
    Sql(R"(create table "my ""orders; --" ("the id" integer, "select" varchar(9), "Note#" text);)"
        R"(insert into "my ""orders; --" values (1, 'old', 'old'))");
    Write("Given.txt", "1|new|new\n2|more|more\n");
    EXPECT_EQ(Copy(File("Given"), Table("my \"orders; --", "-UPDATE")), "");
    EXPECT_EQ(Sql(R"(select * from "my ""orders; --" order by 1)"), "1|new|new\n2|more|more\n");
}

/// Also what would end it in a file without release characters.
TEST_P(Databases, ValuesNeedNoReleaseCharacter) {
    Rows({"Id", "Name"});
    // Takes the release character away from the row, so no mark could protect a delimiter within a
    // value.
    shop_.Control("Row", kControlRelease, "");
    Sql("create table orders (id integer, name text)");
    Write("Given.txt", "1|\x1B\n");
    // The line feed and the "|" come from the rule and not from the file, so they reach the table
    // through the map itself.
    shop_.Map("Fill", {{"One", "Row"}}, {{"Answer", "Row"}},
              {{"Id:Answer", "=Id:One"}, {"Name:Answer", "=\"a<LF>b|\" + Name:One"}});
    const std::string told = Start({WEFT_LUMO, Make(File("Given"), Table("orders"), "=Fill(Row:Given)")});
    EXPECT_EQ(code_, 0) << told;
    EXPECT_EQ(Sql("select * from orders"), "1|a\nb|\x1B\n");
    // Back in a card it would be two rows.
    Catalog("<QUERY name='all'><SQLStmt>select * from orders</SQLStmt></QUERY>");
    // On the way back the same value cannot be told from the end of a row, and the copy stops
    // instead of writing two.
    const std::string refused = Copy(Query("all"), File("Got"));
    EXPECT_NE(refused.find("A value of column name holds a line end"), refused.npos) << refused;
    // What the file itself can hold still goes in, here a lone escape character.
    EXPECT_EQ(Copy(File("Given"), Table("orders", "-DELETE")), "");
    EXPECT_EQ(Sql("select * from orders"), "1|\x1B\n");
}

/// The map knows how the rows of its cards look, whatever the cards were when it was made.
TEST_P(Databases, OptionsAddToWhatTheMapKnows) {
    Rows({"Id", "Name"});
    Sql("create table orders (id integer, name text); create table copies (id integer, name text)");
    Catalog("<QUERY name='all'><SQLStmt>select * from orders</SQLStmt></QUERY>");
    Write("Given.txt", "1|Smith!|Sons\n");
    // One map has files at both ends, the other already has a table. Options on the command line
    // meet both.
    const std::string files = Make(File("Given"), File("Got")), database = Make(File("Given"), Table("orders"));
    const std::string all = "-DBTYPE " + type_ + " -SOURCE shop ";
    std::string told = Start({WEFT_LUMO, files, "-OADB1", all + "-TABLE orders"});
    EXPECT_EQ(code_, 0) << told;
    // Gives the table and nothing else: adapter type and source remain those of the card.
    told = Start({WEFT_LUMO, database, "-OADB1", "-TABLE copies", "-AE"});
    EXPECT_EQ(code_, 0) << told;
    EXPECT_EQ(Sql("select * from orders union all select * from copies"), "1|Smith|Sons\n1|Smith|Sons\n");
    const std::string log = Read(std::string(SplitPath(std::string_view(database)).base) + ".log");
    // The log shows the given option standing behind what the map had.
    EXPECT_NE(log.find("shop.qdq:shop:orders -TABLE copies"), log.npos) << log;
    // The query ends in a comment, which would swallow anything put behind it on the same line.
    told = Start({WEFT_LUMO, files, "-IADB1", all + "-QUERY 'select id, name from orders -- all of them'"});
    EXPECT_EQ(code_, 0) << told;
    EXPECT_EQ(Read("Got.txt"), Read("Given.txt"));
}

/// Clients look at the first word to know whether rows will come.
TEST_P(Databases, QueriesMayBeginWithAnything) {
    Rows({"Id", "Name"});
    Sql("create table orders (id integer, name text)");
    // The order counts: the second fills the table, the third reads it, the fourth empties it and
    // hands back what it held. Each must give the same two rows.
    const std::string queries[] = {
        "/* both */ values (1, 'a'), (2, null)",
        "-- both\ninsert into orders values (1, 'a'), (2, null) returning id, name",
        "with a as (select * from orders) select * from a order by id",
        "delete from orders returning *",
        "with two(id, name) as (select 1, 'a' union all select 2, null) insert into orders select * from two "
        "returning *",
    };
    const std::string map = Make(File("Given"), File("Got"));
    for (const std::string& query : queries) {
        // Cleared each time, or the rows of the query before would pass for those of this one.
        Write("Got.txt", "");
        const std::string told =
            Start({WEFT_LUMO, map, "-IADB1", "-DBTYPE ODBC -SOURCE shop -QUERY \"" + query + "\""});
        EXPECT_EQ(Read("Got.txt"), "1|a\n2\n") << query << ": " << told;
    }
}

TEST_F(DatabaseShop, OfSeveralStatementsTheFirstQueryCounts) {
    Use(Server::Postgres);
    Rows({"Id"});
    const std::string map = Make(File("Given"), File("Got"));
    const std::string told = Start(
        {WEFT_LUMO, map, "-IADB1", "-DBTYPE ODBC -SOURCE shop -QUERY \"set work_mem = '1MB'; select 1; select 2\""});
    // The first statement has no rows, so the 1 of the second is what the card gets.
    EXPECT_EQ(Read("Got.txt"), "1\n");
    // The third is a query too; its rows go nowhere, and the run says so.
    EXPECT_NE(told.find("The rows of a second query were left out"), told.npos) << told;
}

/// An empty line of a file is no row.
TEST_P(Databases, RowsWithoutValuesAreRows) {
    Rows({"Id", "Name"});
    Sql("create table orders (id integer, name text); create table copies (id integer, name text); "
        "insert into orders values (null, null), (1, null), (null, null)");
    Catalog("<QUERY name='all'><SQLStmt>select * from orders</SQLStmt></QUERY>");
    EXPECT_EQ(Copy(Query("all"), Table("copies")), "");
    // From a query, rows of nothing but NULL count like others: three rows, one of them with an
    // id.
    EXPECT_EQ(Sql("select count(*), count(id) from copies"), "3|1\n");
    // In a text, the line with only a delimiter has no values either, and is left out like the
    // empty one. Just row 1 is stored.
    Write("Given.txt", "|\n1|\n\n");
    EXPECT_EQ(Copy(File("Given"), Table("copies", "-DELETE")), "");
    EXPECT_EQ(Sql("select count(*), count(id) from copies"), "1|1\n");
}

/// Such rows take any list.
TEST_P(Databases, RowsMayBeAnyNumberOfFields) {
    shop_.Item("Field", kCharsetUtf8);
    // One field that may come any number of times, so the row says nothing about the columns it
    // will meet.
    Row({{"Field", 0, 0}});
    Sql("create table orders (id integer, name text, day date); insert into orders values (1, 'Smith', '2024-02-03')");
    Catalog("<QUERY name='all'><SQLStmt>select * from orders</SQLStmt></QUERY>");
    EXPECT_EQ(Copy(Query("all"), File("Got")), "");
    EXPECT_EQ(Read("Got.txt"), "1|Smith|2024-02-03\n");
    EXPECT_EQ(Copy(File("Got"), Table("orders")), "");
    // The day has gone through a plain text field and is a date again, because the column decides
    // what it must be.
    EXPECT_EQ(Sql("select count(*), count(day) from orders"), "2|2\n");
}

TEST_P(Databases, RefusedRowsLandInTheirFile) {
    Rows({"Id", "Name"});
    Sql("create table orders (id integer, name varchar(9) check (name <> 'bad'))");
    std::string rows;
    // Rows 90 and 180 break the check; the other 198 are good.
    for (int i = 1; i <= 200; ++i) rows += std::to_string(i) + (i % 90 == 0 ? "|bad\n" : "|good\n");
    Write("Given.txt", rows);
    const std::string failure = Copy(File("Given"), Table("orders"));
    EXPECT_NE(UpperAscii(failure).find("CHECK"), std::string::npos) << failure;
    EXPECT_NE(failure.find("with -BADDATA FILE"), std::string::npos) << failure;
    // Without a file for refused rows, one of them undoes the whole load.
    EXPECT_EQ(Sql("select count(*) from orders"), "0\n");

    // The folder does not exist, so the refused rows could not be kept.
    EXPECT_NE(Copy(File("Given"), Table("orders", "-BADDATA nowhere/bad.txt")), "") << "the row would be lost";
    EXPECT_EQ(Copy(File("Given"), Table("orders", "-BADDATA bad.txt")), "");
    EXPECT_EQ(Sql("select count(*), max(id) from orders"), "198|200\n");
    EXPECT_EQ(Read("bad.txt"), "90|bad\n180|bad\n");
    CardOf strict = Table("orders", "-BADDATA bad.txt");
    // Wraps the edit that the card came with, which still has to run. It is copied into the lambda
    // first; otherwise the new function would call itself.
    strict.edit = [edit = strict.edit](SourceCard& card) {
        edit(card);
        // Refused rows are a warning, and from here on a warning makes the map fail.
        card.bIgnoreAdapterWarnings = 0;
    };
    const std::string warning = Copy(File("Given"), strict);
    for (const std::string& text : {"2 of 200 rows are in '" + Path("bad.txt") + "': Row 90: ",
                                    std::string("; Row 180: "), std::string("The other rows are not loaded either")})
        EXPECT_NE(warning.find(text), std::string::npos) << text << "\n" << warning;
    // Still the 198 rows of the load before: the strict one has added none.
    EXPECT_EQ(Sql("select count(*) from orders"), "198\n");
    Write("Given.txt", "7|bad\n");
    EXPECT_EQ(Copy(File("Given"), Table("orders", "-DELETE -BADDATA+ " + Path("bad.txt"))), "");
    EXPECT_EQ(Sql("select count(*) from orders"), "0\n");
    // The plus adds to the file. Without it the file is begun anew, which is why the two rows
    // stand here once although two loads refused them.
    EXPECT_EQ(Read("bad.txt"), "90|bad\n180|bad\n7|bad\n");
}

TEST_F(DatabaseShop, TextsThatAreTooLongAreTold) {
    Use(Server::Postgres);
    Rows({"Id", "Name"});
    Sql("create table orders (id varchar(5), name varchar(5))");
    Write("Given.txt", "1|J\u00F6rgs\n2|J\u00F6rgen\n");
    const std::string told = Copy(File("Given"), Table("orders"));
    EXPECT_NE(told.find("; column name takes 5 characters, and got 6; with"), told.npos) << told;
}

/// A trigger may keep the rows before the refused one, or undo the whole transaction.
TEST_F(DatabaseShop, TriggersOfSqliteDecideWhatStays) {
    Use(Server::Sqlite);
    Rows({"Id"});
    std::string rows;
    for (int i = 1; i <= 200; ++i) rows += std::to_string(i) + "\n";
    Write("Given.txt", rows);
    // With "fail" only row 90 is missing: 199 rows, the last of them 200. With "rollback" SQLite
    // ends the whole transaction, and nothing remains.
    const std::pair<std::string, std::string> cases[] = {{"fail", "199|200\n"}, {"rollback", "0|\n"}};
    for (const auto& [action, stored] : cases) {
        Sql("drop table if exists orders; create table orders (id integer); create trigger refuse before insert on "
            "orders when new.id = 90 begin select raise(" +
            action + ", 'not 90'); end");
        const std::string told = Copy(File("Given"), Table("orders", "-BADDATA bad.txt"));
        // The run complains only where rows were lost beyond the refused one.
        EXPECT_EQ(told.find("Row 90: [SQLite]not 90") != told.npos, action == "rollback") << told;
        EXPECT_EQ(Sql("select count(*), max(id) from orders"), stored) << action;
    }
}

/// Nobody could write any more if a load had read before it waits.
TEST_F(DatabaseShop, SqliteWaitsForWhoeverWrites) {
    Use(Server::Sqlite);
    Rows({"Id"});
    Sql("create table orders (id integer)");
    Write("Given.txt", "1\n");
    const std::string map = Make(File("Given"), Table("orders"));
    // A second writer takes the lock at once, leaves the file "begun" as a sign and holds on for
    // half a second before it commits.
    ChildProcess other({"sqlite3", "-cmd", ".timeout 5000", Path("shop.db"), "begin immediate",
                        "insert into orders values (2)", ".shell touch " + Path("begun") + "; sleep 0.5", "commit"});
    // Waits for that sign, or for the other's end, so a writer that fails to start does not keep
    // the loop going.
    while (!ReadTextFile(Path("begun")) && other.Wait({.time = std::chrono::milliseconds(10)}) == std::nullopt) {
    }
    const std::string told = Start({WEFT_LUMO, map});
    EXPECT_EQ(code_, 0) << told;
    EXPECT_EQ(other.Wait(), 0);
    // Both rows are there: the load has waited its turn and then written.
    EXPECT_EQ(Sql("select count(*) from orders"), "2\n");
}

/// Each row would wait as long as the one before.
TEST_F(DatabaseShop, NoRowIsToBlameWhenSqliteIsLocked) {
    Use(Server::Sqlite);
    // A tenth of a second is enough, as the lock will not go away.
    Write("odbc.ini", "[shop]\nDriver=SQLite3\nDatabase=" + Path("shop.db") + "\nTimeout=100\n");
    Rows({"Id"});
    Sql("create table orders (id integer)");
    Write("Given.txt", "1\n2\n");
    const std::string map = Make(File("Given"), Table("orders", "-BADDATA bad.txt"));
    // The map runs from within the sqlite3 session that holds the lock, so the lock lasts for the
    // whole run.
    const std::string told = Start({"sqlite3", Path("shop.db"), "begin immediate", ".shell '" WEFT_LUMO "' " + map});
    EXPECT_NE(told.find("Row 1: [SQLite]database is locked"), told.npos) << told;
    // The file was never made: a lock says nothing against the rows, and none may be sorted out
    // for it.
    EXPECT_EQ(Read("bad.txt"), "<none>");
}

/// Beside the map, a line for each call: who asked for what, and what became of it.
TEST_F(DatabaseShop, TellsCallsInAnAuditFile) {
    Use(Server::Sqlite);
    Rows({"Id", "Name"});
    Sql("create table orders (id integer unique, name varchar(40))");
    Write("Given.txt", "1|Smith\n2|Miller\n");
    // Reads the audit file without the time in front of each line, 26 characters that differ from
    // run to run. A shorter line would make substr throw.
    const auto told = [&] {
        std::string text;
        std::istringstream lines(Read("db.log"));
        constexpr size_t kTime = 26;
        for (std::string line; std::getline(lines, line);) text += line.substr(kTime) + "\n";
        return text;
    };
    const std::string loaded = "output 1  shop  table orders  2 rows  Success\n";
    const std::string map = Make(File("Given"), Table("orders", "-AUDIT+ db.log"));
    Start({WEFT_LUMO, map, "-R0"});
    EXPECT_EQ(told(), "Copy1  " + loaded);
    // The ids are there already and must be unique, so the second run fails. Its lines follow the
    // first one's because of the plus.
    Start({WEFT_LUMO, map, "-R0"});
    EXPECT_EQ(told().find("Copy1  " + loaded + "Copy1  output 1  shop  table orders  "), 0u) << told();
    EXPECT_NE(told().find("orders  0 rows  Failed to execute"), std::string::npos) << told();
    // Two lines for the failed run: the insert that did not work, and the end of its transaction.
    EXPECT_TRUE(told().ends_with("orders  0 rows  Rolled back\n")) << told();

    Catalog("<QUERY name='all'><SQLStmt>select * from orders</SQLStmt></QUERY>");
    EXPECT_EQ(Copy(Query("all", "-AUDITG db.log"), Table("orders", "-DELETE -AUDITG db.log")), "");
    // Without the plus the earlier lines are gone, yet both cards of one run write to the same
    // file without losing each other's line.
    EXPECT_EQ(told(), "Copy2  input 1  shop  select * from orders  2 rows  Success\nCopy2  " + loaded);
}

}  // namespace
}  // namespace weft::test
