// Maps between text files and the tables of a real database, seen with the database's own program.
//
//     Use(Server::Sqlite);
//     Rows({"Id", "Name"});                                   of every card, "|" between the columns
//     Sql("create table orders (id integer, name varchar(40))");
//     Write("Given.txt", "1|Smith\n");
//     EXPECT_EQ(Copy(File("Given"), Table("orders")), "");    what the program says of a failure
//     EXPECT_EQ(Sql("select * from orders"), "1|Smith\n");

#pragma once

#include <gtest/gtest.h>

#include "design/number_format.h"
#include "formats/calls/card_info.h"
#include "host/child_process.h"
#include "host/process.h"
#include "tests/compiler/workshop.h"
#include "tests/support/postgres_server.h"

namespace weft::test {

enum class Server { Sqlite, Postgres };

// Use chooses the database and writes the files that describe it, Rows or Row defines the type of
// the cards, and Copy builds a map, runs it and reports. All files lie in the folder of shop_,
// which is new for each test and goes with it.
class DatabaseShop : public testing::Test {
  protected:
    DatabaseShop() {
        SetVariable("ODBCINI", Path("odbc.ini"));
        SetVariable("VRX_HOME", Path(""));
        SetVariable("ASAN_OPTIONS", "alloc_dealloc_mismatch=0:detect_leaks=0");  // drivers keep memory until the end
    }

    /// An empty database, as `shop` of shop.qdq.
    void Use(Server server, const std::string& type = "ODBC") {
        // Set before anything else, because Sql decides by it which database gets the statement.
        isPostgres_ = server == Server::Postgres;
        type_ = type;
        // The Postgres server is shared, so what earlier tests left must be dropped. For SQLite,
        // shop.db lies in the test's own folder.
        if (isPostgres_) Sql("drop schema public cascade; create schema public");
        Write("odbc.ini", isPostgres_ ? PostgresServer::Shared().DataSource("shop")
                                      : "[shop]\nDriver=SQLite3\nDatabase=" + Path("shop.db") + "\nTimeout=2000\n");
        // Comes after type_ is set, which it writes into the query file.
        Catalog("");
    }
    /// QUERY and TABLE elements of the query file.
    void Catalog(const std::string& entries) {
        // The file is written anew as a whole, so entries of an earlier call are gone, and a
        // changed type_, platform_ or source_ counts only from the next call on.
        Write("shop.qdq", "<QDQ><VERSION>008</VERSION><DATABASE name='shop'><TYPE>" + type_ + "</TYPE><PLATFORM>" +
                              platform_ + "</PLATFORM><EXECUTIONSOURCE>" + source_ + "</EXECUTIONSOURCE>" + entries +
                              "</DATABASE></QDQ>");
    }

    std::string Path(const std::string& name) const { return shop_.Path(name); }
    void Write(const std::string& name, const std::string& text) {
        ASSERT_FALSE(WriteFileSafely(Path(name), std::string_view(text)));
    }
    // The mark tells a file that is missing from one that is empty.
    std::string Read(const std::string& name) const { return ReadTextFile(Path(name)).value_or("<none>"); }
    std::string Sql(const std::string& text) {
        // With SQLite this starts a program and so overwrites code_; with Postgres code_ stays as
        // it was.
        return isPostgres_ ? PostgresServer::Shared().Sql(text) : Start({"sqlite3", Path("shop.db"), text});
    }

    std::string Start(const std::vector<std::string>& command) {
        std::string output;
        // Output and errors are joined in one text, in which tests look for what a program said.
        ChildProcess child(command, {.folder = Path(""), .output = AppendTo(output), .joinsOutputs = true});
        // A program whose exit code cannot be had counts as -1, and so as failed for Copy.
        code_ = child.Wait().value_or(-1);
        return output;
    }

