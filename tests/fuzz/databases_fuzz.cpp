// Files that tell databases and queries, in all their forms.
#include <gtest/gtest.h>

#include "host/blocks.h"
#include "host/files.h"
#include "host/paths.h"
#include "querycatalog/querycatalog.h"
#include "tests/fuzz/driver.h"

namespace weft {
namespace {

fuzz::Bytes Seed(std::string_view text) {
    return fuzz::Bytes(text.begin(), text.end());
}

TEST(Fuzz, QueryFiles) {
    // The File is a temporary and gone by the end of the statement. Only its path is kept, and
    // each input replaces what is stored there.
    const std::string path = File::CreateUnique(TemporaryFolder(), "fuzz", ".qdq").Path();
    fuzz::Run(
        {Seed("[FILE]\nVERSION=5\n[DATABASE s]\nTYPE=ODBC\nPLATFORM=1\nQUALIFIEDNAMES=TRUE\nSURROUNDCHARS=\n"
              "WINSOURCE=x\nRUNSOURCE=y\nUSER=\nPASSWORD=\n[QUERY q]\nDATABASE=s\nQUERYSIZE=8\nQUERY=select 1\n"
              "TRIGGER=t\nTABLELIST=a,b\n[KEY]\nDATABASE=s\nTABLE=A\nKEYS=id,line\n"),
         Seed("<QDQ>\n<VERSION>007</VERSION>\n<DATABASE name=\"s\">\n<TYPE>ODBC</TYPE>\n<PLATFORM>LINUX</PLATFORM>\n"
              "<WINSOURCE>x</WINSOURCE>\n<QUERY name=\"q\">\n<SQLStmt>select 1\n</SQLStmt>\n</QUERY>\n</DATABASE>\n"
              "</QDQ>\n"),
         Seed("QuilQueries     001          1      1      1      8qsselect 1QuilDatabases   001          1"
              "ODBC      N         4s\0x\0"),
         Seed("<QDQ><VERSION>008</VERSION><DATABASE name='s'><TYPE>ODBC</TYPE><PLATFORM>LINUX</PLATFORM>"
              "<QUERY name='q'><SQLStmt>select 1</SQLStmt></QUERY></DATABASE></QDQ>")},
        [&](ByteView data) {
            ASSERT_FALSE(WriteFileSafely(path, data));
            int32_t size = 0;
            void* block = nullptr;
            const int status = RetrieveQueryInfo(path.c_str(), "q", nullptr, nullptr, 0, 0, &size, &block, 23);
            // Success and a block must go together: a block without success would be lost by
            // callers that look at the status, and success without a block would leave them
            // nothing to read.
            ASSERT_EQ(status == 0, block != nullptr);
            BlockFree(block);
            QueryEntry* queries = nullptr;
            DatabaseEntry* databases = nullptr;
            // The result is not looked at, because damaged files may well be refused. Both lists
            // start as null, so they have a defined value to free whatever the call did.
            BuildDBQueryList(path.c_str(), &queries, &databases, nullptr, nullptr, nullptr, nullptr, 0);
            FreeDBQueryList(queries);
            FreeDBList(databases);
        });
    // A failed ASSERT returns only from the lambda, so the file is removed in that case too.
    RemoveFile(path);
}

}  // namespace
}  // namespace weft
