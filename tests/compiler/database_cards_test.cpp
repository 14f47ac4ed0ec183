// Database cards: what their query file and type tree tell goes into the compiled map.

#include "formats/calls/card_info.h"
#include "formats/database_key.h"
#include "formats/query_blocks.h"
#include "host/texts.h"
#include "tests/compiler/workshop.h"

namespace weft::test {
namespace {

// Compiles maps with database cards and checks what reaches the compiled map, or which status and
// object come back. DatabaseShop writes this query file into its folder and builds a table of
// delimited rows; its Try sets the input card to a query and the output card to a table. The first
// test follows both cards to their blocks, the second asks for a file and a query that are not
// there. The last one builds its own types and names the database by options instead of a query
// file.
constexpr char kShop[] =
    "<QDQ><VERSION>008</VERSION><DATABASE name='shop'><TYPE>ODBC</TYPE><PLATFORM>LINUX</PLATFORM>"
    "<EXECUTIONSOURCE>lite</EXECUTIONSOURCE><QUERY name='orders'><SQLStmt>select a, b from orders</SQLStmt></QUERY>"
    "<TABLE name='copies'><KEYS>a</KEYS></TABLE></DATABASE></QDQ>";

struct DatabaseShop : Workshop {
    DatabaseShop() {
        EXPECT_FALSE(WriteFileSafely(Path("shop.qdq"), std::string_view(kShop)));
        Item("A", 0, 0, 12);
        Item("B", kCharsetUtf8, 0, 40);
        Group("Row", {{"A"}, {"B"}}, kFormatDelimited);
        Delimit("Row", "<HT>");
        Control("Row", kControlTerminator, "<NL>");
        Group("Table", {{"Row", 0, 0}});
    }
    Result Try(std::string file, std::string query, std::string table) {
        static std::string shop = "shop";
        // The two cards use the fields differently: the input card has the query in lpszDBQName
        // and the database in lpszDBTable, the output card the database in lpszDBQName and the
        // table in lpszDBTable. The cards point into these strings, so they have to live until
        // TryCompile is done.
        const auto isDatabase = [&](SourceCard& card, std::string& name, std::string& connection) {
            card.byIOType = CARD_ADAPTER_DATABASE;
            card.lpszFileName = file.data();
            card.lpszDBQName = name.data();
            card.lpszDBTable = connection.data();
        };
        Map("Main", {{"Source", "Table", [&](SourceCard& card) { isDatabase(card, query, shop); }}},
            {{"Target", "Table", [&](SourceCard& card) { isDatabase(card, shop, table); }}},
            {{"Row:Target", "=Row:Source"}});
        return TryCompile("Main");
    }
};

TEST(DatabaseCards, CarryQueryKeysAndColumns) {
    Workshop::Result result = DatabaseShop().Try("shop.qdq", "orders", "copies");
    ASSERT_EQ(result.status, kCompiled) << result.object;
    const CompiledMap map(std::move(result.file));
    // A card's resource is the number of a text, that text holds a key, and the key tells the
    // entry in the database pool. Without a key entry 0 is taken, and the checks below have to
    // notice.
    const auto block = [&](size_t card) {
        const auto key = ReadDatabaseKey(map.Text(Pool::Texts, map.Cards()[card].resource));
        return map.Entry(Pool::Database, key ? key->entry : 0);
    };
    const ByteView query = block(0), table = block(1);
    // The casts below read the header and two columns straight from the bytes, so the size has to
    // be certain first.
    ASSERT_GT(query.size(), sizeof(QueryBlock) + 2 * sizeof(ColumnEntry));
    const auto& head = *reinterpret_cast<const QueryBlock*>(query.data());
    EXPECT_STREQ(head.szType, "ODBC-UNIX");
    EXPECT_STREQ(head.Connection, "lite");
    EXPECT_EQ(TextView(AsText(query).data() + sizeof head), "select a, b from orders");

    // The layout comes from the type tree, not from the query file: <HT> and <NL> of Row arrive
    // here as the characters themselves.
    const auto& layout = *reinterpret_cast<const RowLayout*>(head.Layout);
    EXPECT_STREQ(layout.Delimiter, "\t");
    EXPECT_STREQ(layout.Terminator, "\n");
    EXPECT_STREQ(head.nColumns, "2");
    // Offsets are kept as decimal text and count from the end of the header, hence both sizeof
    // head and atoi.
    const auto* columns = reinterpret_cast<const ColumnEntry*>(query.data() + sizeof head + atoi(head.nColumnsAt));
    EXPECT_STREQ(columns[0].szName, "A");
    EXPECT_STREQ(columns[0].nSize, "12");
    EXPECT_STREQ(columns[1].nSize, "40");

    // The table's block has the same header; its key comes from the KEYS element of the query
    // file.
    const auto& copies = *reinterpret_cast<const QueryBlock*>(table.data());
    EXPECT_EQ(TextView(AsText(table).data() + sizeof copies + atoi(copies.nKeysAt)), "a");
}

TEST(DatabaseCards, SayWhatIsMissing) {
    const Workshop::Result noFile = DatabaseShop().Try("none.qdq", "orders", "copies");
    EXPECT_EQ(noFile.status, kCompileInputQueryFile);
    // Only the end is compared, as the message may have the folder of this run before the file
    // name.
    EXPECT_TRUE(noFile.object.ends_with("none.qdq cannot be opened)")) << noFile.object;
    const Workshop::Result noQuery = DatabaseShop().Try("shop.qdq", "none", "copies");
    EXPECT_EQ(noQuery.status, kCompileNoQuery);
    EXPECT_TRUE(noQuery.object.starts_with("Source (") && noQuery.object.ends_with("shop.qdq has no query 'none')"))
        << noQuery.object;
}

/// A header would become a row, and the parts of a group one column.
TEST(DatabaseCards, TakeNothingButRows) {
    const struct {
        const char *type, *object;
    } cases[] = {
        {"WithHeader", "Target (Header stands beside the rows)"},
        {"WithAddress", "Target (the parts of Address are no columns, as they have a delimiter of their own)"}};
    for (const auto& [type, object] : cases) {
        Workshop shop;
        for (const char* item : {"Header", "Name", "Street", "City"}) shop.Item(item);
        shop.Group("Address", {{"Street"}, {"City"}}, kFormatDelimited);
        shop.Delimit("Address", ",");
        shop.Group("Row", {{"Name"}}, kFormatDelimited);
        shop.Group("Person", {{"Name"}, {"Address"}}, kFormatDelimited);
        for (const char* row : {"Row", "Person"}) {
            shop.Delimit(row, "|");
            shop.Control(row, kControlTerminator, "<LF>");
        }
        // Each type has a single flaw: here the Header beside plain rows, below an Address with
        // its own comma inside rows delimited by a bar.
        shop.Group("WithHeader", {{"Header"}, {"Row", 0, 0}});
        shop.Group("WithAddress", {{"Person", 0, 0}});
        // The card keeps a pointer into this string, so it is declared outside the lambda and
        // outlives the compile.
        std::string options = "-DBTYPE ODBC -SOURCE shop -TABLE t";
        const auto isDatabase = [&](SourceCard& card) {
            card.byIOType = CARD_ADAPTER_DATABASE;
            card.lpszFileName = nullptr;
            card.lpszDBCommand = options.data();
        };
        // The input card has the same type but is no database card, so the type itself is fine and
        // only the target can be refused.
        shop.Map("Main", {{"Given", type}}, {{"Target", type, isDatabase}}, {});
        const Workshop::Result result = shop.TryCompile("Main");
        EXPECT_EQ(result.status, kCompileOutputDatabase);
        EXPECT_EQ(result.object, object);
    }
}

}  // namespace
}  // namespace weft::test
