/*
 * Checks two groups of helpers: blocks of memory that know their size, and functions that load,
 * store, append and read bytes in either order. The block tests follow memory through allocation,
 * resizing, adoption and release, across threads as well. The byte tests share one constant array,
 * evaluated at compile time first and at run time afterwards. The sanitizer options ahead of the
 * tests belong to the check that an impossible allocation gives null.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "host/blocks.h"
#include "host/bytes.h"

// Sanitizers end the program when memory is short, unless told to behave like the system.
extern "C" WEFT_EXPORT const char* __asan_default_options() {
    return "allocator_may_return_null=1";
}
extern "C" WEFT_EXPORT const char* __tsan_default_options() {
    return "allocator_may_return_null=1";
}

namespace weft {
namespace {

bool IsZero(std::span<const uint8_t> bytes) {
    return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

TEST(Blocks, NewPartsAreZeroAndTheSizeIsKnown) {
    Block block(100);
    EXPECT_EQ(block.Size(), 100u);
    EXPECT_TRUE(IsZero(block.Bytes()));
    std::ranges::fill(block.Bytes(), 7);
    // Release gives the memory up, and Adopt takes the last pointer back, so one owner remains.
    // Shrinking to 10 keeps bytes 0 to 9 as 7; growing to 5000 must clear everything from index 10
    // on, though some of those bytes held 7 before.
    const Block resized = Block::Adopt(BlockRealloc(BlockRealloc(block.Release(), 10), 5000));
    EXPECT_EQ(resized.Size(), 5000u);
    EXPECT_EQ(resized.Bytes()[9], 7);
    EXPECT_TRUE(IsZero(resized.Bytes().subspan(10)));
}

TEST(Blocks, ForeignAndFreedPointersAreLeftAlone) {
    int foreign = 5;
    EXPECT_EQ(BlockSize(&foreign), 0u);
    EXPECT_EQ(BlockRealloc(&foreign, 10), nullptr);
    BlockFree(&foreign);
    BlockFree(nullptr);
    void* block = BlockAlloc(0);
    ASSERT_NE(block, nullptr);
    BlockFree(block);
    BlockFree(block);
    EXPECT_EQ(BlockAlloc(SIZE_MAX / 2), nullptr);
}

TEST(Blocks, OneThreadFreesWhatAnotherAllocated) {
    std::vector<void*> blocks(8000);
    auto inThreads = [&](auto work) {
        std::vector<std::jthread> threads;
        for (size_t first = 0; first < 4; ++first) {
            threads.emplace_back([&, first] {
                // Each thread steps by 4 from its own start, so no two touch the same element. The
                // threads are joined when the vector goes out of scope, before inThreads returns.
                for (size_t i = first; i < blocks.size(); i += 4) work(i);
            });
        }
    };
    inThreads([&](size_t i) { blocks[i] = BlockRealloc(BlockAlloc(i), i + 1); });
    EXPECT_EQ(BlockSize(blocks[77]), 78u);
    // The mirrored index changes the thread: block 7999, allocated by thread 3, is freed by thread
    // 0.
    inThreads([&](size_t i) { BlockFree(blocks[blocks.size() - 1 - i]); });
    EXPECT_EQ(BlockSize(blocks[77]), 0u);
}

constexpr uint8_t kBytes[] = {0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x88};

static_assert(LoadLe16(kBytes) == 0x0201 && LoadBe16(kBytes) == 0x0102);
static_assert(LoadLe64(kBytes) == 0x8807060504030201 && LoadBe64(kBytes) == 0x0102030405060788);

TEST(Bytes, RunTimeAndCompileTimeAgree) {
    // The volatile offset keeps the compiler from working out the loads in advance.
    const volatile int offset = 4;
    const uint8_t* from = kBytes + offset;
    EXPECT_EQ(LoadLe32(from), 0x88070605u);
    EXPECT_EQ(LoadBe32(from), 0x05060788u);
    uint8_t out[8];
    StoreLe64(out, 0x8807060504030201);
    EXPECT_TRUE(std::ranges::equal(out, kBytes));
    StoreBe64(out, 0x0102030405060788);
    EXPECT_TRUE(std::ranges::equal(out, kBytes));
    std::string text;
    AppendBe(text, static_cast<uint16_t>(0x4142));
    // The low byte 0x46 comes first, which gives "FEDC" after the "AB" of the big-endian value.
    AppendLe(text, static_cast<uint32_t>(0x43444546));
    EXPECT_EQ(text, "ABFEDC");
}

TEST(Bytes, NothingIsReadOutside) {
    ByteView view(kBytes);
    EXPECT_EQ(ReadLe16(view, 6), 0x8807);
    EXPECT_EQ(ReadLe16(view, 7), std::nullopt);
    // An offset plus 2 would wrap around to 1 here and seem to lie inside.
    EXPECT_EQ(ReadLe16(view, SIZE_MAX), std::nullopt);

    ByteReader reader(view);
    EXPECT_EQ(reader.Be16(), 0x0102);
    EXPECT_EQ(reader.Take(5).size(), 5u);
    EXPECT_TRUE(reader.Ok());
    EXPECT_EQ(reader.Le16(), 0);
    EXPECT_FALSE(reader.Ok());
    EXPECT_EQ(reader.U8(), 0) << "an error stays, although one byte is left";
    EXPECT_FALSE(reader.Seek(0));
}

}  // namespace
}  // namespace weft
