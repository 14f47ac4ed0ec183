/*
 * Checks the handles for byte blocks and for narrow and wide texts through their C-style
 * functions. Handles made by a create function are put into Owned at once, so they are freed even
 * when a check ends the test early. The editing tests compare content and size separately, because
 * a text may be larger than its characters need. Refused calls must leave the content as it was.
 */
#include "platform/strings.h"

#include <gtest/gtest.h>

#include <functional>

#include "host/texts.h"
#include "platform/results.h"

namespace {

/// A handle that ends with the test.
template <class T>
using Owned = std::unique_ptr<T>;

// The length comes from strlen, so the block holds the characters without a terminator.
Owned<QPIMEM> NewBlock(const char* text, int step = 1) {
    QPIMEM* block;
    EXPECT_EQ(qpiMemCreateCopy(&block, text, static_cast<int>(strlen(text)), step, 0), 0);
    return Owned<QPIMEM>(block);
}

// Takes the length from the used count, as a block need not end in a zero.
std::string ToText(QPIMEM& block) {
    return std::string(static_cast<const char*>(qpiMemGetPtr(&block)), qpiMemGetUsed(&block));
}

TEST(Blocks, GrowAndShrinkInSteps) {
    // Room is taken in whole steps: with step 16, 5 bytes take 16 and 20 take 32, while shrinking
    // to 3 keeps the 16. Step 0 acts like an exact fit, 4 and then 5. Shrinking to 0 frees
    // everything with step 1 but leaves 2 bytes with step 3.
    const struct {
        int step, size, next;
        unsigned before, after;
    } kCases[] = {{16, 5, 20, 16, 32}, {16, 5, 3, 16, 16}, {1, 5, 0, 5, 0}, {3, 6, 0, 6, 2}, {0, 4, 5, 4, 5}};
    for (const auto& c : kCases) {
        QPIMEM* block;
        ASSERT_EQ(qpiMemCreateEx(&block, c.size, c.step, 1), 0);
        Owned<QPIMEM> owned(block);
        EXPECT_EQ(qpiMemGetAllocated(block), c.before);
        EXPECT_EQ(qpiMemSetSize(block, c.next, nullptr), 0);
        EXPECT_EQ(qpiMemGetAllocated(block), c.after);
        EXPECT_EQ(qpiMemGetUsed(block), static_cast<unsigned>(c.next));
        // The pointer is null exactly when nothing is allocated, not merely when nothing is used.
        EXPECT_EQ(qpiMemGetPtr(block) == nullptr, c.after == 0);
    }
}

TEST(Blocks, AreEdited) {
    Owned<QPIMEM> block = NewBlock("abcd", 4);
    EXPECT_EQ(qpiMemInsert(block.get(), 1, "XY", 2), 0);
    // The insertion made aXYbcd. The source is the block that has to grow, so its bytes must still
    // be readable after a move; doubled and without its first 3 bytes it is bcdaXYbcd.
    EXPECT_EQ(qpiMemAppendFromHandle(block.get(), block.get()), 0) << "its own bytes";
    EXPECT_EQ(qpiMemDelete(block.get(), 0, 3), 0);
    EXPECT_EQ(ToText(*block), "bcdaXYbcd");
    EXPECT_EQ(qpiMemCopyFromHandleEx(block.get(), block.get(), 2), 0);
    EXPECT_EQ(ToText(*block), "bc");
    // The block holds 2 bytes, so position 3, a deletion of 2 from position 1 and a copy of 99 all
    // reach past its end.
    for (int code : {qpiMemInsert(block.get(), 3, "x", 1), qpiMemDelete(block.get(), 1, 2),
                     qpiMemSetSize(block.get(), -1, nullptr), qpiMemCopyFromHandleEx(block.get(), block.get(), 99)})
        EXPECT_EQ(code, QPI_INVALID_ARGUMENT);
    EXPECT_EQ(ToText(*block), "bc");
    EXPECT_EQ(qpiMemCreate(nullptr), QPI_NULL_ARGUMENT);
}

TEST(Blocks, Compare) {
    EXPECT_EQ(qpiMemCompare(NewBlock("abc").get(), "ab", 2), 1);
    // When one side is the beginning of the other, the result is the difference in length, 2 - 4 =
    // -2.
    EXPECT_EQ(qpiMemCompare(NewBlock("ab").get(), "abcd", 4), -2);
    EXPECT_EQ(qpiMemCompare(NewBlock("abd").get(), "abc", 3), 1);
    // Bytes compare as unsigned, so 0xFF ranks above a letter. The result is 1 and not the
    // distance between them.
    EXPECT_EQ(qpiMemCompare(NewBlock("\xFF").get(), "a", 1), 1);
}

/// Does to a new narrow text what an edit says, and tells text and size.
struct TextCase {
    const char* start;
    std::function<int(QPISTR*)> edit;
    const char* text;
    uint32_t size;
};

TEST(Texts, AreEdited) {
    // Sizes are in bytes and include the terminator. The count of an Ex call reserves room even if
    // the source is shorter: inserting xy with 4 into abc gives 4 + 4 = 8, though the text needs
    // 6. In the append with 4, the two-byte é fits, but the three-byte € does not fit the 2 left
    // and is dropped whole, while the size still grows from 2 to 6.
    const TextCase kCases[] = {
        {"hello", [](QPISTR* s) { return qpiStrSetSize(s, 3); }, "he", 3},
        {"hello", [](QPISTR* s) { return qpiStrSetSize(s, 10); }, "hello", 10},
        {"", [](QPISTR* s) { return qpiStrCopyEx(s, "abc", 5); }, "abc", 6},
        {"old", [](QPISTR* s) { return qpiStrCopy(s, nullptr); }, "", 1},
        {"abc", [](QPISTR* s) { return qpiStrInsertEx(s, 1, "xy", 4); }, "axybc", 8},
        {"abc", [](QPISTR* s) { return qpiStrInsertEx(s, 1, "vwxyz", 2); }, "avwbc", 6},
        {"abc", [](QPISTR* s) { return qpiStrAppend(s, nullptr); }, "abc", 4},
        {"abc", [](QPISTR* s) { return qpiStrAppendFromHandle(s, s); }, "abcabc", 7},
        {"abcd", [](QPISTR* s) { return qpiStrDelete(s, 1, 2); }, "ad", 3},
        // Wide sources get the room they need; Ex counts bytes and never cuts a character.
        {"", [](QPISTR* s) { return qpiStrCopyW(s, u"ééé"); }, "ééé", 7},
        {"a", [](QPISTR* s) { return qpiStrAppendExW(s, u"é€x", 4); }, "aé", 6},
        {"ab", [](QPISTR* s) { return qpiStrInsertW(s, 1, u"\xD83D\xDE00"); },
         "a\xF0\x9F\x98\x80"
         "b",
         7},
    };
    for (const TextCase& c : kCases) {
        QPISTR* made;
        ASSERT_EQ(qpiStrCreateCopy(&made, c.start), 0);
        Owned<QPISTR> text(made);
        EXPECT_EQ(c.edit(made), 0);
        EXPECT_STREQ(qpiStrGetPtr(made), c.text);
        EXPECT_EQ(text->GetSize(), c.size) << c.text;
    }
}

TEST(Texts, WideOnesTakeNarrowSources) {
    QPIWSTR* made;
    ASSERT_EQ(qpiWStrCreate(&made), 0);
    Owned<QPIWSTR> text(made);
    // The order of these three checks matters: asking for the pointer creates the terminator,
    // which raises the size from 0 to one unit of 2 bytes.
    EXPECT_EQ(qpiWStrGetSize(made), 0u);
    EXPECT_EQ(*qpiWStrGetPtr(made), 0);
    EXPECT_EQ(qpiWStrGetSize(made), 2u);
    EXPECT_EQ(qpiWStrCopyA(made, "é€"), 0);
    // Two units, and no byte behind them is read.
    const char kUnterminated[] = {'a', '\xC3', '\xA9'};
    EXPECT_EQ(qpiWStrAppendExA(made, kUnterminated, 2), 0);
    EXPECT_EQ(text->GetView(), u"é€aé");
    // Position and count are in units, so the € and the a go, whatever number of bytes they had as
    // narrow text.
    EXPECT_EQ(qpiWStrDelete(made, 1, 2), 0);
    EXPECT_EQ(text->GetView(), u"éé");
}

TEST(Texts, Compare) {
    QPISTR narrow("ab");
    EXPECT_EQ(qpiStrCompareExW(&narrow, u"abc", 2), -1);
    // A null text is no error here and ranks below ab.
    EXPECT_EQ(qpiStrCompare(&narrow, nullptr), 1);
    EXPECT_GT(qpiStrCompare(&narrow, "aa"), 0);
    EXPECT_EQ(qpiStrCompareEx(&narrow, "abc", 2), 0);
    narrow = "abc";
    EXPECT_EQ(qpiStrCompareExW(&narrow, u"abd", 2), 0);
    narrow = "\xE9";
    EXPECT_EQ(qpiStrCompareW(&narrow, u"\u00E9"), -1) << "unit by unit, nothing is converted";
    QPIWSTR wide(u"\u00E9");
    EXPECT_EQ(qpiWStrCompareFromHandleA(&wide, &narrow), 1);
}

TEST(Texts, InACallersBufferKeepItsSize) {
    char buffer[8] = "John";
    CQpiString<char> text;
    text.Attach(buffer, sizeof buffer);
    EXPECT_EQ(text.GetView(), "John");
    EXPECT_EQ(CQpiString<char>(text).GetView(), "John");
    // Seven characters and the terminator fill the 8 bytes exactly, so one more character is
    // refused and the buffer stays unchanged.
    EXPECT_EQ(qpiStrCopy(&text, "1234567"), 0);
    EXPECT_EQ(qpiStrAppend(&text, "8"), QPI_NOT_RESIZABLE);
    EXPECT_STREQ(buffer, "1234567");
}

TEST(Texts, RefuseNegativeCounts) {
    QPISTR* made = nullptr;
    EXPECT_EQ(qpiStrCreateEx(&made, -1, 1), QPI_INVALID_ARGUMENT);
    // A failed creation leaves the caller's pointer alone, so there is nothing to free.
    EXPECT_EQ(made, nullptr);
    QPISTR text("ab");
    EXPECT_EQ(qpiStrCopyEx(&text, "x", -1), QPI_INVALID_ARGUMENT);
    // Position 2 is the end of ab, so 3 lies outside, and from position 1 only one character is
    // left to delete.
    EXPECT_EQ(qpiStrInsert(&text, 3, "x"), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiStrDelete(&text, 1, 2), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(text.GetView(), "ab");
}

}  // namespace
