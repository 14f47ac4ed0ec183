// One shop described in each form of query files: all tell the same.
#include "querycatalog/querycatalog.h"

#include <gtest/gtest.h>

#include "formats/query_blocks.h"
#include "formats/scrambled_text.h"
#include "host/blocks.h"
#include "host/bytes.h"
#include "host/files.h"

namespace {

using namespace weft;

constexpr uint32_t kLinux = 23;
// Holds a space, a "<" that XML has to escape and a letter of two bytes, so each form must carry
// more than plain letters.
const std::string kPassword = "s3 cr<t\xC3\xBC";
// The line break and the "<" are there on purpose: a reader can end the statement neither at the
// line's end nor at the first bracket.
const std::string kStatement = "select id, name\nfrom orders where name < 'm'";

// Fills the places in braces; {size} becomes 44, the bytes of the statement.
std::string Replaced(std::string text) {
    const auto replace = [&](std::string_view what, const std::string& with) {
        // Goes on behind the inserted text, so what was put in is not searched again and the loop
        // ends.
        for (size_t at = 0; (at = text.find(what, at)) != text.npos; at += with.size())
            text.replace(at, what.size(), with);
    };
    replace("{password}", ScramblePassword(kPassword));
    replace("{statement}", kStatement);
    replace("{size}", std::to_string(kStatement.size()));
    return text;
}

// The statement runs over two lines, so only QUERYSIZE tells where it stops. The database "other"
// stands first, so a reader that takes the first instead of the named one is caught. The two
// sources differ for the same reason: the answer must be "lite".
std::string KeyForm() {
    return Replaced(
        "[FILE]\nVERSION=5\n[DATABASE other]\nTYPE=ODBC\nPLATFORM=1\nQUALIFIEDNAMES=TRUE\nSURROUNDCHARS=\n"
        "WINSOURCE=x\nRUNSOURCE=y\nUSER=\nPASSWORD=\n"
        "[DATABASE shop]\nTYPE=ODBC-UNIX\nPLATFORM=11\nQUALIFIEDNAMES=TRUE\nSURROUNDCHARS=\n"
        "WINSOURCE=lite\nRUNSOURCE=prod\nUSER=anna\nPASSWORD={password}\n"
        "[QUERY orders]\nDATABASE=shop\nQUERYSIZE={size}\nQUERY={statement}\nTRIGGER=t\nTABLELIST=orders,items\n"
        "[KEY]\nDATABASE=shop\nTABLE=ORDERS\nKEYS=id,line\n");
}

// Not XML, although it looks like it: the "<" of the statement stands unescaped. The line break
// before the closing SQLStmt tag is not part of the statement. Queries and tables belong to the
// database they stand in, without naming it.
std::string TagForm() {
    return Replaced(
        "<QDQ>\n<VERSION>007</VERSION>\n<DATABASE name=\"shop\">\n<TYPE>ODBC-UNIX</TYPE>\n<PLATFORM>LINUX</PLATFORM>\n"
        "<QUALIFIEDNAMES>TRUE</QUALIFIEDNAMES>\n<SURROUNDCHARS></SURROUNDCHARS>\n<WINSOURCE>lite</WINSOURCE>\n"
        "<RUNSOURCE>prod</RUNSOURCE>\n<USER>anna</USER>\n<PASSWORD.encrypted>{password}</PASSWORD.encrypted>\n"
        "<QUERY name=\"orders\">\n<SQLStmt>{statement}\n</SQLStmt>\n<TRIGGER>t</TRIGGER>\n"
        "<TABLELIST>orders,items</TABLELIST>\n</QUERY>\n"
        "<TABLE name=\"ORDERS\">\n<KEYS>id,line</KEYS>\n</TABLE>\n</DATABASE>\n</QDQ>\n");
}

// The type is plain ODBC here, and the answer still has to be ODBC-UNIX as in the other forms,
// with LINUX as platform. "id" is given in both KEYS but may appear only once in the answer.
std::string XmlForm() {
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<QDQ><VERSION>008</VERSION><DATABASE name=\"shop\">"
           "<TYPE>ODBC</TYPE><PLATFORM>LINUX</PLATFORM><QUALIFIEDNAMES>true</QUALIFIEDNAMES>"
           "<SURROUNDCHARS></SURROUNDCHARS><DESIGNSOURCE>prod</DESIGNSOURCE><EXECUTIONSOURCE>lite</EXECUTIONSOURCE>"
           "<USER>anna</USER><PASSWORD.literal>s3 cr&lt;t\xC3\xBC</PASSWORD.literal>"
           "<QUERY name=\"orders\"><SQLStmt>select id, name\nfrom orders where name &lt; 'm'</SQLStmt>"
           "<TRIGGER>t</TRIGGER><TABLELIST>orders,items</TABLELIST></QUERY>"
           "<TABLE name=\"ORDERS\"><KEYS>id</KEYS><KEYS>id,line</KEYS></TABLE></DATABASE></QDQ>\n";
}

/// Without triggers, tables and keys, which came later.
std::string RecordForm() {
    // Pads with spaces on the left: number(44, 7) is five spaces and "44". The value must fit the
    // width, since the subtraction is unsigned and would wrap round.
    const auto number = [](size_t value, int width) {
        std::string digits = std::to_string(value);
        return std::string(width - digits.size(), ' ') + digits;
    };
    // The explicit 15 keeps the zeros inside: three texts of 4 letters, each with its closing
    // zero.
    const std::string data = std::string("shop\0lite\0anna\0", 15) + ScramblePassword(kPassword) + '\0';
    // The lengths come first and the texts follow without anything between them: 6 and 4 split
    // "ordersshop" into "orders" and "shop", and the third length measures the statement.
    return "QuilQueries     001 " + number(1, 10) + number(6, 7) + number(4, 7) + number(kStatement.size(), 7) +
           "ordersshop" + kStatement + "QuilDatabases   001 " + number(1, 10) + "ODBC-UNIX Y" +
           number(data.size(), 10) + data;
}

class QueryFiles : public testing::Test {
  protected:
    // Replaces what the file held before, so one test can go through many contents under the same
    // path.
    std::string Write(std::string_view content) {
        EXPECT_FALSE(WriteFileSafely(path_, content));
        return path_;
    }
    void TearDown() override { RemoveFile(path_); }

