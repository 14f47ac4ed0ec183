/*
 * Checks that a stream reads as one text with one position, whether its parts lie in memory or in
 * a file. The central test drives streams of several thresholds with repeatable random steps and
 * compares each with a plain string. The others look at single promises: when a file appears and
 * goes away, who owns a page, how delimiters are found, and which error a refused call gives. All
 * and Pages read a stream back from its start, and CodeOf turns a thrown error into its code, so
 * that failures compare like values.
 */
#include "platform/streams.h"

#include <gtest/gtest.h>

#include <random>

#include "host/notices.h"
#include "tests/host/scratch_folder.h"

namespace weft {
namespace {

// Puts the position back afterwards, so it can be called between any two steps without disturbing
// them.
std::string All(CQpiStream& stream) {
    std::string all(stream.GetSize(), '?');
    const int position = static_cast<int>(stream.Tell());
    stream.Seek(0, QPI_SEEK_START);
    EXPECT_EQ(stream.Read(all.data(), static_cast<uint32_t>(all.size())), all.size());
    stream.Seek(position, QPI_SEEK_START);
    return all;
}

// Marks the end of each page with "|", which makes page borders visible. Unlike All it leaves the
// position at the end, and KeepTheirPages relies on that when it writes on.
std::string Pages(CQpiStream& stream) {
    std::string pages;
    for (stream.Seek(0, QPI_SEEK_START); !stream.IsEnd();) {
        const CQpiStreamPage* page = stream.ReadPage();
        pages += std::string(page->GetData(), page->GetSize()) + "|";
    }
    return pages;
}

// Gives 0 if nothing is thrown. Exceptions of another kind pass through and fail the test.
int CodeOf(const std::function<void()>& call) {
    try {
        call();
    } catch (const CQpiException& exception) {
        return exception.GetRC();
    }
    return 0;
}

/// Whatever lies in memory and whatever in the file, a stream is one text with a position.
TEST(Streams, AreOneTextWhereverItsPartsLie) {
    // The fixed seed repeats the same steps in each run, so a failure can be found again by its
    // threshold and step.
    std::mt19937 random(7);
    // The limit itself is included: below(6) gives 0 to 6, one for each of the seven cases.
    const auto below = [&](uint32_t limit) { return random() % (limit + 1); };
    // From 0, where the first byte already goes to a file, to a size that 4000 short steps cannot
    // reach.
    for (const uint32_t threshold : {0u, 1u, 12u, 40u, 1u << 30}) {
        CQpiStream stream(threshold, nullptr, nullptr, 0);
        std::string model;
        size_t position = 0;
        for (int step = 0; step < 4000; ++step) {
            const uint32_t length = below(9);
            const auto size = static_cast<uint32_t>(model.size());
            switch (below(6)) {
                case 0:
                case 1: {
                    const std::string data(length, static_cast<char>('a' + step % 26));
                    EXPECT_EQ(stream.Write(data.data(), length), length);
                    // Overwrites and, where the text ends, appends: 3 bytes at position 3 of
                    // "abcd" replace the "d" and make the text 6 long.
                    model.replace(position, length, data);
                    position += length;
                    break;
                }
                case 2: {
                    std::string data(length, '?');
                    // Near the end fewer bytes come back than were asked for; substr cuts the
                    // model in the same way.
                    data.resize(stream.Read(data.data(), length));
                    ASSERT_EQ(data, model.substr(position, length)) << threshold << " " << step;
                    position += data.size();
                    break;
                }
                case 3:
                    position = below(size + 3);
                    stream.Seek(static_cast<int>(position), QPI_SEEK_START);
                    // Seeking beyond the end makes the text longer, filled with zeros: from size 5
                    // to position 8 adds three.
                    model.resize(std::max(model.size(), position));
                    break;
                case 4: {
                    CQpiStreamPage* page = stream.NewPage("0123456789", 10, 1);
                    // Only the first bytes of the page count, up to 9 of its 10.
                    stream.WritePage(page, static_cast<int>(length));
                    model.replace(position, length, "0123456789", length);
                    position += length;
                    break;
                }
                case 5:
                    if (below(9) == 0) stream.Flush();
                    break;
                case 6:
                    if (below(5) != 0) break;
                    model.resize(below(size + 5));
                    stream.SetSize(static_cast<uint32_t>(model.size()));
                    // Cutting the text pulls the position back to the new end; making it longer
                    // leaves the position alone.
                    position = std::min(position, model.size());
                    break;
            }
            ASSERT_EQ(stream.Tell(), position);
            ASSERT_EQ(All(stream), model) << threshold << " " << step;
        }
    }
}

TEST(Streams, MoveToAFileWhenTheyGrow) {
    const ScratchFolder folder;
    const auto files = [&] { return ListFolder(folder.Path())->size(); };
    {
        CQpiStream stream(12, folder.Path().c_str(), nullptr, 0);
        stream.Write("0123456789", 10);
        EXPECT_EQ(files(), 0u);
        stream.Seek(4, QPI_SEEK_START);
        stream.Write("abc", 3);
        EXPECT_EQ(All(stream), "0123abc789");
        // The text is still 10 bytes long, but 10 + 3 were written, which is more than the
        // threshold of 12.
        EXPECT_EQ(files(), 1u);
        EXPECT_TRUE(ListFolder(folder.Path())->front().starts_with("qpi"));
        // Settings are refused once the stream holds data; after SetSize(0) another test may
        // change them again.
        EXPECT_EQ(CodeOf([&] { stream.Modify(1, "", "", 0); }), QPI_ILLEGAL_CALL);
    }
    EXPECT_EQ(files(), 0u);

    // A bad path does no harm here. The file is opened by the first write, which is where the
    // error appears.
    CQpiStream nowhere(0, nullptr, (folder / "missing/file").c_str(), 0);
    EXPECT_EQ(CodeOf([&] { nowhere.Write("x", 1); }), QPI_FILE_OPEN_FAILED);

    std::string told;
    SetNoticeHook([&](std::string_view, std::string_view text) { told = text; });
    EXPECT_EQ(qpiSetGlobalStreamSettings(0, "/no/such/folder"), 0);
    EXPECT_EQ(CodeOf([] { CQpiStream().Write("x", 1); }), QPI_FILE_OPEN_FAILED);
    // These settings hold for the whole process. Without this line, later streams that bring none
    // of their own would fail in the missing folder.
    EXPECT_EQ(qpiSetGlobalStreamSettings(500 << 20, ""), 0);
    // The hook refers to a local string, so it is taken away before that string ends.
    SetNoticeHook({});
    EXPECT_NE(told.find("/no/such/folder (StreamMaxMemDirectory): No such file"), told.npos) << told;
}

TEST(Streams, LeaveAllTheirDataInAFileThatIsKept) {
    const ScratchFolder folder;
    const std::string kept = folder / "kept";
    for (const uint32_t threshold : {0u, 4u, 1u << 20}) {
        CQpiStream(threshold, nullptr, kept.c_str(), 1);
        EXPECT_FALSE(FileExists(kept)) << "nobody wrote";
        {
            // With the largest threshold all stays in memory until the stream ends, so the
            // destructor has to write the file. That is why the file is read after this block.
            // Cutting to 6 leaves "a long" and the position behind it, where the "+" goes.
            CQpiStream stream(threshold, nullptr, kept.c_str(), 1);
            stream.Write("a long text that moves to the file", 34);
            stream.SetSize(6);
            stream.Write("+", 1);
        }
        EXPECT_EQ(ReadTextFile(kept), "a long+") << threshold;
        // The next round expects no file before its first write.
        RemoveFile(kept);
    }
}

TEST(Streams, GoToFiles) {
    const ScratchFolder folder;
    const std::string target = folder / "target";
    CQpiStream stream(0, nullptr, (folder / "own").c_str(), 0);
    stream.Write("abc", 3);
    stream.ToFile(target.c_str(), 0);
    // 1 appends where 0 replaces, hence "abc" twice. Neither call moves the position, which stays
    // at 3.
    stream.ToFile(target.c_str(), 1);
    EXPECT_EQ(ReadTextFile(target), "abcabc");
    EXPECT_EQ(stream.Tell(), 3u);
    EXPECT_EQ(CodeOf([&] { stream.ToFile((folder / "own").c_str(), 0); }), QPI_FILE_OPEN_FAILED);
    // On Linux this device opens normally but refuses each write as if the disk were full.
    EXPECT_EQ(CodeOf([&] { stream.ToFile("/dev/full", 0); }), QPI_FILE_WRITE_FAILED);
    EXPECT_EQ(CodeOf([&] { stream.ToFile(nullptr, 0); }), QPI_NULL_ARGUMENT);
    EXPECT_EQ(All(stream), "abc");
}

TEST(Streams, KeepTheirPages) {
    CQpiStream stream(100, nullptr, nullptr, 0);
    stream.Write("one", 3);
    stream.Write("two", 3);
    EXPECT_EQ(Pages(stream), "one|two|");
    stream.Seek(1, QPI_SEEK_START);
    // Reading from inside a page gives only its rest: "ne".
    EXPECT_EQ(stream.ReadPage()->GetSize(), 2u);
    // The page "two" is read first, which takes the position to the end, and only then is its
    // deletion refused, because it belongs to the stream.
    EXPECT_EQ(CodeOf([&] { stream.DeletePage(stream.ReadPage()); }), QPI_ILLEGAL_CALL);
    EXPECT_EQ(CodeOf([&] { stream.ReadPage(); }), QPI_END_OF_FILE);

    CQpiStreamPage* page = stream.NewPage(5);
    std::copy_n("three", 5, page->GetData());
    // The page has room for 5. The refusal leaves it with the caller, so it can still be written
    // below.
    EXPECT_EQ(CodeOf([&] { stream.WritePage(page, 6); }), QPI_INVALID_ARGUMENT);
    stream.WritePage(page);
    // Writing gave the page to the stream, so it cannot be written again.
    EXPECT_EQ(CodeOf([&] { stream.WritePage(page); }), QPI_ILLEGAL_CALL);
    stream.DeletePage(stream.NewPage(1));
    EXPECT_EQ(Pages(stream), "one|two|three|");
    stream.Flush();
    EXPECT_EQ(Pages(stream), "onetwothree|");
}

TEST(Streams, ReferToDataOfOthersWithoutChangingThem) {
    char data[] = "0123456789";
    CQpiStream stream(4, nullptr, nullptr, 0);
    CQpiStreamPage* page = stream.NewPage(data, 10, 0);
    // The page points into the caller's array, which must therefore outlive the stream.
    EXPECT_EQ(page->GetData(), data);
    // One page at a time: the first is neither written nor deleted yet.
    EXPECT_EQ(CodeOf([&] { stream.NewPage(5); }), QPI_ILLEGAL_CALL);
    stream.WritePage(page);
    stream.Seek(2, QPI_SEEK_START);
    stream.Write("ab", 2);
    EXPECT_EQ(All(stream), "01ab456789");
    EXPECT_STREQ(data, "0123456789");

    const ScratchFolder folder;
    stream.SetSize(0);
    stream.Modify(4, folder.Path().c_str(), nullptr, 0);
    stream.WritePage(stream.NewPage("abcdef", 6, 1));
    EXPECT_EQ(ListFolder(folder.Path())->size(), 1u) << "the threshold holds again";
}

TEST(Streams, FindTheNearestDelimiter) {
    const std::string longText = std::string(300, 'x') + "\r\n" + std::string(70'000, 'y') + "\r";
    // The length counts the bytes before the nearest delimiter, or the whole text with index -1 if
    // there is none. In "ab\r\ncd" the "\r\n" at 2 comes before the "\n" at 3; if two begin at the
    // same place, the first in the list wins. Half a delimiter at the end does not count. The long
    // text has 300 + 2 + 70,000 + 1 = 70,303 bytes.
    struct Case {
        std::string text;
        uint32_t threshold;
        std::vector<std::string> delimiters;
        uint32_t length;
        int index;
    } const cases[] = {
        {"ab\ncd", 99, {"\r\n", "\n"}, 2, 1},  {"abc", 99, {"\r\n", "\n"}, 3, -1},
        {"ab\r\ncd", 0, {"\r\n", "\n"}, 2, 0}, {"ab\r\ncd", 99, {"\r", "\r\n"}, 2, 0},
        {"ab\r", 99, {"\r\n"}, 3, -1},         {"", 99, {"\n"}, 0, -1},
        {longText, 1 << 20, {"\r\n"}, 300, 0}, {longText, 0, {"\ny"}, 301, 0},
        {longText, 0, {"\n\n"}, 70'303, -1},
    };
    for (const Case& c : cases) {
        CQpiStream stream(c.threshold, nullptr, nullptr, 0);
        // In pieces, so that delimiters lie across pages.
        for (size_t at = 0; at < c.text.size(); at += 3)
            stream.Write(c.text.data() + at, static_cast<uint32_t>(std::min<size_t>(3, c.text.size() - at)));
        stream.Seek(0, QPI_SEEK_START);
        std::vector<const char*> delimiters;
        std::vector<int> lengths;
        for (const std::string& delimiter : c.delimiters) {
            delimiters.push_back(delimiter.data());
            lengths.push_back(static_cast<int>(delimiter.size()));
        }
        // The null ends the list, as no count is passed. The other pointers borrow from
        // c.delimiters.
        delimiters.push_back(nullptr);
        int index = 99;
        EXPECT_EQ(stream.GetDelimitedLength(delimiters.data(), lengths.data(), index), c.length) << c.text.substr(0, 9);
        EXPECT_EQ(index, c.index);
        EXPECT_EQ(stream.Tell(), 0u);
    }
}

TEST(Streams, RefuseInC) {
    QPIOBJ *stream, *page = nullptr;
    int number = 0;
    ASSERT_EQ(qpiStreamCreate(&stream, -1, nullptr, nullptr, 0), 0);
    EXPECT_EQ(qpiStreamCreate(nullptr, 0, nullptr, nullptr, 0), QPI_NULL_ARGUMENT);
    EXPECT_EQ(qpiStreamWrite(stream, "0123456789", 10), 0);
    EXPECT_EQ(qpiStreamWrite(stream, "x", -1), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiStreamSeek(stream, 0, 3), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiStreamSeek(stream, -1, QPI_SEEK_START), QPI_INVALID_SEEK);
    // 10 + INT32_MAX does not fit an int; it must be refused and not wrap round to a negative
    // position.
    EXPECT_EQ(qpiStreamSeek(stream, INT32_MAX, QPI_SEEK_END), QPI_INVALID_SEEK);
    EXPECT_EQ(qpiStreamTell(stream, &number), 0);
    // None of the refused calls before moved the position.
    EXPECT_EQ(number, 10);
    EXPECT_EQ(qpiStreamNewPage(stream, nullptr, 1), QPI_NULL_ARGUMENT);
    EXPECT_EQ(qpiStreamNewPageRef(stream, &page, &number, 4), 0) << "the failed call made no page";
    EXPECT_EQ(qpiStreamWritePage(stream, stream), QPI_INVALID_OBJECT);
    EXPECT_EQ(qpiStreamWritePageEx(stream, page, -2), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiStreamDeletePage(stream, page), 0);
    EXPECT_EQ(qpiStreamDestroy(nullptr), QPI_NULL_OBJECT);
    EXPECT_EQ(qpiStreamDestroy(stream), 0);
    // The bad path goes unnoticed at first: 4 bytes stay below the threshold of 10, so the file is
    // first needed when the stream ends, and destroying it reports the error.
    ASSERT_EQ(qpiStreamCreate(&stream, 10, nullptr, "/no/such/folder/kept", 1), 0);
    EXPECT_EQ(qpiStreamWrite(stream, "lost", 4), 0);
    EXPECT_EQ(qpiStreamDestroy(stream), QPI_FILE_OPEN_FAILED);
}

}  // namespace
}  // namespace weft
