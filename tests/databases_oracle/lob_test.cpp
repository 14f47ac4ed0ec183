/*
 * Measures the memory and time that maps take to unload rows with large CLOBs into a file, to copy
 * that file, and to load it into a second table. MB, the size of each text, and N, the number of
 * rows, must be set in the environment. The figures are only printed; what is checked is that
 * unload and load end with code 0.
 */
#include <sys/resource.h>
#include "tests/databases_oracle/oracle_shop.h"
namespace weft::test { namespace {
TEST_F(OracleShop, Lob) {
    Rows({"Id", "Text"});
    Sql("create table docs (id number, text clob); create table copies (id number, text clob)");
    Queries({{"all", "select * from docs"}});
    const size_t size = size_t(atoi(getenv("MB"))) << 20;
    const std::string rows = getenv("N");
    // This is the highest peak of any child that has ended so far, so it never falls: a later step
    // shows only if it needs more than those before it.
    const auto peak = [] { rusage u{}; getrusage(RUSAGE_CHILDREN, &u); return u.ru_maxrss / 1024; };
    Sql("insert into docs select g, repeat('x', " + std::to_string(size) + ") from generate_series(1, " + rows + ") g");
    auto a = std::chrono::steady_clock::now();
    const std::string un = Copy(Query("all"), File("Got"));
    EXPECT_EQ(code_, 0) << un.substr(0, 2000);
    printf("unload peak %ld MB %f s\n", peak(), std::chrono::duration<double>(std::chrono::steady_clock::now() - a).count());
    Copy(File("Got"), File("Same"));printf("file peak %ld MB\n", peak());
    a = std::chrono::steady_clock::now();
    const std::string loaded = Copy(File("Got"), Table("copies", "-TRACE " + shop_.Path("t.txt")));
    EXPECT_EQ(code_, 0) << loaded.substr(0, 2000);
    printf("load peak %ld MB %f s\n", peak(), std::chrono::duration<double>(std::chrono::steady_clock::now() - a).count());
    puts(Read("t.txt").substr(0,3000).c_str());
    puts(Sql("select count(*), sum(length(text)) from copies").c_str());
}
}}
