/*
 * Calls stored procedures and functions through maps, both as a query whose result is a row and as
 * a target that takes rows as arguments. The fixture creates the procedures and a table log in
 * which some of them leave their arguments. Call puts one statement into the query file, runs it
 * and returns the row, which the test compares with what the procedure computes.
 */
#include <algorithm>

#include "tests/databases_oracle/oracle_shop.h"

namespace weft::test {
namespace {

class Procedures : public OracleShop {
  protected:
    Procedures() {
        Rows({"First", "Second", "Third"});
        Sql("create table log (id number, name varchar2(30), day date);"
            "create procedure note(id number, name varchar2, day date) language sql as 'insert into log values ($1, "
            "$2, "
            "$3)';"
            "create procedure change(a number, inout b text, out c date) language plpgsql as $$ begin b := b || a; "
            "c := date '2004-07-15'; end $$;"
            "create function split(a varchar2, out b varchar2, inout c number) language plpgsql as $$ begin b := "
            "upper(a); c := c + 1; end $$;"
            "create function several(a text[]) returns number language sql as 'select cardinality($1)';"
            "create procedure add(inout a text[]) language plpgsql as $$ begin a := a || 'c'::text; end $$;"
            "create procedure tell(inout at timestamptz) language plpgsql as $$ begin at := '2024-07-02 03:04:05+02'; "
            "end $$;"
            "create function next(day pg_catalog.date) returns pg_catalog.date language sql as 'select $1 + 1';"
            "create table days (day pg_catalog.date); insert into days values ('2024-01-02');"
            "create schema pkg;"
            "create function pkg.calc(a number) returns number language sql as 'select $1 * 2';"
            "create function pkg.calc(a varchar2) returns varchar2 language sql as $$ select $1 || '!' $$;"
            "create procedure pkg.put(a number, b date) language sql as 'insert into log values ($1, null, $2)';"
            "create procedure pkg.put(a number, b varchar2) language sql as 'insert into log values ($1, $2, null)'");
    }
    /// The row that a call gives.
    std::string Call(const std::string& text) {
        Queries({{"call", text}});
        const std::string output = Copy(Query("call", "-TRACE " + Path("trace.txt")), File("Got"));
        // A failed call returns its messages and trace instead of a row, so the same function
        // serves the tests that look for an error.
        return code_ == 0 ? Read("Got.txt") : output + Read("trace.txt");
    }
};

TEST_F(Procedures, ArgumentsOfEachDirectionComeBack) {
    // A bare ? only receives a value, while ?/it also sends one. The procedure appends 7 to "it",
    // and both results come back in the order of the parameters.
    EXPECT_EQ(Call("CALL change('7', ?/it, ?)"), "it7|2004-07-15 00:00:00\n");
    EXPECT_EQ(Call("CALL split('small', ?, ?/41)"), "SMALL|42\n");
    // Both forms of calc could take '21'. The result 42 shows that the one for numbers was called;
    // the other would give "21!".
    EXPECT_EQ(Call("CALL ?= pkg.calc('21')"), "42\n");
    // Only the bar parts the elements, so these are two: "a,b" and "c)".
    EXPECT_EQ(Call("CALL ?= several([a,b|c)])"), "2\n");
    EXPECT_EQ(Call("CALL add(?[a|b])"), "[a|b|c]\n");
    // Four minutes past three at +02 is four minutes past one in UTC.
    EXPECT_EQ(Call("CALL tell(?)").substr(0, 20), "2024-07-02 01:04:05 ");
    // One space stands between date and time and one before the zone; a second zone would add a
    // third.
    EXPECT_EQ(std::ranges::count(Call("CALL tell(?)"), ' '), 2) << "the zone stands there once";
    // A plain date carries a time in this schema, as in Oracle. pg_catalog.date is PostgreSQL's
    // own without one, and it comes out with midnight added.
    EXPECT_EQ(Call("select * from days"), "2024-01-02 00:00:00\n");
    EXPECT_EQ(Call("CALL ?= next('2024-02-28')"), "2024-02-29 00:00:00\n");
    EXPECT_NE(Call("CALL change('7')").find("change has 3 parameters, the call 1"), std::string::npos);
    EXPECT_NE(Call("CALL ?= nobody()").find("nobody does not exist"), std::string::npos);

    Write("Given.txt", "1|one|2004-07-15\n2||\n");
    // Each row becomes one call, with its items as the arguments. Empty items arrive as null, as
    // the second row of log shows.
    const std::string loaded = Copy(File("Given"), Table("", "-PROCEDURE note"));
    EXPECT_EQ(code_, 0) << loaded;
    EXPECT_EQ(Sql("select * from log order by id"), "1|one|2004-07-15 00:00:00\n2||\n");

    // Of several with one name, the list for designers shows what tells them apart.
    Write("Given.txt", "8|eight\n");
    // The inner quotes keep the signature, which contains spaces, together as one option. The
    // other pkg.put would take the second argument as a date.
    const std::string second = Copy(File("Given"), Table("", "-PROCEDURE \"pkg.put (A in NUMBER,B in VARCHAR)\""));
    EXPECT_EQ(code_, 0) << second;
    EXPECT_EQ(Sql("select name from log where id = 8"), "eight\n");
}

}  // namespace
}  // namespace weft::test