    const std::string path_ = File::CreateUnique(TemporaryFolder(), "shop", ".qdq").Path();
};

/// A block of the library, read by its head.
class Answer {
  public:
    int status = 0;
    int32_t size = 0;
    void* block = nullptr;
    // Owns the block and frees it also when the retrieval failed and left it null. An Answer must
    // not be copied, or both would free the same block.
    ~Answer() { BlockFree(block); }

    const QueryBlock& Head() const { return *static_cast<const QueryBlock*>(block); }
    // The head keeps places and lengths as decimal digits. Places count from the first byte after
    // the head; without one the text starts right there, as the statement does.
    std::string Text(const char* at, const char* length) const {
        return {static_cast<const char*>(block) + sizeof(QueryBlock) + (at ? atoi(at) : 0),
                static_cast<size_t>(atoi(length))};
    }
};

// The records form has no triggers, tables or keys, so hasTables tells the test where to stop.
struct FormCase {
    const char* name;
    std::string (*content)();
    bool hasTables;
};
const FormCase kForms[] = {
    {"sections", KeyForm, true}, {"tags", TagForm, true}, {"XML", XmlForm, true}, {"records", RecordForm, false}};

TEST_F(QueryFiles, AllFormsTellTheSame) {
    for (const FormCase& form : kForms) {
        SCOPED_TRACE(form.name);
        const std::string path = Write(form.content());
        Answer query;
        // "-TRACE" is not in any file: it is the caller's addition and must come back as the extra
        // text.
        query.status =
            RetrieveQueryInfo(path.c_str(), "orders", "shop", "-TRACE", 0, 0, &query.size, &query.block, kLinux);
        ASSERT_EQ(query.status, 0);
        const QueryBlock& head = query.Head();
        EXPECT_STREQ(head.szType, "ODBC-UNIX");
        EXPECT_STREQ(head.Connection, "lite");
        // The connection holds its texts at fixed places: the source at 0, the user at 256 and the
        // scrambled password at 289.
        EXPECT_STREQ(head.Connection + 256, "anna");
        EXPECT_EQ(UnscramblePassword(head.Connection + 289), kPassword);
        EXPECT_EQ(query.Text(nullptr, head.nText), kStatement);
        EXPECT_EQ(query.Text(head.nExtraAt, head.nExtra), "-TRACE");
        if (!form.hasTables) continue;
        EXPECT_EQ(query.Text(head.nTriggerAt, head.nTrigger), "t");

        Answer table;
        // The files know "shop" and "ORDERS": case does not matter, and the "dbo." in front is
        // passed over in the search. The answer still repeats the table name as it was asked for.
        table.status =
            RetrieveDBTableInfo(path.c_str(), "SHOP", "dbo.orders", nullptr, 0, 0, &table.size, &table.block, kLinux);
        ASSERT_EQ(table.status, 0);
        EXPECT_EQ(table.Text(nullptr, table.Head().nText), "dbo.orders");
        // Each key ends with a zero, the last one too, which makes 3 + 5 = 8 bytes.
        EXPECT_EQ(table.Text(table.Head().nKeysAt, table.Head().nKeys), std::string("id\0line\0", 8));
    }
}

TEST_F(QueryFiles, DatabasesOfRulesAreTexts) {
    const std::string path = Write(TagForm());
    Answer answer;
    // What follows the colon is not part of the name; it comes back as the last text of the block.
    ASSERT_EQ(RetrieveDBInfo(path.c_str(), "shop:-TRACE", nullptr, &answer.size, &answer.block), 0);
    const std::string text(static_cast<const char*>(answer.block), answer.size);
    // The explicit lengths keep the zeros between the texts: 12 + 10 + 5 + 5 = 32 bytes come
    // before the password.
    EXPECT_EQ(text, std::string("DBInfoBlock\0ODBC-UNIX\0lite\0anna\0", 32) + ScramblePassword(kPassword) +
                        std::string("\0-TRACE\0", 8));
}

TEST_F(QueryFiles, FaultsHaveTheirStatus) {
    const std::string xml = XmlForm(), sections = KeyForm();
    // Changes the first occurrence only. The text must contain what is looked for, or replace
    // throws.
    const auto edited = [](std::string text, std::string_view what, std::string_view with) {
        return text.replace(text.find(what), what.size(), with);
    };
    // Each row spoils one thing. Cutting 8 bytes from the XML takes its last tag, the line break
    // and the ">" of the database's end. The changed QUERYSIZE turns 44 into 944. "QuilQueries"
    // alone is known as the records form but stops before its first number, which counts as a
    // failed read, not as an invalid file.
    const struct {
        std::string content;
        const char* query;
        int status;
    } kCases[] = {
        {xml, "none", kQueryFileNoQuery},
        {sections, "none", kQueryFileNoQuery},
        {edited(xml, "<USER>", "<PLAN>p</PLAN><USER>"), "orders", kQueryFileInvalid},  // only one type has a plan
        {edited(xml, "<PLATFORM>LINUX", "<PLATFORM>HPITANIUM"), "orders", kQueryFileInvalid},
        {xml.substr(0, xml.size() - 8), "orders", kQueryFileInvalid},
        {"<QDQ><VERSION>008<TABLE name='t'><KEYS>id</KEYS></TABLE></VERSION></QDQ>", "orders", kQueryFileInvalid},
        {edited(xml, "<QDQ>", "<!DOCTYPE QDQ [<!ENTITY f SYSTEM \"/etc/passwd\">]><QDQ>"), "orders", kQueryFileInvalid},
        {edited(sections, "QUERYSIZE=", "QUERYSIZE=9"), "orders", kQueryFileInvalid},  // beyond the file's end
        {edited(sections, "TRIGGER=", "TIGGER="), "orders", kQueryFileKey},
        {edited(sections, "[KEY]", "[KEY]\nnonsense"), "orders", 0},  // stands before the fault
        {"QuilQueries", "orders", kQueryFileRead},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.content);
        const std::string path = Write(c.content);
        Answer answer;
        // No database is named, so the query is found by its own name alone.
        EXPECT_EQ(RetrieveQueryInfo(path.c_str(), c.query, nullptr, nullptr, 0, 0, &answer.size, &answer.block, kLinux),
                  c.status);
    }
    Answer answer;
    EXPECT_EQ(RetrieveQueryInfo("missing.qdq", "q", nullptr, nullptr, 0, 0, &answer.size, &answer.block, kLinux),
              kQueryFileOpen);
    EXPECT_EQ(RetrieveQueryInfo(nullptr, "q", nullptr, nullptr, 0, 0, &answer.size, &answer.block, kLinux),
              kQueryFileArgument);
}

