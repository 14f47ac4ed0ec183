#include "tests/engine_functions/value_table.h"

namespace weft::test {
namespace {

TEST(Functions, PartsOfTexts) {
    Check({
        {R"(LEFT("abc", 2))", "ab"},
        {R"(LEFT("abc", 9))", "abc"},
        {R"(LEFT("abc", 0))", "NONE"},
        {R"(LEFT("käse€", 2))", "kä"},
        {R"(RIGHT("käse€", 2))", "e€"},
    });
}

}  // namespace
}  // namespace weft::test
