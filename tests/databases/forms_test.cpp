// Rows in other forms than texts with delimiters.

#include "host/clock.h"
#include "tests/databases/database_shop.h"

namespace weft::test {
namespace {

// Types of a row without delimiters: 6 bytes of text, 5 digits, 3 bytes packed, 4 zoned, then
// integers of 4 bytes with the high byte first and of 2 with the low byte first. That makes 24
// bytes and a line feed. As no item is set off by a mark, a wrong width anywhere would shift
// whatever follows.
constexpr const char* kTypes = R"(<PI>UTF-8,ANALYZE
<NEWTREE>stock.qtt,[<ROOT>Stock]
<ITEM>Stock,Code
<CharTextWestern>[<SIZE>0,6],,[<Western>ASCII],[<PadText> ,[<PaddedToFixedSize>6,BYTES]]
<ITEM>Stock,Amount
<CharNumber>[<CharInt>{L-####},,[<TotalDigits>1,5],[<PadNumber>0,[<PaddedToFixedSize>5,CHARACTERS],RIGHT]],[<Western>ASCII]
<ITEM>Stock,Price
<BinaryNumber>[<Packed>3,2,+]
<ITEM>Stock,Change
<CharNumber>[<Zoned>2,YES,[<TotalDigits>4,4]],[<Western>ASCII]
<ITEM>Stock,Whole
<BinaryNumber>[<BinInt>4,YES,BIGENDIAN]
<ITEM>Stock,Half
<BinaryNumber>[<BinInt>2,YES,LITTLEENDIAN]
<GROUP>Stock,Row,,,,[<TypeSyntax>[<TERMINATOR>[<Literal>[<Western>ASCII],<LF>]],[<RELEASE>[<OneByteLiteral>!,[<Western>ASCII]]]]
<Sequence>NO,[<Explicit>[<Fixed>]]
<SequenceComponent>Code,[<Range>1,1]
<SequenceComponent>Amount,[<Range>1,1]
<SequenceComponent>Price,[<Range>1,1]
<SequenceComponent>Change,[<Range>1,1]
<SequenceComponent>Whole,[<Range>1,1]
<SequenceComponent>Half,[<Range>1,1]
<GROUP>Stock,Rows
<Sequence>
<SequenceComponent>Row,[<Range>0,S]
)";

constexpr const char* kMaps = R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE QMS>
<QMS path="stock.qms">
<Map name="Load">
  <Input>
    <Schema cardname="From" typetree="stock.qtt" type="Rows Stock"/>
    <SourceRule><GET><FILE_Source><FilePath>given.txt</FilePath></FILE_Source></GET></SourceRule>
  </Input>
  <Output>
    <Schema cardname="To" typetree="stock.qtt" type="Rows Stock"/>
    <TargetRule><PUT><DB_Target><Command>-DBTYPE ODBC -SOURCE shop -TABLE stock -PASSWORD secret</Command></DB_Target></PUT></TargetRule>
    <MapRule><objectset>Row:To</objectset><objectrule>=Row:From</objectrule></MapRule>
  </Output>
</Map>
<Map name="Unload">
  <Input>
    <Schema cardname="From" typetree="stock.qtt" type="Rows Stock"/>
    <SourceRule><GET><DB_Source>
      <Command>-DBTYPE ODBC -SOURCE shop -QUERY "select * from stock order by code"</Command>
    </DB_Source></GET></SourceRule>
  </Input>
  <Output>
    <Schema cardname="To" typetree="stock.qtt" type="Rows Stock"/>
    <TargetRule><PUT><FILE_Target><FilePath>got.txt</FilePath></FILE_Target></PUT></TargetRule>
    <MapRule><objectset>Row:To</objectset><objectrule>=Row:From</objectrule></MapRule>
  </Output>
</Map>
</QMS>
)";

/// No query file either: the cards' options tell all.
class MappedStock : public DatabaseShop {
  protected:
    /// Runs a map that loads the table, and one that unloads it.
    void LoadAndUnload(const char* types, const std::string& rows) {
        // The table has to exist by now, and Use must have picked the server. The types differ
        // from test to test, while the maps stay the same.
        Write("stock.qts", types);
        Write("stock.xml", kMaps);
        Write("given.txt", rows);
        // The order counts: Unload brings back what Load has just stored. Each map is built from
        // the same sources into a file of its own.
        for (const std::string map : {"Load", "Unload"}) {
            const std::string built = Start({WEFT_BUILDMAP, Path("stock.qts"), Path("stock.xml"), map, Path("")});
            // Ends this helper, not the test that called it, so the checks behind it run all the
            // same.
            ASSERT_EQ(code_, 0) << built;
            // Asked of both builds, though only Load has a password: the message is about the
            // source, not about the map that is picked.
            EXPECT_NE(built.find("stock.xml, line 11: the password stands readable in compiled maps"), built.npos)
                << built;
            const std::string output = Start({WEFT_LUMO, Path(map + ".qmc")});
            EXPECT_EQ(code_, 0) << map << ": " << output;
        }
    }
};

TEST_F(MappedStock, HoldsNumbersOfHostsInFixedRows) {
    using namespace std::string_literals;
    // What is written gets release characters beside its width, so this one comes back with another "!".
    const std::string rows = "A!B   00012\x01\x23\x4C"s + "012C" + "\x00\x00\x01\x02\x03\x00\n"s +
                             "X     -0007\x99\x99\x9D"s + "987P" + "\xFF\xFF\xFF\xFE\xFE\xFF\n"s;
    for (const Server server : {Server::Sqlite, Server::Postgres}) {
        Use(server);
        Sql("create table stock (code varchar(6), amount integer, price numeric(7,2), change numeric(6,2), "
            "whole integer, half smallint)");
        LoadAndUnload(kTypes, rows);
        // The blanks behind the codes are stored with them; in the numbers neither zeros in front
        // nor the way of writing are left.
        EXPECT_EQ(Sql("select * from stock order by code"),
                  "A!B   |12|12.34|1.23|258|3\nX     |-7|-999.99|-98.77|-2|-2\n");
        // Only the "!" within the first code gets another one, so the first row comes back one
        // byte longer, and the rest byte for byte.
        EXPECT_EQ(Read("got.txt"), std::string(rows).insert(1, "!"));
    }
}

// Both items are wider than their values: a number with blanks in front, up to 10 characters, and
// a date with blanks behind, up to 12.
constexpr const char* kPaddedTypes = R"(<PI>UTF-8,ANALYZE
<NEWTREE>stock.qtt,[<ROOT>Stock]
<ITEM>Stock,Price
<CharNumber>[<Decimal>{L-####'.'2##2},,,[<TotalDigits>3,9],[<PadNumber> ,[<PaddedToFixedSize>10,CHARACTERS],RIGHT]],[<Western>ASCII]
<ITEM>Stock,Due
<CharDatetime>[<Western>ASCII],{CCYY-MM-DD},[<PadText> ,[<PaddedToFixedSize>12,CHARACTERS]]
<GROUP>Stock,Row,,,,[<TypeSyntax>[<TERMINATOR>[<Literal>[<Western>ASCII],<LF>]]]
<Sequence>NO,[<Explicit>[<Delimited>[<DelimiterLiteral>[<Western>ASCII],|]],Places]
<SequenceComponent>Price,[<Range>1,1]
<SequenceComponent>Due,[<Range>1,1]
<GROUP>Stock,Rows
<Sequence>
<SequenceComponent>Row,[<Range>0,S]
)";

// Photo has no mark for its end that its own bytes could not contain, so Length in front tells how
// many belong to it. There is no release character in this row.
constexpr const char* kPhotoTypes = R"(<PI>UTF-8,ANALYZE
<NEWTREE>stock.qtt,[<ROOT>Stock]
<ITEM>Stock,Code
<CharTextWestern>[<SIZE>0,6],,[<Western>ASCII]
<ITEM>Stock,Length
<CharNumber>[<CharInt>{####},,[<TotalDigits>1,9]],[<Western>ASCII]
<ITEM>Stock,Photo
<BinaryText>[<SIZE>0,S]
<GROUP>Stock,Row,,,,[<TypeSyntax>[<TERMINATOR>[<Literal>[<Western>ASCII],<LF>]]]
<Sequence>NO,[<Explicit>[<Delimited>[<DelimiterLiteral>[<Western>ASCII],|]],Places]
<SequenceComponent>Code,[<Range>1,1]
<SequenceComponent>Length,[<Range>0,1],,,EXCLUDESELF
<SequenceComponent>Photo,[<Range>0,1]
<GROUP>Stock,Rows
<Sequence>
<SequenceComponent>Row,[<Range>0,S]
)";

/// Their length stands in front of them, and is no column.
TEST_F(MappedStock, BytesAreOneColumn) {
    using namespace std::string_literals;
    // The 4 bytes of the first photo include a NUL, a line feed and a "|", each of which would end
    // something if the length were not obeyed. The "!" of the second is plain data, and the third
    // row has no photo.
    const std::string rows = "a|4|\x00\n|\xFF\nb|1|!\nc\n"s;
    for (const Server server : {Server::Sqlite, Server::Postgres}) {
        Use(server);
        Sql("create table stock (code varchar(6), photo "s + (isPostgres_ ? "bytea)" : "blob)"));
        LoadAndUnload(kPhotoTypes, rows);
        // Two columns take three items. The missing photo is stored as NULL, not as zero bytes,
        // and so has no length.
        EXPECT_EQ(Sql("select code, length(photo) from stock order by code"), "a|4\nb|1\nc|\n");
        EXPECT_EQ(Read("got.txt"), rows);

        // The same where only the command line tells that the card is that of a database.
        const std::string output = Start({WEFT_LUMO, Path("Unload.qmc"), "-IF1", "given.txt", "-OADB1",
                                          "-DBTYPE ODBC -SOURCE shop -TABLE stock -DELETE"});
        EXPECT_EQ(code_, 0) << output;
        // The table was full already. With -DELETE the old rows go first; without it there would
        // be six.
        EXPECT_EQ(Sql("select code, length(photo) from stock order by code"), "a|4\nb|1\nc|\n");
    }
}

/// What fills an item up is no part of its number or date.
TEST_F(MappedStock, PaddedItemsReachTheirColumns) {
    // Ten and twelve characters wide, as kPaddedTypes wants them.
    const std::string rows = "     12.50|2024-02-03  \n     -0.25|2024-12-31  \n";
    Use(Server::Sqlite);
    // The price goes into a column named code, because Unload sorts by that name.
    Sql("create table stock (code numeric(9,2), due date)");
    LoadAndUnload(kPaddedTypes, rows);
    EXPECT_EQ(Sql("select * from stock order by due"), "12.5|2024-02-03\n-0.25|2024-12-31\n");
    // Sorted by number, -0.25 comes first, so the file has the rows in the other order than it was
    // given; the blanks are put back on the way out.
    EXPECT_EQ(Read("got.txt"), "     -0.25|2024-12-31  \n     12.50|2024-02-03  \n");
}

TEST_F(DatabaseShop, WrongValuesAreToldWithTheirCard) {
    Use(Server::Sqlite);
    Spelled("Price", "{####}");
    Row({{"Price", 0, 1}});
    Catalog("<QUERY name='all'><SQLStmt>select price from orders</SQLStmt></QUERY>");
    // A text column, so the database takes 'x' without complaint, and the fault shows only when
    // the card's item, which wants digits, reads it.
    Sql("create table orders (price text); insert into orders values ('x')");
    const std::string output = Start({WEFT_LUMO, Make(Query("all"), File("Got"))});
    // The message names the card and the line within it, which leads straight to the row.
    EXPECT_NE(output.find("\n  input card 1 line 1: "), std::string::npos) << output;
}

/// Databases have one way to write a number or a date. In texts nothing changes.
TEST_F(DatabaseShop, RowsThatAMapCannotHoldAreRefused) {
    Use(Server::Sqlite);
    std::vector<std::string> names;
    for (int i = 0; i < 1200; ++i) names.push_back("C" + std::to_string(i));
    Rows(names);
    shop_.Map("Wide", {File("Given")}, {Table("wide")}, {{"Row:Target", "=Row:Given"}});
    // The refusal comes while the map is compiled, before any database is asked. In that case
    // `object` holds the message with the number of columns.
    const Workshop::Result result = shop_.TryCompile("Wide");
    EXPECT_EQ(result.status, kCompileOutputDatabase);
    EXPECT_NE(result.object.find("1200 columns"), std::string::npos) << result.object;
}

TEST_F(DatabaseShop, ItemsSpellNumbersAndDatesTheirWay) {
    // A date of month and day alone gets the current year, so its expected value cannot be written
    // down as a constant.
    const std::string thisYear = std::to_string(LocalNow().year);
    // Each case is one column: how the item spells the value, the value, the column's type and
    // what is stored. V2 marks two decimals without a point, so 1251 becomes 12.51 and -005
    // becomes -0.05. In a varchar the same 1251 stays as it is, since only the column's type asks
    // for another form. Both servers must print the stored value alike: 12.50 would not do, as
    // SQLite shows 12.5.
    const struct {
        const char *pattern, *value, *type;
        std::string stored;
    } cases[] = {
        {"{L-####V2}", "1251", "numeric(10,2)", "12.51"},
        {"{L-####V2}", "-005", "numeric(10,2)", "-0.05"},
        {"{L-#'.'###','2##2}", "1.234,56", "numeric(10,2)", "1234.56"},
        {"{####','2##2T[-]}", "7,25-", "real", "-7.25"},
        {"{DD/MM/YY}", "03/02/24", "date", "2024-02-03"},
        {"{YY-MM-DD}", "24-02-03", "date", "2024-02-03"},
        {"{MMDD}", "0203", "date", thisYear + "-02-03"},
        {"{DD.MM.CCYY}", "03.02.2024", "date", "2024-02-03"},
        {"{CCYY}", "1999", "date", "1999-01-01"},
        {"{CCYYMMDD}{HH24MM}", "202402031030", "timestamp", "2024-02-03 10:30:00"},
        {"{HH24:MM}", "10:30", "time", "10:30:00"},
        {"{L-####V2}", "1251", "varchar(9)", "1251"},
        {"{DD/MM/YY}", "03/02/24", "varchar(9)", "03/02/24"},
    };
    std::vector<Workshop::Part> parts;
    std::string columns, given, stored;
    for (const auto& [pattern, value, type, text] : cases) {
        // Taken before the item is added, so names begin with c0.
        const std::string name = "c" + std::to_string(parts.size());
        Spelled(name, pattern);
        parts.push_back({name});
        // Columns, given values and stored values grow side by side, so that one row tries the
        // whole list at once.
        columns += (columns.empty() ? "" : ", ") + name + " " + type;
        given += (given.empty() ? "" : "|") + std::string(value);
        stored += (stored.empty() ? "" : "|") + text;
    }
    Row(parts);
    Write("Given.txt", given + "\n");
    for (const Server server : {Server::Sqlite, Server::Postgres}) {
        Use(server);
        Catalog("<QUERY name='all'><SQLStmt>select * from orders</SQLStmt></QUERY>");
        Sql("create table orders (" + columns + ")");
        // Copy answers with an empty text when the map has run well, else with what went wrong.
        EXPECT_EQ(Copy(File("Given"), Table("orders")), "");
        EXPECT_EQ(Sql("select * from orders"), stored + "\n");
        EXPECT_EQ(Copy(Query("all"), File("Got")), "");
        // On the way back each item spells its value as the file had it, though the database has
        // kept only the plain form.
        EXPECT_EQ(Read("Got.txt"), given + "\n");

        // The same where only the command line tells that the cards are those of a database.
        const std::string files = Make(File("Given"), File("Got")), all = "-DBTYPE ODBC -SOURCE shop ";
        // Otherwise the text of the copy before would still stand there, and a run that wrote
        // nothing would pass.
        Write("Got.txt", "");
        // The map has two file cards, and the option turns its output into a table. -DELETE clears
        // the row of the copy above, else there would be two.
        Start({WEFT_LUMO, files, "-OADB1", all + "-TABLE orders -DELETE"});
        EXPECT_EQ(Sql("select * from orders"), stored + "\n");
        Start({WEFT_LUMO, files, "-IADB1", all + "-QUERY 'select * from orders'"});
        EXPECT_EQ(Read("Got.txt"), given + "\n");
    }
}

/// Items that have a zone get it, also in the hour that comes twice; all others are told when the clocks differ.
TEST_F(DatabaseShop, MomentsComeWithTheirZone) {
    Use(Server::Postgres);
    // The session gets its zone from the data source, not from the machine, so the offsets below
    // hold anywhere.
    Write("odbc.ini", PostgresServer::Shared().DataSource("shop") + "ConnSettings=SET TIME ZONE 'Europe/Berlin'\n");
    shop_.Item("Id", kCharsetUtf8);
    Spelled("At", "{CCYY-MM-DD}T{HH24:MM:SS+/-ZZ:ZZ}");
    Row({{"Id", 0, 1}, {"At", 0, 1}});
    // The clocks go back between the first two moments: 00:30 UTC is 02:30 with +02:00, and 01:30
    // UTC is 02:30 with +01:00. Without the offset both would read the same.
    Sql("create table moments (id integer, at timestamptz); create table twins (id integer, at timestamptz); "
        "insert into moments values (1, '2024-10-27 00:30+00'), (2, '2024-10-27 01:30+00'), (3, null)");
    // The queries also differ in form: one ends with a semicolon; one begins with a comment,
    // stands in parentheses and has no semicolon; one inserts a row and hands it back.
    Catalog(
        "<QUERY name='all'><SQLStmt>select id, at from moments order by id;</SQLStmt></QUERY>"
        "<QUERY name='open'><SQLStmt>-- without an end\n(values (4, timestamptz 'infinity'), (5, timestamptz "
        "'-infinity'), "
        "(6, timestamptz '1890-01-01 12:00+00'))</SQLStmt></QUERY>"
        "<QUERY name='new'><SQLStmt>with new as (insert into moments values (7, '2024-07-01 10:00+00') returning *) "
        "select * from new</SQLStmt></QUERY>");
    EXPECT_EQ(Copy(Query("all"), File("Got")), "");
    EXPECT_EQ(Read("Got.txt"), "1|2024-10-27T02:30:00+02:00\n2|2024-10-27T02:30:00+01:00\n3\n");
    EXPECT_EQ(Copy(Query("all"), Table("twins")), "");
    // From table to table the moments pass through cards as well; an offset lost there would move
    // one of them by an hour, and it would be listed here.
    EXPECT_EQ(Sql("select * from moments except select * from twins"), "");
    EXPECT_EQ(Copy(Query("open"), File("Got")), "");
    // The two infinities become the last and the first moment that a card can spell. In 1890
    // Berlin was 53 minutes and 28 seconds ahead, so 12:00 UTC was 12:53:28 there. The seconds are
    // left out of time and offset alike, and 12:53:00+00:53 is still the same moment.
    EXPECT_EQ(Read("Got.txt"),
              "4|9999-12-31T23:59:59+00:00\n5|0001-01-01T00:00:00+00:00\n6|1890-01-01T12:53:00+00:53\n")
        << "28 seconds of the offset of those days have no place there";
    EXPECT_EQ(Copy(Query("new"), File("Got")), "");
    EXPECT_EQ(Read("Got.txt"), "7|2024-07-01T12:00:00+02:00\n");
}

/// Databases write small numbers as 1e-06.
TEST_F(DatabaseShop, FloatingNumbersHaveNoExponentInCards) {
    // Up to nine decimals, and none when the number is whole, as the large ones show.
    Spelled("Small", "{L-####['.'0##9]}");
    Spelled("Large", "{L-####['.'0##9]}");
    Row({{"Small"}, {"Large"}});
    for (const Server server : {Server::Sqlite, Server::Postgres}) {
        Use(server);
        Sql("create table t (small double precision, large real)");
        // The large values are exact even in a real of four bytes, so both servers give the same
        // digits.
        Sql("insert into t values (1e-06, 1.5e+07), (-2.5e-05, -1e+08)");
        Catalog("<QUERY name='all'><SQLStmt>select * from t</SQLStmt></QUERY>");
        EXPECT_EQ(Copy(Query("all"), File("Got")), "");
        EXPECT_EQ(Read("Got.txt"), "0.000001|15000000\n-0.000025|-100000000\n");
    }
}

/// Such columns also say how long something takes.
TEST_F(DatabaseShop, TimesMayBeLongerThanADay) {
    // 838:59:59 is far beyond 24 hours and -12:30:15 goes backwards, so neither may be treated as
    // a time of day.
    Use(Server::Sqlite);
    Rows({"Lasts"});
    Sql("create table calls (lasts time); insert into calls values ('838:59:59'), ('-12:30:15'), ('07:08:09')");
    Catalog("<QUERY name='all'><SQLStmt>select lasts from calls</SQLStmt></QUERY>");
    EXPECT_EQ(Copy(Query("all"), File("Got")), "");
    EXPECT_EQ(Read("Got.txt"), "838:59:59\n-12:30:15\n07:08:09\n");

    Write("Given.txt", "-00:30:00\n");
    // The sign stands at the hour, and an hour of 0 cannot carry one. The value is refused, since
    // it would be stored as half an hour forwards.
    const std::string refused = Copy(File("Given"), Table("calls"));
    EXPECT_NE(refused.find("'-00:30:00' is no value"), std::string::npos) << "half an hour without its sign";
}

/// The second byte of "\u30DD" is that of "|" there.
TEST_F(DatabaseShop, CardsHaveCharactersOfTheirOwn) {
    Use(Server::Sqlite);
    Rows({"Id", "Name"}, kCharsetShiftJis);
    Sql("create table orders (id integer, name varchar(9))");
    Catalog("<QUERY name='all'><SQLStmt>select * from orders</SQLStmt></QUERY>");
    // Twice the character whose bytes are 83 7C, then a "|" behind its release character. Read
    // byte by byte, the first 7C would already end the name.
    Write("Given.txt", "1|\x83\x7C\x83\x7C!|\n");
    EXPECT_EQ(Copy(File("Given"), Table("orders")), "");
    EXPECT_EQ(Sql("select name from orders"), "\u30DD\u30DD|\n");
    EXPECT_EQ(Copy(Query("all"), File("Got")), "");
    EXPECT_EQ(Read("Got.txt"), Read("Given.txt"));

    // The euro sign has no place in this character set, so it cannot reach the card.
    Sql("update orders set name = '5 \u20AC'");
    const std::string told = Start({WEFT_LUMO, Make(Query("all"), File("Got"))});
    // The run names the column and the character, so that the loss does not go unseen.
    EXPECT_NE(told.find("Column name lost \u20AC, which SJIS lacks"), told.npos) << told;
}

}  // namespace
}  // namespace weft::test
