#include "formats/record_pool.h"

#include <gtest/gtest.h>

#include <functional>

namespace weft {
namespace {

using Bytes = std::vector<uint8_t>;
using Words = std::vector<uint16_t>;

/// The n-th of 46,656 texts of three characters.
std::string Text(size_t n) {
    constexpr std::string_view kDigits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";
    return {kDigits[n / 1296 % 36], kDigits[n / 36 % 36], kDigits[n % 36]};
}

TEST(RecordPool, BytesOfAFile) {
    const struct {
        PoolTraits traits;
        std::vector<std::string> texts;
        Bytes area;
        Words index;
    } cases[] = {
        {{}, {}, {}, {}},
        {{.recordShift = 2},
         {"Order", "Id ", "Zip"},  // shorter texts first, blanks at the end are cut
         {1, 0, 2, 0, 'I', 'd', 0, 0, 1, 0, 3, 0, 'Z', 'i', 'p', 0, 1, 0, 5, 0, 'O', 'r', 'd', 'e', 'r', 0, 0, 0},
         {0, 2, 4}},
        {{.recordShift = 2, .chained = true}, {"A"}, {0x34, 0x12, 1, 0, 1, 0, 'A', 0}, {0}},
        {{.recordShift = 4, .keepsBlanks = true}, {" "}, {1, 0, 1, 0, ' ', 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {0}},
    };
    for (const auto& c : cases) {
        RecordPool pool(c.traits);
        for (const std::string& text : c.texts) {
            const uint16_t id = pool.Intern(text);
            if (c.traits.chained) pool.SetChain(id, 0x1234);
        }
        const PoolImage image = pool.Image();
        EXPECT_EQ(image.area, c.area);
        EXPECT_EQ(image.index, c.index);

        Bytes file;
        image.AppendTo(file);
        PoolImage taken{c.traits.recordShift};
        ByteReader reader(file);
        ASSERT_TRUE(taken.Read(reader, c.area.size(), c.index.size()));
        EXPECT_EQ(reader.Remaining(), 0u);
        const RecordPool again = RecordPool::Read(c.traits, taken).value();
        for (const std::string& text : c.texts) {
            const uint16_t id = image.ids(pool.Find(text));
            EXPECT_EQ(again.Text(id), pool.Text(pool.Find(text)));
            EXPECT_EQ(again.Chain(id), c.traits.chained ? 0x1234 : 0);
        }
    }
}

TEST(RecordPool, CountsUses) {
    RecordPool pool;
    const uint16_t id = pool.Intern("Order");
    EXPECT_EQ(pool.Intern("Order  "), id);
    EXPECT_EQ(pool.Uses(id), 2);
    EXPECT_EQ(pool.InternNew("Order"), 0);
    EXPECT_EQ(pool.Intern("   "), 0);
    EXPECT_FALSE(pool.IsFull());
    pool.Release(id);
    EXPECT_EQ(pool.Text(id), "Order");
    pool.Release(id);
    EXPECT_FALSE(pool.Has(id));
    EXPECT_EQ(pool.Find("Order"), 0);
    pool.Release(id);
    EXPECT_EQ(pool.Size(), 0u);

    const uint16_t full = pool.Intern("full");
    pool.SetUses(full, 0xFFFF);
    pool.AddUse(full);
    pool.Release(full);
    EXPECT_EQ(pool.Uses(full), 0xFFFF);
}

TEST(RecordPool, EntriesStayInsideSegments) {
    RecordPool pool;
    for (int i = 0; i < 3300; ++i) pool.Intern("entry " + std::to_string(1'000'000 + i));  // 20 bytes each
    const PoolImage image = pool.Image();
    EXPECT_EQ(image.area.size(), 0x10000u + 24 * 20);
    EXPECT_EQ(image.gapHead, 16381);
    EXPECT_EQ(Bytes(&image.area[65520], &image.area[65528]), (Bytes{0, 0, 4, 0, 0, 0, 0, 0}));
    EXPECT_EQ(image.index[3275], 3275 * 5);
    EXPECT_EQ(image.index[3276], 0x10000 / 4);

    EXPECT_EQ(pool.Intern(std::string(65532, 'x')), 0);
    EXPECT_FALSE(pool.IsFull());
    EXPECT_NE(pool.Intern(std::string(65531, 'x')), 0);
}

TEST(RecordPool, SeventyThousandRecords) {
    constexpr size_t kTexts = 35'000;  // two records of four bytes each
    RecordPool pool;
    Words ids;
    for (size_t i = 0; i < kTexts; ++i) ids.push_back(pool.Intern(Text(i)));
    const PoolImage image = pool.Image();
    EXPECT_EQ(image.recordShift, 3);
    EXPECT_EQ(image.area.size(), kTexts * 8);

    const RecordPool saved = RecordPool::Read({}, image).value();
    for (size_t i = 0; i < kTexts; ++i) {
        ASSERT_EQ(pool.Text(ids[i]), Text(i));  // the live pool is as it was
        ASSERT_EQ(saved.Text(image.ids(ids[i])), Text(i));
    }
}

TEST(RecordPool, FullPoolRefusesNewTexts) {
    RecordPool pool({.maxEntries = 1000});
    for (size_t i = 0; i < 1000; ++i) ASSERT_NE(pool.Intern(Text(i)), 0);
    EXPECT_EQ(pool.Intern("one more"), 0);
    EXPECT_TRUE(pool.IsFull());
    EXPECT_NE(pool.Intern(Text(7)), 0);
}

TEST(RecordPool, FixedPlaces) {
    RecordPool pool({.keepsBlanks = true, .fixedPlaces = true});
    EXPECT_EQ(pool.Intern("longer"), 1);
    EXPECT_EQ(pool.Intern("b"), 4);
    EXPECT_EQ(pool.Intern("a"), 6);
    const PoolImage image = pool.Image();
    EXPECT_EQ(image.ids(6), 6);
    EXPECT_EQ(image.index, (Words{5, 3, 0}));
    EXPECT_EQ(image.area, (Bytes{1, 0, 6,   0, 'l', 'o', 'n', 'g', 'e', 'r', 0,   0, 1, 0,
                                 1, 0, 'b', 0, 0,   0,   1,   0,   1,   0,   'a', 0, 0, 0}));

    size_t count = 0;
    while (pool.Intern(Text(count)) != 0) ++count;
    EXPECT_TRUE(pool.IsFull());
    EXPECT_EQ(count, (0xFE00u - 7) / 2);
    EXPECT_LE(pool.Image().area.size(), 0xFE00u * 4);
}

TEST(RecordPool, UnchangedPoolKeepsItsPlaces) {
    // As an older writer may have left it: not in order, with a gap between the entries.
    const PoolImage image{.recordShift = 2,
                          .gapHead = 3,
                          .area = {1, 0, 2, 0, 'I', 'd', 0, 0, 0, 0, 1, 0, 9, 0, 1, 0, 'A', 0, 0, 0},
                          .index = {3, 0}};
    RecordPool pool = RecordPool::Read({}, image).value();
    pool.Release(4);
    EXPECT_FALSE(pool.Changed());
    PoolImage same = pool.Image();
    EXPECT_EQ(same.area[12], 8);
    same.area[12] = 9;
    EXPECT_EQ(same.area, image.area);
    EXPECT_EQ(same.gapHead, 3);
    EXPECT_FALSE(same.ids.Moved());

    EXPECT_EQ(pool.Intern("B"), 6);  // behind the area
    const PoolImage compacted = pool.Image();
    EXPECT_EQ(compacted.index, (Words{0, 2, 4}));
    EXPECT_EQ(compacted.ids(1), 5);
    EXPECT_EQ(compacted.ids(2), 0);  // no entry begins there
}

TEST(RecordPool, DamagedFilesAreRefused) {
    const PoolImage good{.area = {1, 0, 2, 0, 'I', 'd', 0, 0}, .index = {0}};
    EXPECT_TRUE(RecordPool::Read({}, good));
    const std::function<void(PoolImage&)> damages[] = {
        [](PoolImage& image) { image.index[0] = 2; },    [](PoolImage& image) { image.index[0] = 0xFFFF; },
        [](PoolImage& image) { image.area[2] = 5; },     [](PoolImage& image) { image.area.pop_back(); },
        [](PoolImage& image) { image.recordShift = 1; }, [](PoolImage& image) { image.recordShift = 200; },
    };
    for (const auto& damage : damages) {
        PoolImage image = good;
        damage(image);
        EXPECT_FALSE(RecordPool::Read({}, image)) << &damage - damages;
    }
    PoolImage taken;
    ByteReader shortFile(good.area);
    EXPECT_FALSE(taken.Read(shortFile, 8, 1));
}

TEST(RecordPool, ConversionMayMakeTextsTheSame) {
    RecordPool pool;
    const uint16_t upper = pool.Intern("ID"), lower = pool.Intern("id"), other = pool.Intern("x");
    const PoolIds ids = pool.Convert([](uint16_t, std::string_view text) {
        std::string result(text);
        for (char& c : result) c = static_cast<char>(c | 0x20);
        return result;
    });
    EXPECT_EQ(ids(lower), ids(upper));
    EXPECT_EQ(ids(other), other);
    EXPECT_EQ(pool.Text(ids(lower)), "id");
    EXPECT_EQ(pool.Uses(ids(lower)), 2);
    EXPECT_EQ(pool.Size(), 2u);

    // A damaged file may have a text twice.
    PoolImage file;
    file.area = {1, 0, 1, 0, 'A', 0, 0, 0, 1, 0, 1, 0, 'A', 0, 0, 0};
    file.index = {0, 2};
    pool = RecordPool::Read({}, file).value();
    const PoolIds doubles = pool.Convert([](uint16_t, std::string_view) { return std::string("a"); });
    EXPECT_EQ(doubles(1), doubles(3));
    EXPECT_EQ(pool.Image().area, (Bytes{2, 0, 1, 0, 'a', 0, 0, 0}));
}

TEST(Lists, BytesOfAFile) {
    const std::vector<Words> lists = {{7, 8, 9}, {}, {1, 2, 3, 4}};
    const ListImage counted = LayOutLists(lists).value();
    EXPECT_EQ(counted.area,
              (Bytes{3, 0, 7, 0, 8, 0, 9, 0, 0, 0, 0, 0, 0, 0, 0, 0, 4, 0, 1, 0, 2, 0, 3, 0, 4, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(counted.ids, (Words{1, 2, 3}));
    const ListImage bare = LayOutLists(lists, {.counted = false}).value();
    EXPECT_EQ(bare.area, (Bytes{7, 0, 8, 0, 9, 0, 0, 0, 1, 0, 2, 0, 3, 0, 4, 0}));
    EXPECT_EQ(bare.ids, (Words{1, 0, 2}));
    for (size_t i = 0; i < lists.size(); ++i) {
        EXPECT_EQ(ReadCountedList(counted.area, 2, counted.ids[i]), lists[i]);
        if (bare.ids[i] == 0) continue;
        EXPECT_EQ(ReadBareList(bare.area, 2, bare.ids[i], lists[i].size()), lists[i]);
    }
    EXPECT_FALSE(ReadCountedList(counted.area, 2, 0));
    EXPECT_FALSE(ReadCountedList(counted.area, 2, 5));
    EXPECT_FALSE(ReadCountedList(Bytes{9, 0, 1, 0, 2, 0, 3, 0}, 2, 1));
    EXPECT_FALSE(ReadBareList(bare.area, 2, 2, 5));
    EXPECT_FALSE(ReadBareList(bare.area, 255, 2, 1));
}

TEST(Lists, SeventyThousandRecords) {
    std::vector<Words> lists(35'000, Words(5));  // two records of four words each
    for (size_t i = 0; i < lists.size(); ++i) lists[i][4] = static_cast<uint16_t>(i);
    const ListImage image = LayOutLists(lists).value();
    EXPECT_EQ(image.recordShift, 3);
    for (size_t i = 0; i < lists.size(); ++i)
        ASSERT_EQ(ReadCountedList(image.area, image.recordShift, image.ids[i]), lists[i]);
    EXPECT_FALSE(LayOutLists(lists, {.grows = false}));
}

}  // namespace
}  // namespace weft
