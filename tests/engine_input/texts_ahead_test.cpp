/*
 * Checks that a search for a text tells whether it still occurs at or behind an offset, even
 * across blocks or when offsets go back.
 */
#include "engine/input/texts_ahead.h"

#include <gtest/gtest.h>

#include <string>

namespace weft::engine {
namespace {

TEST(TextsAhead, FindWhatStandsAnywhereBehind) {
    constexpr uint32_t kBlock = 64 * 1024;
    std::string bytes(3 * kBlock + CardData::kBehind, 'x');
    const auto size = static_cast<uint32_t>(bytes.size() - CardData::kBehind);
    // "\r" is the last byte of the second block and "\n" the first of the third.
    bytes.replace(2 * kBlock - 1, 2, "\r\n");  // in two blocks
    CardData data;
    data.Lend(bytes.data(), size);

    TextsAhead texts(data);
    EXPECT_TRUE(texts.HasFrom("\r\n", 0));
    EXPECT_TRUE(texts.HasFrom("\r\n", 2 * kBlock - 1));
    EXPECT_FALSE(texts.HasFrom("\r\n", 2 * kBlock));
    EXPECT_TRUE(texts.HasFrom("\r\n", 5)) << "somebody went back";
    EXPECT_FALSE(texts.HasFrom("'", 0));
    EXPECT_FALSE(texts.HasFrom("\r\n", size));
}

}  // namespace
}  // namespace weft::engine
