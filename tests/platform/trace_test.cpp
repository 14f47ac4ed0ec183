/*
 * Writes traces through the C functions and through CQpiTrace, then reads the files back and
 * compares them line by line. Lines drops the prefix with process and thread, so the expected
 * texts hold for whichever process and thread wrote them. The files lie in scratch folders, which
 * keeps the tests apart. The last test reads the log of another program, which learns the path
 * from an environment variable.
 */
#include "platform/trace.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "host/files.h"
#include "host/process.h"
#include "tests/host/scratch_folder.h"

namespace {

using weft::ScratchFolder;

/// The lines of a trace file, without process and thread.
std::vector<std::string> Lines(const std::string& path) {
    // A missing file becomes a line of its own, so it can't pass for an empty trace.
    std::string text = weft::ReadTextFile(path).value_or("no file\n");
    std::string prefix = "<" + std::to_string(weft::ProcessId()) + "-";
    std::vector<std::string> lines;
    // Text behind the last newline is left out, so a line counts once it is ended.
    for (size_t at = 0, end; (end = text.find('\n', at)) != text.npos; at = end + 1) {
        std::string line = text.substr(at, end - at);
        size_t prefixEnd = line.find(">:\t");
        // The 3 skips ">:\t". Lines of another process don't match the prefix and stay whole.
        lines.push_back(line.starts_with(prefix) && prefixEnd != line.npos ? line.substr(prefixEnd + 3) : line);
    }
    return lines;
}
using Expected = std::vector<std::string>;

TEST(Traces, IndentByTheDepthOfCalls) {
    ScratchFolder folder;
    std::string path = folder / "trace.log";
    QPIOBJ* trace = qpiTraceCreateEx(path.c_str(), QPI_TRACE_REPLACE, QPI_TRACE_WARNINGS);
    EXPECT_FALSE(weft::FileExists(path)) << "nothing was written yet";
    // An exit without an entry must not push the depth below zero: the next entry still stands at
    // the margin.
    qpiTraceExit(trace, "Stray", -1);
    qpiTraceEntry(trace, "A");
    qpiTraceEntry(trace, "B");
    // Two calls are open, which gives two bars. The percent sign in the argument is plain text,
    // not a format.
    qpiTracePrintf(trace, "%s %5.2f %-4d|%p", "100%", 1.5, 7, reinterpret_cast<void*>(0xABC));
    qpiTracePrintfEx(trace, QPI_TRACE_INFO, "too fine");
    // The depth belongs to the thread, so this line isn't indented although B is open. The join
    // fixes its place in the file.
    std::thread([&] { qpiTracePrintfEx(trace, QPI_TRACE_ERRORS, "other thread"); }).join();
    qpiTraceExit(trace, "B", 5);
    qpiTraceExit(trace, "A", 0);
    EXPECT_NE(qpiTraceCheckLevel(trace, 30), 0);
    EXPECT_EQ(qpiTraceDestroy(trace), 0);
    EXPECT_EQ(Lines(path),
              (Expected{"[Stray] (rc = -1) *** ERROR ***", "[A]", "|\t[B]", "|\t|\t100%  1.50 7   |0000000000000ABC",
                        "other thread", "|\t[B] (rc = 5) -- warning --", "[A] (rc = 0) OK"}));
}

TEST(Traces, KeepTheirLinesWhenTheyGoOnAfterAClose) {
    ScratchFolder folder;
    CQpiTrace trace((folder / "trace.log").c_str(), QPI_TRACE_REPLACE, 1);
    trace.Printf("before");
    trace.Close();
    // Going on after the close must not empty the file again, although the trace was made with
    // QPI_TRACE_REPLACE.
    trace.Printf("behind");
    EXPECT_EQ(Lines(folder / "trace.log"), (Expected{"before", "behind"}));
}

TEST(Traces, TakeTheFormatsOfC) {
    ScratchFolder folder;
    const std::string path = folder / "formats.log";
    CQpiTrace trace(path.c_str(), QPI_TRACE_REPLACE, 1);
    const char letters[] = {'a', 'b', 'c'};  // without an end
    // A negative width means left-aligned and a negative precision means none. The precision 2
    // also keeps the reader inside letters, which has no terminator.
    trace.Printf("%*d|%-*d|%.*s|%.*s", 4, 1, -4, 2, 2, letters, -1, "all");
    // In %5.2S the precision counts characters and the width counts UTF-8 bytes: the euro sign and
    // x take 3 + 1 bytes, so one space is added.
    trace.Printf("%S|%5.2S|%-4ls|%C|%S", u"Gr\u00FC\u00DFe", u"\u20ACxy", u"z", u'\u00E9', nullptr);
    // %hhu keeps the low byte, so 511 gives 255.
    trace.Printf("%ld|%zx|%hhu|%lld|%+.1e|%Lg", -1L, static_cast<size_t>(255), 511, 1LL << 40, 12.5, 2.5L);
    // %n prints nothing but uses up its argument, or %c would not get 'x'. The lone percent sign
    // at the end vanishes.
    trace.Printf("100%% %n%c%i %", &trace, 'x', 7);
    EXPECT_EQ(Lines(path), (Expected{"   1|2   |ab|all", "Gr\u00FC\u00DFe| \u20ACx|z   |\u00E9|(null)",
                                     "-1|ff|255|1099511627776|+1.2e+01|2.5", "100% x7 "}));
}

TEST(Traces, OfOneNameShareTheirFile) {
    ScratchFolder folder;
    std::string path = folder / "Shared.log";
    {
        CQpiTrace first, second;
        EXPECT_EQ(first.Open(path.c_str(), QPI_TRACE_REPLACE, 1), 1);
        // The name differs in case alone and must lead to the same file.
        EXPECT_EQ(second.Open((folder / "sHARED.LOG").c_str(), QPI_TRACE_APPEND, 1), 1);
        first.Printf("one");
        first.Close();
        first.Printf("closed");
        second.Printf("two");
        // Both end with the scope, before the trace they write to. The one with an error code
        // leaves a line, the other none.
        CQpiTraceFunc good(&second, "Good", 1), bad(&second, "Bad");
        bad.SetRC(-5);
    }
    EXPECT_EQ(Lines(path), (Expected{"one", "two", "*ERR: in Bad (-5)"}));
    CQpiTrace again(path.c_str(), QPI_TRACE_APPEND, 1);
    again.Printf("three");
    EXPECT_EQ(Lines(path).size(), 4u);
    // Opening to replace empties the file under the trace that is still open, whose next line then
    // comes first.
    EXPECT_EQ(CQpiTrace().Open(path.c_str(), QPI_TRACE_REPLACE, 1), 1);
    again.Printf("four");
    EXPECT_EQ(Lines(path), Expected{"four"}) << "emptied for everyone";
}

TEST(Traces, DumpBytes) {
    ScratchFolder folder;
    std::string path = folder / "bytes.log";
    const char kData[] = "0123456789\n=====>end";
    CQpiTrace trace(path.c_str(), QPI_TRACE_REPLACE, 1);
    // 20 bytes fill one row of 16 and 4 places of the next; the rest is shown as question marks.
    // The three calls behind it add a single row without bytes.
    trace.WriteBin(kData, 20);
    trace.WriteBin(kData, 0);
    trace.WriteBin(2, kData, 5);
    trace.WriteBin(nullptr, 5);
    Expected lines = Lines(path);
    ASSERT_EQ(lines.size(), 3u);
    constexpr size_t kAddress = 18;
    EXPECT_EQ(lines[0].substr(kAddress), "30 31 32 33 34 35 36 37  38 39 0A 3D 3D 3D 3D 3D  01234567 89.=====");
    EXPECT_EQ(lines[1].substr(kAddress), "3E 65 6E 64 ?? ?? ?? ??  ?? ?? ?? ?? ?? ?? ?? ??  >end???? ????????");
    EXPECT_EQ(lines[2].size(), kAddress);
}

TEST(Traces, DisturbNobody) {
    ScratchFolder folder;
    CQpiTrace trace((folder / "missing/trace.log").c_str(), QPI_TRACE_REPLACE, 1);
    trace.Printf("lost");
    qpiTracePrintf(nullptr, "lost");
    EXPECT_EQ(qpiTraceOpen(nullptr, "x", 0, 0), 0);
    EXPECT_EQ(qpiTraceOpen(&trace, std::string(3000, 'x').c_str(), 0, 0), 0);
    CQpiObject other(QPI_KIND_MAP);
    EXPECT_EQ(qpiTraceDestroy(&other), QPI_INVALID_OBJECT);
    EXPECT_EQ(qpiTraceDestroy(nullptr), QPI_NULL_OBJECT);
}

TEST(Traces, TakeWholeLinesFromManyThreads) {
    ScratchFolder folder;
    std::string path = folder / "many.log";
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 50; ++round) {
                CQpiTrace trace(path.c_str(), QPI_TRACE_APPEND, 1);
                trace.Entry("Work");
                trace.WriteBin("abc", 3);
                trace.Exit("Work", 0);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    Expected lines = Lines(path);
    // 4 threads with 50 rounds write 3 lines a round. A line torn by another thread would spoil
    // the exact counts below.
    EXPECT_EQ(lines.size(), 600u);
    EXPECT_EQ(std::count(lines.begin(), lines.end(), "[Work]"), 200);
    EXPECT_EQ(std::count(lines.begin(), lines.end(), "[Work] (rc = 0) OK"), 200);
}

TEST(PlatformLog, TellsWhichObjectsComeAndGo) {
    ScratchFolder folder;
    std::string path = folder / "platform.log";
    std::string client = weft::ProgramFolder() + "/platform_c_client";
    // Must be set before the client starts, since a process gets its environment at its start.
    weft::SetVariable("VRXPI_LOG", path);
    EXPECT_EQ(weft::RunCommand({client}), 0);
    weft::SetVariable("VRXPI_LOG", std::nullopt);
    Expected lines = Lines(path);
    ASSERT_EQ(lines.size(), 2u);
    // Process and thread are the other program's.
    std::string made = lines[0].substr(lines[0].find('\t') + 1), gone = lines[1].substr(lines[1].find('\t') + 1);
    EXPECT_TRUE(made.starts_with("+ 0005 0x0000") && made.ends_with(" 1")) << made;
    // The same object must go as came: the lines differ in their first character alone.
    EXPECT_EQ(gone, "-" + made.substr(1));
}

}  // namespace
