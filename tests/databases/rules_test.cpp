/*
 * Runs compiled maps against a Postgres server and checks what passes between files, rules and
 * tables. The tests set up their tables with Sql, describe the data with shop_, Rows or Catalog,
 * and then run a map through Start or Copy. Afterwards they compare output files and a fresh Sql
 * query with the expected text. Tables, data source entries and input files must be in place
 * before the run. After a Start, code_ holds the exit code, and the returned text holds what the
 * run told.
 */
#include "tests/databases/database_shop.h"

namespace weft::test {
namespace {

class Postgres : public DatabaseShop {
  protected:
    // Chosen in the constructor, so that the server is settled before a test body sends its first
    // Sql.
    Postgres() { Use(Server::Postgres); }
};

// One map holds all the rules, a card for each, so that statements which fail stand between others
// whose effects must last.
TEST_F(Postgres, RulesAskDatabases) {
    // Doubled quotes are SQL's own escape, so the first name is stored as O'Brien ("Bob"). The
    // second name is the plain text :bind(1), which must not be taken for a binding when it stands
    // inside a quoted literal.
    Sql("create table people (id integer, name text, born date, photo bytea); "
        "insert into people values (1, 'O''Brien (\"Bob\")', '1970-01-02', '\\x00ff7c'), (2, ':bind(1)', null, null); "
        "create function twice(n integer) returns integer language sql as 'select 2 * n'; "
        "create function many(n integer) returns text language sql as 'select repeat(''x'', n)'; "
        "create procedure halve(n integer, inout half integer) language plpgsql as 'begin half := n / 2; end'; "
        "create function parts(whole text, out head text, out tail text) language sql as "
        "'select left(whole, 1), substr(whole, 2)'; "
        "create function odd(is_odd boolean) returns uuid language sql as "
        "$$select '123E4567-E89B-12D3-A456-42661417400F'::uuid$$; "
        "create procedure add_one() language sql as $$insert into people values (11, 'one')$$; "
        "create function none_given(out a integer, out b text) language sql as $$select 7, 'seven'::text$$");
    // Pairs of a rule and the text its card must hold. Order matters: the count of 'one' is 1
    // because add_one was called earlier. A photo comes back as its length, a bar and its bytes:
    // 33 7C is "3|", then 00 FF 7C. With several columns, or in DBQUERY, a ! goes before each |
    // and ! of the data, so O|Brien! becomes O!|Brien!!, while a DBLOOKUP of one column leaves it
    // alone.
    const std::pair<const char*, const char*> cases[] = {
        {R"~(DBLOOKUP("select name from people where id = :bind(1)", "shop.qdq", "shop"))~", "O'Brien (\"Bob\")"},
        {R"~(DBLOOKUP("select id from people where name = :bind('O''Brien (""Bob"")') and 1 = :bind([N] 1)", "shop.qdq", "shop"))~",
         "1"},
        {R"~(DBLOOKUP("select name from people where name = ':bind(1)'", "shop.qdq", "shop"))~", ":bind(1)"},
        {R"~(DBLOOKUP("select :bind('[1]x') || :bind('[T] [1] x')", "shop.qdq", "shop"))~", "[1]x[1] x"},
        {R"~(DBLOOKUP("select id from people where id = :bind([N]:1)", "shop.qdq", "shop"))~", "1"},
        {R"~(DBLOOKUP("select '%WORD%' || :bind('" + SUBSTITUTE(Given, "'", "''") + "')", "shop.qdq", "shop"))~",
         "mine%WORD%'"},
        {R"~(DBLOOKUP("select id from people where id = 7", "shop.qdq", "shop"))~", ""},
        {R"~(DBQUERY("select id, born from people order by id", "shop.qdq", "shop"))~", "1|1970-01-02\r\n2|\r\n"},
        {R"~(STREAMTOHEXTEXT(DBLOOKUP("select photo from people where id = 1", "shop.qdq", "shop")))~", "337C00FF7C"},
        {R"~(DBLOOKUP("CALL ?= twice(21)", "shop.qdq", "shop"))~", "42"},
        {R"~(NUMBERTOTEXT(SIZE(DBLOOKUP("CALL ?= many(60000)", "shop.qdq", "shop"))))~", "60000"},
        {R"~(NUMBERTOTEXT(SIZE(DBLOOKUP("CALL ?= many(70000)", "shop.qdq", "shop"))))~", "70000"},
        {R"~(DBLOOKUP("CALL ?= odd(1)", "shop.qdq", "shop"))~", "123e4567-e89b-12d3-a456-42661417400f"},
        {R"~(DBQUERY("CALL add_one", "shop.qdq", "shop"))~", ""},
        {R"~(DBLOOKUP("select count(*) from people where name = 'one'", "shop.qdq", "shop"))~", "1"},
        {R"~(DBLOOKUP("call none_given", "shop.qdq", "shop"))~", "7|seven"},
        {R"~(DBLOOKUP("select 42", "-DBTYPE ODBC -SOURCE shop"))~", "42"},
        {R"~(GET("DB", "-DBTYPE ODBC -SOURCE shop " + MID(Given, 99, 1) + " -QUERY 'select 42'"))~", "42\r\n"},
        {R"~(DBQUERY("insert into people values (9, 'nine')", "shop.qdq", "shop"))~", ""},
        {R"~(VALID(DBLOOKUP("select 1 / 0", "shop.qdq", "shop"), LASTERRORMSG()))~",
         "Failed to execute the SQL statement: ERROR: division by zero;\nError while executing the query"},
        {R"~(VALID(PUT("DB", "-DBTYPE ODBC -SOURCE shop -TABLE people", "no number|<CR><LF>"), "refused"))~",
         "refused"},
        {R"~(VALID(PUT("DB", "-DBTYPE ODBC -SOURCE shop -TABLE people", "5|five||"), "refused"))~", ""},
        {R"~(VALID(PUT("DB", "-DBTYPE ODBC -SOURCE shop -TABLE people", "6|!<LF>six<LF>||<LF>"), "refused"))~", ""},
        {R"~(DBLOOKUP("call halve(12, ?)", "shop.qdq", "shop"))~", "6"},
        {R"~(DBLOOKUP("call parts('a,b(c)', ?, ?)", "shop.qdq", "shop"))~", "a|,b(c)"},
        {R"~(DBLOOKUP("call parts(:bind('[T] a,b(c)'), ?, ?);", "shop.qdq", "shop"))~", "a|,b(c)"},
        {R"~(DBLOOKUP("call halve('12', ?/'5')", "shop.qdq", "shop"))~", "6"},
        {R"~(VALID(DBLOOKUP("CALL ?= twice(21) and more", "shop.qdq", "shop"), "refused"))~", "refused"},
        {R"~(DBLOOKUP("select 'O|Brien!'", "shop.qdq", "shop"))~", "O|Brien!"},
        {R"~(DBLOOKUP("select 'O|Brien!', 1", "shop.qdq", "shop"))~", "O!|Brien!!|1"},
        {R"~(DBQUERY("select 'O|Brien!'", "shop.qdq", "shop"))~", "O!|Brien!!\r\n"},
        {R"~(DBLOOKUP("select time '10:11:12.123456', date '20231-12-01'", "shop.qdq", "shop"))~",
         "10:11:12.123456|9999-12-31"},
    };
    shop_.Item("Text", kCharsetUtf8);
    // Together with WORD=mine this shows when words are replaced: the %WORD% written in the
    // statement becomes mine, but the same text arriving as a bound value stays, which gives
    // mine%WORD%'. The closing quote is why the rule has to double quotes before it builds the
    // :bind.
    Write("Given.txt", "%WORD%'");
    Write("names.txt", "WORD=mine");
    Write("vrx.ini", "[Execution]\nResourceCfgFile=" + Path("names.txt"));
    std::vector<CardOf> cards;
    std::vector<RuleOf> rules;
    for (const auto& [rule, text] : cases) {
        // The number is taken before the card is added, so the first is Value0 and card i belongs
        // to cases[i]; the comparison below relies on that.
        cards.push_back({"Value" + std::to_string(cards.size()), "Text"});
        rules.push_back({cards.back().name, std::string("=") + rule});
    }
    shop_.Map("Ask", {{"Given", "Text"}}, cards, rules);
    // A true result means that writing failed, and without the map there is nothing to start.
    ASSERT_FALSE(WriteFileSafely(Path("Ask.qmc"), ByteView(shop_.TryCompile("Ask").file)));
    const std::string output = Start({WEFT_LUMO, Path("Ask.qmc")});
    // Zero is expected although some statements fail, since VALID catches those failures inside
    // their rules.
    EXPECT_EQ(code_, 0) << output;
    for (size_t i = 0; i < cards.size(); ++i)
        EXPECT_EQ(Read(cards[i].name + ".txt"), cases[i].second) << cases[i].first;
    // In Postgres an error spoils the whole open transaction. Row 9 was inserted before the
    // division by zero, so it stays only if such an error does not take earlier work with it.
    EXPECT_EQ(Sql("select name from people where id = 9"), "nine\n") << "what failed later undid it";
    EXPECT_EQ(Sql("select name from people where id = 5"), "five\n") << "no line end stands behind it";
    // Sql ends its row with a line end of its own. The name is therefore LF, six, LF: the first LF
    // was escaped with !, the second stands before the bar, and the one after the last bar merely
    // ended the row.
    EXPECT_EQ(Sql("select name from people where id = 6"), "\nsix\n\n") << "only the last one is none of its data";
}

/// Its client would undo all that was done before, if it were told to call a procedure as a function.
TEST_F(Postgres, ProceduresUndoNothing) {
    Sql("create table people (id integer); create procedure halve(n integer, inout half integer) language plpgsql as "
        "'begin half := n / 2; end'");
    shop_.Item("Text", kCharsetUtf8);
    Write("Nothing.txt", "");
    // One comes first, so its row is already inserted when Two calls the procedure. A call that
    // failed and rolled back would lose the 9 even if a second attempt then gave the right 6.
    shop_.Map("Ask", {{"Nothing", "Text"}}, {{"One", "Text"}, {"Two", "Text"}},
              {{"One", R"~(=DBQUERY("insert into people values (9)", "shop.qdq", "shop"))~"},
               {"Two", R"~(=DBLOOKUP("call halve(12, ?)", "shop.qdq", "shop"))~"}});
    ASSERT_FALSE(WriteFileSafely(Path("Ask.qmc"), ByteView(shop_.TryCompile("Ask").file)));
    const std::string output = Start({WEFT_LUMO, Path("Ask.qmc")});
    EXPECT_EQ(code_, 0) << output;
    EXPECT_EQ(Read("Two.txt"), "6");
    EXPECT_EQ(Sql("select * from people"), "9\n");
}

/// Nobody must take a question that failed for one without an answer.
TEST_F(Postgres, FailedQuestionsAreTold) {
    // The table stays empty, so the first question succeeds without finding a row.
    Sql("create table people (id integer)");
    Rows({"Id"});
    Write("Given.txt", "1\n2\n");
    // The old entries are read back and kept, because shop is still needed. A server name that
    // starts with a slash is a socket directory to the Postgres client, so this connection fails
    // without asking the network.
    Write("odbc.ini", Read("odbc.ini") + "[away]\nDriver=PostgreSQL Unicode\nServername=/nowhere\nDatabase=shop\n");
    const std::pair<std::string, std::string> cases[] = {
        {R"~("select id from people where id = :bind(1)", "-DBTYPE ODBC -SOURCE shop")~", ""},
        {R"~("select id from nobody", "-DBTYPE ODBC -SOURCE shop")~", "relation \"nobody\" does not exist"},
        {R"~("select id from people", "-DBTYPE ODBC -SOURCE away")~", "Failed to connect to the database: away: "},
    };
    for (const auto& [question, reason] : cases) {
        const std::string map = Make(File("Given"), File("Got"), "=IF(PRESENT(DBLOOKUP(" + question + ")), Row:Given)");
        const std::string told = Start({WEFT_LUMO, map});
        EXPECT_EQ(code_, 0) << told;
        // The failure must be told exactly when a reason is expected; a question that merely finds
        // nothing must stay silent.
        EXPECT_EQ(told.find("DBLOOKUP failed") != told.npos, !reason.empty()) << told;
        // An empty reason is found in any text, so for the first case the check above is the one
        // that counts.
        EXPECT_NE(told.find(reason), told.npos) << told;
    }
}

/// Without its zone a time would be another one.
TEST_F(Postgres, TimesKeepTheirZones) {
    Rows({"Id", "At"});
    Sql("create table orders (id integer, at timestamptz)");
    // The offsets must be applied: 10:00 at +02 is 08:00 in UTC, and 10:00 at -05:30 is 15:30. The
    // second row also has a T, a fraction and a Z.
    Write("Given.txt", "1|2024-01-01 10:00:00+02\n2|2024-01-01T10:00:00.5Z\n3|2024-01-01 10:00:00-05:30\n");
    EXPECT_EQ(Copy(File("Given"), Table("orders")), "");
    // Asking for UTC makes the answer independent of the time zone of the session.
    EXPECT_EQ(Sql("select id, at at time zone 'UTC' from orders order by id"),
              "1|2024-01-01 08:00:00\n2|2024-01-01 10:00:00.5\n3|2024-01-01 15:30:00\n");
}

/// "Valid to" has no end.
TEST_F(Postgres, InfinityIsTold) {
    Rows({"Id", "Day", "Moment"});
    // The column moment keeps no fractions of a second, so its greatest value ends in 23:59:59.
    Sql("create table prices (id integer, day date, moment timestamp(0)); insert into prices values (1, 'infinity', "
        "'infinity'), (2, '2024-02-29', '-infinity')");
    Catalog("<QUERY name='all'><SQLStmt>select * from prices order by id</SQLStmt></QUERY>");
    const std::string told = Start({WEFT_LUMO, Make(Query("all"), File("Taken"))});
    EXPECT_EQ(code_, 0) << told;
    // Infinity becomes the last day of year 9999 and -infinity the first day of year 1, while the
    // ordinary date beside it stays as it is.
    EXPECT_EQ(Read("Taken.txt"), "1|9999-12-31|9999-12-31 23:59:59\n2|2024-02-29|0001-01-01 00:00:00\n");
    // The values were replaced, so the run succeeds but must say so.
    EXPECT_NE(told.find("infinity or -infinity"), told.npos) << told;
    EXPECT_NE(told.find("0001-01-01"), told.npos) << told;
}

/// As the database writes them, whatever its client makes of them.
TEST_F(Postgres, UnusualTypesComeBackAsTheyWere) {
    // Both tables share one column list, so that their contents can be compared as text.
    const std::string columns = " (flags bit(3), id uuid, place inet, amount money, data json, span int4range)";
    Sql("create table orders" + columns + "; create table copies" + columns +
        "; insert into orders values ('101', '123e4567-e89b-12d3-a456-42661417400f', '10.0.0.1', 1234.5, '{}', "
        "'[1,2)')");
    Rows({"Flags", "Id", "Place", "Amount", "Data", "Span"});
    Catalog("<QUERY name='all'><SQLStmt>select * from orders</SQLStmt></QUERY>");
    EXPECT_EQ(Copy(Query("all"), Table("copies")), "");
    EXPECT_EQ(Sql("select * from copies"), Sql("select * from orders"));
    EXPECT_EQ(Copy(Query("all"), File("Got")), "");
    // Postgres writes money with its sign and separators, so 1234.5 is read as $1,234.50, and that
    // same text must be accepted when it goes into copies.
    EXPECT_EQ(Read("Got.txt"), "101|123e4567-e89b-12d3-a456-42661417400f|10.0.0.1|$1,234.50|{}|[1,2)\n");
}

/// Some clients make a 0 of each word for a column that they take for a bit.
TEST_F(Postgres, BitsTakeWordsForTruth) {
    // With this setting the ODBC driver reports boolean columns as bits instead of characters. The
    // line has to follow the shop entry directly to belong to it.
    Write("odbc.ini", PostgresServer::Shared().DataSource("shop") + "BoolsAsChar=0\n");
    Sql("create table orders (id integer, paid boolean)");
    Rows({"Id", "Paid"});
    // Words and digits both count, F in either case, and an empty field becomes null rather than
    // false.
    Write("Given.txt", "1|true\n2|F\n3|1\n4|0\n5|\n");
    EXPECT_EQ(Copy(File("Given"), Table("orders")), "");
    EXPECT_EQ(Sql("select id, paid from orders order by id"), "1|t\n2|f\n3|t\n4|f\n5|\n");
    Write("Given.txt", "6|perhaps\n");
    // A word that is neither true nor false must be refused by name, not stored as false.
    EXPECT_NE(Copy(File("Given"), Table("orders")).find("'perhaps'"), std::string::npos);
}

/// A row a call, into functions and into what is no function. Of several with one name the first one counts.
TEST_F(Postgres, ProceduresTakeRows) {
    Rows({"Id", "Name"});
    // In ODBC catalog searches an underscore stands for any character, so a search for take_one
    // can also find takeXone, whose parameter is a date. The two keep procedures differ in their
    // number of parameters, and the one used stores the id negated, which tells its rows from
    // those of take_one.
    Sql("create table orders (id integer, name text); "
        "create function take_one(id integer, name text) returns integer language sql as "
        "'insert into orders values (id, name) returning id'; "
        "create procedure \"takeXone\"(other date) language sql as 'select 1'; "
        "create procedure keep(id integer, name text) language sql as 'insert into orders values (-id, name)'; "
        "create procedure keep(id integer, name text, other date) language sql as 'select 1'");
    // The first name would end the statement if it were pasted into it, so it must arrive as plain
    // data. The second row has no name at all.
    Write("Given.txt", "1|x'); DROP TABLE orders; --\n2\n3|three\n");
    // The function returns a value and the procedure does not, yet both take the same rows. PUBLIC
    // in capitals must still find the schema public.
    for (const char* procedure : {"PUBLIC.take_one", "keep"}) {
        EXPECT_EQ(Copy(File("Given"), Table("", std::string("-PROCEDURE ") + procedure)), "") << procedure;
    }
    // Three rows through two calls make six: ids 1 to 3 from take_one, -1 to -3 from keep.
    EXPECT_EQ(Sql("select * from orders order by id"),
              "-3|three\n-2|\n-1|x'); DROP TABLE orders; --\n1|x'); DROP TABLE orders; --\n2|\n3|three\n");
    EXPECT_NE(Copy(File("Given"), Table("", "-PROCEDURE nobody")), "");
}

}  // namespace
}  // namespace weft::test
