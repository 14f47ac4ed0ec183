/*
 * Sends structured and very large values from a text file into a table and back, and compares the
 * result with the text. Each test first builds the types that describe a line, then loads, looks
 * at the table with plain SQL, and unloads through a query. In the first test objects and arrays
 * are nested groups in brackets; in the second, texts and binary values run to megabytes.
 */
#include <algorithm>

#include "tests/databases_oracle/oracle_shop.h"
#include "tests/treestore/edit_types.h"

namespace weft::test {
namespace {

TEST_F(OracleShop, ObjectsAndListsAreGroups) {
    for (const char* item : {"Id", "Street", "Town", "Since", "Colour", "End"}) shop_.Item(item, 0, 0, 0);
    // The brackets show where a group ends, so Place can lie inside Address although both part
    // their members with the same sign.
    const auto brackets = [&](const std::string& group) {
        shop_.Delimit(group, "|");
        shop_.Control(group, kControlInitiator, "[");
        shop_.Control(group, kControlTerminator, "]");
    };
    shop_.Group("Place", {{"Town", 0, 1}, {"Since", 0, 1}}, kFormatDelimited);
    brackets("Place");
    shop_.Group("Address", {{"Street", 0, 1}, {"Place", 0, 1}}, kFormatDelimited);
    brackets("Address");
    // A maximum of 0 sets no limit here: the first row brings three colours.
    shop_.Group("Colours", {{"Colour", 0, 0}}, kFormatDelimited);
    brackets("Colours");
    Row({{"Id"}, {"Address", 0, 1}, {"Colours", 0, 1}, {"End", 0, 1}});

    Sql("create type place_t as (town varchar2(30), since date);"
        "create type address_t as (street varchar2(30), place place_t);"
        "create table people (id number, address address_t, colours varchar2(20)[], rest varchar2(10))");
    Queries({{"all", "select * from people order by id"}});
    // The values hold quotes, commas, braces and backslashes, which have a meaning in PostgreSQL's
    // own notation for objects and arrays. The ! keeps the bracket behind it from ending the list.
    // In the third row NULL is a word and must not turn into a missing value.
    const std::string rows =
        "1|[Main \"St\"|[Paris, France|2004-07-15 00:00:00]]|[r!]d|a,b|\\{x\\}]|end\n"
        "2|[|[Rome]]||end\n"
        "3||[NULL]|end\n";
    std::string given = rows;
    const std::string day = "2004-07-15 00:00:00";
    Write("Given.txt", given.replace(given.find(day), day.size(), day + ".7"));  // a DATE has no parts of seconds
    const std::string loaded = Copy(File("Given"), Table("people", "-TRACE " + Path("trace.txt")));
    EXPECT_EQ(code_, 0) << loaded << Read("trace.txt");
    // In the first row the third colour \{x\} and the first, r]d, join to \{x\}r]d. The other rows
    // have no third colour, and joining with null gives null.
    EXPECT_EQ(
        Sql("select (address).street, ((address).place).since, colours[3] || colours[1], rest from people order by id"),
        "Main \"St\"|2004-07-15 00:00:00|\\{x\\}r]d|end\n|||end\n|||end\n");
    // The first array counts from 0 instead of 1, which must not show in the output. The second
    // has two dimensions; its inner arrays come out as one text each, {a,b} and {c,d}.
    Sql("insert into people values (4, null, '[0:1]={red,blue}', 'end'), (5, null, '{{a,b},{c,d}}', 'end')");
    const std::string unloaded = Copy(Query("all", "-TRACE " + Path("trace2.txt")), File("Got"));
    EXPECT_EQ(code_, 0) << unloaded << Read("trace2.txt");
    EXPECT_EQ(Read("Got.txt"), rows + "4||[red|blue]|end\n5||[{a,b}|{c,d}]|end\n");
}

/// Values of several megabytes go to the database in pieces. Binary ones stand behind their length.
TEST_F(OracleShop, LargeObjectsStayWhole) {
    for (const char* item : {"Id", "Story", "Picture", "End"}) shop_.Item(item, 0, 0, 0);
    Change(shop_.tree, "Picture", [](StructTypeInfo& info) { info.wItemFormat = 1; });
    shop_.tree.Add("", "Size", kClassItem);
    StructNumberAttributes number{};
    constexpr uint8_t kUnsigned = 4;
    number.wMin = 0;
    number.wMax = 10;
    number.bySign = kUnsigned;
    EXPECT_EQ(SetNumberAttributes(shop_.tree, shop_.tree.At("Size"), &number), 1);
    Change(shop_.tree, "Size", [](StructTypeInfo& info) { info.bRuleExclude = 1; });
    Row({{"Id"}, {"Story", 0, 1}});
    char16_t size[] = u"Size";
    // Row has two members so far, so the index 2 puts Size behind Story. Picture and End follow,
    // and a line reads id, story, size, picture, end.
    StructComponentEx component{1, 1, size};
    component.bSized = 1;
    EXPECT_EQ(AddComponentEx(shop_.tree, shop_.tree.At("Row"), &component, 2), 1);
    EXPECT_TRUE(shop_.tree.AddPart("Row", u"Picture"));
    EXPECT_TRUE(shop_.tree.AddPart("Row", u"End"));

    Sql("create table books (id number, story clob, picture blob, rest varchar2(10))");
    Queries({{"all", "select * from books order by id"}});
    std::string rows;
    for (const size_t length : {size_t{3} << 20, size_t{1} << 20, size_t{5}, size_t{0}}) {
        // The story grows by 10 bytes at a time, so a length of 5 gives 10 bytes. The piece holds
        // a character of two bytes, which a cut between portions may split, and a delimiter behind
        // its release sign.
        std::string story, picture;
        while (story.size() < length) story += "Z\xC3\xBCrich !|";
        // The bytes run from 0 to 250 and include nulls, line ends and the delimiter, so only the
        // size tells where the picture ends. As 251 divides no power of two, a lost block of such
        // a size would shift the pattern.
        for (size_t i = 0; i < length; ++i) picture += static_cast<char>(i % 251);
        // An empty picture has no size either. It arrives as null, which is why its length is
        // empty in the result below.
        const std::string size = length == 0 ? "" : std::to_string(length);
        rows += std::to_string(length) + "|" + story + "|" + size + "|" + picture + "|end\n";
    }
    Write("Given.txt", rows);
    const std::string loaded = Copy(File("Given"), Table("books", "-TRACE " + Path("trace.txt")));
    EXPECT_EQ(code_, 0) << loaded << Read("trace.txt");
    EXPECT_EQ(Sql("select id, length(picture), rest from books order by id desc"),
              "3145728|3145728|end\n1048576|1048576|end\n5|5|end\n0||end\n");
    // The rows were written with the largest id first, so the order has to be turned round before
    // the output can equal them.
    Queries({{"all", "select * from books order by id desc"}});
    const std::string unloaded = Copy(Query("all", "-TRACE " + Path("trace2.txt")), File("Got"));
    EXPECT_EQ(code_, 0) << unloaded << Read("trace2.txt");
    const std::string got = Read("Got.txt");
    // Finds the first byte that differs, so that a failure shows 60 bytes around it instead of
    // several megabytes. The smaller of 20 and the position keeps the start from falling below 0.
    const size_t same = static_cast<size_t>(std::ranges::mismatch(got, rows).in1 - got.begin());
    EXPECT_TRUE(got == rows) << got.size() << " bytes, not " << rows.size() << "; other than wanted behind "
                             << got.substr(same - std::min<size_t>(same, 20), 60);
}

}  // namespace
}  // namespace weft::test
