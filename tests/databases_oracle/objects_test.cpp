#include "tests/databases_oracle/oracle_shop.h"

namespace weft::test {
namespace {

TEST_F(OracleShop, ObjectsAndListsAreGroups) {
    for (const char* item : {"Id", "Street", "Town", "Since", "Colour", "End"}) shop_.Item(item, 0, 0, 0);
    const auto brackets = [&](const std::string& group) {
        shop_.Delimit(group, "|");
        shop_.Control(group, kControlInitiator, "[");
        shop_.Control(group, kControlTerminator, "]");
    };
    shop_.Group("Place", {{"Town", 0, 1}, {"Since", 0, 1}}, kFormatDelimited);
    brackets("Place");
    shop_.Group("Address", {{"Street", 0, 1}, {"Place", 0, 1}}, kFormatDelimited);
    brackets("Address");
    shop_.Group("Colours", {{"Colour", 0, 0}}, kFormatDelimited);
    brackets("Colours");
    Row({{"Id"}, {"Address", 0, 1}, {"Colours", 0, 1}, {"End", 0, 1}});

    Sql("create type place_t as (town varchar2(30), since date);"
        "create type address_t as (street varchar2(30), place place_t);"
        "create table people (id number, address address_t, colours varchar2(20)[], rest varchar2(10))");
    Queries({{"all", "select * from people order by id"}});
    const std::string rows =
        "1|[Main \"St\"|[Paris, France|2004-07-15 00:00:00]]|[red|a,b|\\{x\\}]|end\n"
        "2|[|[Rome]]||end\n"
        "3||[NULL]|end\n";
    Write("Given.txt", rows);
    const std::string loaded = Copy(File("Given"), Table("people", "-TRACE " + shop_.Path("trace.txt")));
    EXPECT_EQ(code_, 0) << loaded << Read("trace.txt");
    EXPECT_EQ(Sql("select (address).street, ((address).place).since, colours[3], rest from people order by id"),
              "Main \"St\"|2004-07-15 00:00:00|\\{x\\}|end\n|||end\n|||end\n");
    const std::string unloaded = Copy(Query("all", "-TRACE " + shop_.Path("trace2.txt")), File("Got"));
    EXPECT_EQ(code_, 0) << unloaded << Read("trace2.txt");
    EXPECT_EQ(Read("Got.txt"), rows);
}

}  // namespace
}  // namespace weft::test
