/*
 * Checks a store of output that grows piece by piece, in memory or in a file, and can be shortened
 * again. Its content is read from the file once FilePath is set, otherwise from Memory. After an
 * Add that did not fit it is no longer whole, until a Cut back to what it did take.
 */
#include "adapters/common/collected_output.h"

#include <gtest/gtest.h>

#include "tests/host/full_disk.h"

namespace weft::adapters {
namespace {

TEST(CollectedOutput, IsWholeAgainWithoutWhatTheDiskDidNotTake) {
    constexpr size_t kMegabyte = 1'000'000;
    CollectedOutput output;
    const auto content = [&output] {
        return output.FilePath().empty() ? output.Memory() : ReadTextFile(output.FilePath()).value_or("none");
    };
    std::string expected;
    for (char c = 'a'; c <= 't'; ++c) {
        expected.append(kMegabyte, c);
        output.Add(std::string(kMegabyte, c));
    }
    EXPECT_FALSE(output.FilePath().empty());
    EXPECT_TRUE(content() == expected);
    {
        // Twenty pieces are stored already, so this leaves room for 10 bytes of the next million.
        const test::FullDisk disk(20 * kMegabyte + 10);
        output.Add(std::string(kMegabyte, 'x'));
    }
    EXPECT_FALSE(output.IsWhole());
    output.Cut(20 * kMegabyte);
    EXPECT_TRUE(output.IsWhole());
    output.Cut(3 * kMegabyte);
    output.Add("end");
    EXPECT_TRUE(output.IsWhole() && content() == expected.substr(0, 3 * kMegabyte) + "end");
    output.Clear();
    EXPECT_EQ(output.Size(), 0u);
}

TEST(CollectedOutput, HoldsNoMoreThanItsLimit) {
    CollectedOutput output(5);
    output.Add("12345");
    EXPECT_TRUE(output.IsWhole());
    output.Add("6");
    EXPECT_TRUE(output.IsTooMuch() && !output.IsWhole());
    // Four letters and the e make exactly the limit of 5.
    output.Cut(4);
    output.Add("e");
    EXPECT_TRUE(output.IsWhole() && !output.IsTooMuch());
    EXPECT_EQ(output.Memory(), "1234e");
}

}  // namespace
}  // namespace weft::adapters
