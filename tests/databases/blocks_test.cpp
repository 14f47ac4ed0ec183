// What a compiled map says of its databases may be damaged.
#include "host/blocks.h"

#include <gtest/gtest.h>

#include <cstring>

#include "adapters/db/framework/driver.h"
#include "adapters/db/framework/row_format.h"

namespace weft {

const char* const db::kDatabaseName = "none";  // each adapter on the framework has its own

namespace {

TEST(QueryBlocks, HaveNothingBehindTheirEnd) {
    constexpr size_t kBehind = 10;
    const Block memory(sizeof(QueryBlock) + kBehind);
    const struct {
        const char* start;
        size_t length, found;
    } kCases[] = {{"0", kBehind, kBehind}, {"4", 6, 6}, {"4", 7, 0}, {"11", 0, 0}, {"4", SIZE_MAX, 0}};
    for (const auto& [start, length, found] : kCases) {
        char at[6] = {};
        std::strcpy(at, start);
        EXPECT_EQ(db::BytesBehind(*memory.As<QueryBlock>(), at, length).size(), found) << start << " " << length;
    }
}

}  // namespace
}  // namespace weft