TEST_F(QueryFiles, FaultsAreToldWithTheirLine) {
    // Cuts the path off the message, since it differs from run to run, after checking that the
    // message begins with it.
    const auto fault = [&](const std::string& content, const char* query) {
        const std::string path = Write(content);
        Answer answer;
        EXPECT_NE(RetrieveQueryInfo(path.c_str(), query, "shop", nullptr, 0, 0, &answer.size, &answer.block, kLinux),
                  0);
        const std::string text = GetQueryFileFault();
        EXPECT_TRUE(text.starts_with(path)) << text;
        return text.substr(path.size());
    };
    const std::string start = "<QDQ><VERSION>008</VERSION>\n<DATABASE name='shop'>\n<TYPE>ODBC</TYPE>\n";
    const std::string end = "<QUERY name='q'><SQLStmt>s</SQLStmt></QUERY></DATABASE></QDQ>";
    EXPECT_EQ(fault(start + "<PLATFORM>MOON</PLATFORM>" + end, "q"), ", line 4: 'MOON' is unknown as PLATFORM");
    // The platform is there, but behind the user. The order of the tags is fixed, so it counts as
    // missing.
    EXPECT_EQ(fault(start + "<USER>a</USER><PLATFORM>LINUX</PLATFORM>" + end, "q"),
              ", line 4: the database has no PLATFORM");
    EXPECT_EQ(fault("<QDQ><VERSION>008</VERSION><DATABASE name='shop'><TYPE>FOO</TYPE>" + end, "q"),
              ", line 1: 'FOO' is unknown as TYPE");
    // What is missing has no place in the file, so the message names no line.
    EXPECT_EQ(fault(start + "<PLATFORM>LINUX</PLATFORM>" + end, "orders"), " has no query 'orders'");
    EXPECT_EQ(fault("nothing of the kind", "q"), " is no query file");
    // One byte more than the 46 that fit. It is refused with a message, not cut, as a shortened
    // password would only fail later.
    const std::string password = "<PASSWORD.literal>" + std::string(47, 'x') + "</PASSWORD.literal>";
    EXPECT_EQ(fault(start + "<PLATFORM>LINUX</PLATFORM>" + password + end, "q"),
              ", the password of database 'shop' has 47 bytes, a map can hold 46 of them");
}

TEST_F(QueryFiles, DesignersGetListsOfQueriesAndDatabases) {
    const std::string path = Write(KeyForm());
    QueryEntry* queries = nullptr;
    DatabaseEntry* databases = nullptr;
    ASSERT_EQ(BuildDBQueryList(path.c_str(), &queries, &databases, nullptr, nullptr, nullptr, nullptr, 0), 0);
    EXPECT_STREQ(queries->lpszName, "orders");
    // The comma has become a zero, so the second table begins 7 bytes in: 6 letters and the zero.
    EXPECT_STREQ(queries->lpszTables + 7, "items");
    EXPECT_EQ(queries->lpNext, nullptr);
    // The databases keep the order of the file, "other" before "shop", and the whole list comes
    // back, not only those with a query.
    EXPECT_STREQ(databases->lpszName, "other");
    EXPECT_STREQ(databases->lpNext->lpszRunSource, "prod");
    EXPECT_EQ(databases->lpNext->wPlatform, 11);
    // The two lists are separate, and each has its own function to free it.
    FreeDBQueryList(queries);
    FreeDBList(databases);
}

}  // namespace