    /// Texts of any length that may be missing.
    void Rows(const std::vector<std::string>& names, CharsetCode charset = kCharsetUtf8) {
        std::vector<Workshop::Part> parts;
        for (const std::string& name : names) {
            shop_.Item(name, charset);
            // From 0 to 1 times: a column may be missing, which is how a null can appear in the
            // row.
            parts.push_back({name, 0, 1});
        }
        Row(parts);
    }
    /// A number or a date that is spelled as the pattern says: "{####V2}", "{DD/MM/YY}".
    void Spelled(const std::string& name, const std::string& pattern) {
        // Only adds the item. The row is then put together with Row, since Rows would add text
        // items of its own.
        const uint16_t type = shop_.tree.Add("", name, kClassItem);
        StructTypeInfo info{};
        EXPECT_TRUE(GetTypeInfo(shop_.tree, type, &info));
        // The pattern is tried as a date first, and what is no date must be a number: "{DD/MM/YY}"
        // ends in the branch below, "{####V2}" goes on to ParseNumberPattern.
        std::optional<std::vector<uint8_t>> ofDate = ParseDatePattern(pattern);
        info.byItemType = ofDate ? kItemDateTime : kItemNumber;
        EXPECT_TRUE(SetTypeInfo(shop_.tree, type, &info));
        if (ofDate) {
            StructDateTimeAttributes date{};
            date.byDTDString = ofDate->data();
            date.nDTLen = static_cast<int16_t>(ofDate->size());
            EXPECT_TRUE(SetDateTimeAttributes(shop_.tree, type, &date)) << pattern;
            return;
        }
        const std::optional<NumberPattern> ofNumber = ParseNumberPattern(pattern);
        ASSERT_TRUE(ofNumber) << pattern;
        constexpr uint16_t kDecimal = 1, kMostDigits = 12;
        StructNumberAttributes number{.wMin = 1, .wMax = kMostDigits, .wPresent = kDecimal};
        NumberFormatTexts<char> texts;
        texts.Apply(*ofNumber, number);
        EXPECT_TRUE(SetNumberAttributes(shop_.tree, type, &number)) << pattern;
    }
    // The columns must be in the tree already. A row such as "1|Smith" ends with a line feed, and
    // "!" is the release character, for data that contains a delimiter. Rows takes any number of
    // them, even none.
    void Row(const std::vector<Workshop::Part>& parts) {
        shop_.Group("Row", parts, kFormatDelimited);
        shop_.Delimit("Row", "|");
        shop_.Control("Row", kControlTerminator, "<LF>");
        shop_.Control("Row", kControlRelease, "!");
        shop_.Group("Rows", {{"Row", 0, 0}});
    }

    /// The cards of a copy, with their options.
    static CardOf Table(const std::string& name, const std::string& options = "") {
        // DatabaseCard takes the query name first and the table second. A target names the
        // database shop in the first place and its table in the second; a source, below, names its
        // query first and the database second.
        return {"Target", "Rows", DatabaseCard("shop", name, options)};
    }
    static CardOf Query(const std::string& name, const std::string& options = "") {
        return {"Source", "Rows", DatabaseCard(name, "shop", options)};
    }
    // The card bears the name of the file, as AddCard appends ".txt": File("Given") reads or
    // writes Given.txt.
    static CardOf File(const std::string& name) { return {name, "Rows"}; }

    std::string Make(const CardOf& source, const CardOf& target, const std::string& rule = "") {
        // A new name for each map, Copy1, Copy2 and so on, lets a test make several in the same
        // source.
        const std::string name = "Copy" + std::to_string(++maps_);
        // Without a rule of its own, the map copies row by row: from File("Given") to
        // Table("orders") the rule is "=Row:Given" for "Row:Target".
        shop_.Map(name, {source}, {target}, {{"Row:" + target.name, rule.empty() ? "=Row:" + source.name : rule}});
        const Workshop::Result result = shop_.TryCompile(name);
        EXPECT_EQ(result.status, kCompiled) << result.object;
        // TryCompile has removed its output file, so the bytes are written again under the map's
        // own name for the program to run.
        EXPECT_FALSE(WriteFileSafely(Path(name + ".qmc"), ByteView(result.file)));
        return Path(name + ".qmc");
    }
    /// Copies the rows, and gives what the program said of a failure.
    std::string Copy(const CardOf& source, const CardOf& target) {
        const std::string output = Start({WEFT_LUMO, Make(source, target)});
        // Only the exit code decides: what a successful run prints is dropped, so an empty text
        // can be expected.
        return code_ == 0 ? "" : output;
    }

    Workshop shop_;
    std::string type_, platform_ = "LINUX", source_ = "shop";
    bool isPostgres_ = false;
    int code_ = 0, maps_ = 0;

    // The result is the edit of a CardOf and runs later, when Map adds the card. The texts are
    // therefore captured by value.
    static std::function<void(SourceCard&)> DatabaseCard(std::string query, std::string table, std::string options) {
        return [=](SourceCard& card) {
            // The card holds bare pointers, so the texts are kept until the process ends. Each
            // string has its own allocation, because a growing vector would move short strings and
            // leave earlier pointers dangling.
            static std::vector<std::unique_ptr<std::string>> texts;
            const auto keep = [](const std::string& text) {
                return texts.emplace_back(std::make_unique<std::string>(text))->data();
            };
            constexpr uint16_t kMapScope = 1;
            card.byIOType = CARD_ADAPTER_DATABASE;
            card.lpszFileName = keep("shop.qdq");
            card.lpszDBQName = keep(query);
            card.lpszDBTable = keep(table);
            card.lpszDBCommand = keep(options);
            card.wScope = kMapScope;
            card.bRollbackOnFailure = card.bIgnoreAdapterWarnings = 1;
        };
    }
};

}  // namespace weft::test
