/*
 * Runs real shell commands through ChildProcess and RunCommand and checks what comes back: output,
 * exit status and errors. Data goes in through callbacks or ready texts and comes out through
 * callbacks, while Wait moves it and reports the status, or nothing when a limit passes first. A
 * child that outlives a limit is still running, so the tests call End and then Wait again to
 * collect it. The shell scripts are chosen so that a wrong order of reading, writing and waiting
 * would hang or lose data.
 */
#include "host/child_process.h"

#include <gtest/gtest.h>

#include <csignal>

#include "host/clock.h"
#include "host/files.h"
#include "host/process.h"
#include "scratch_folder.h"

namespace weft {
namespace {

using namespace std::chrono_literals;
using std::string;

TEST(ChildProcess, GetsItsDataAndKeepsItsOutputsApart) {
    string output, errors;
    // The first cat copies standard input to standard output and comes to its end only when that
    // input is closed; the second reads the commands from descriptor 3 and sends them to standard
    // error. Swapped or merged channels would show in the joined text.
    ChildProcess child({"sh", "-c", "cat; cat <&3 >&2; exit 7"}, {.input = ChildText("data"),
                                                                  .commands = ChildText("secret"),
                                                                  .output = AppendTo(output),
                                                                  .error = AppendTo(errors),
                                                                  .ownSession = true});
    ASSERT_TRUE(child) << child.Error().message();
    EXPECT_TRUE(ProcessStart(child.Id()));
    EXPECT_EQ(child.Wait(), 7);
    EXPECT_EQ(output + "|" + errors, "data|secret");
    // Once Wait has collected the child its process number means nothing any more, so the second
    // Wait has to answer from the status kept in the object.
    EXPECT_FALSE(ProcessStart(child.Id())) << "collected";
    EXPECT_EQ(child.Wait(), 7) << "asked again";
}

/// More than any pipe holds, in all directions at once.
TEST(ChildProcess, ManyBytesFlowBothWays) {
    constexpr size_t kPieces = 400;
    const string piece(100'000, 'x');
    size_t given = 0, output = 0, errors = 0;
    // 400 pieces of 100,000 bytes make 40,000,000, and tee sends each byte to both outputs.
    // Whoever wrote all input before reading would block, with tee blocked on its full outputs.
    ChildProcess child({"sh", "-c", "tee /dev/stderr"},
                       {.input = [&] { return given++ < kPieces ? std::string_view(piece) : std::string_view(); },
                        .output = [&](std::string_view got) { output += got.size(); },
                        .error = [&](std::string_view got) { errors += got.size(); }});
    EXPECT_EQ(child.Wait(), 0);
    EXPECT_EQ(output, kPieces * piece.size());
    EXPECT_EQ(errors, output);
}

TEST(ChildProcess, OneThatReadsNothingIsNoFailure) {
    // The command exits without reading, so writing the 10,000,000 bytes breaks off; its status of
    // 0 still counts.
    ChildProcess child({"true"}, {.input = ChildText(string(10'000'000, 'x'))});
    EXPECT_EQ(child.Wait(), 0);
}

TEST(ChildProcess, LimitsLeaveItRunningUntilItIsEnded) {
    string output;
    // With exec the sleep takes the place of the shell, so the signal sent by End reaches the
    // process that is waited for.
    ChildProcess child({"sh", "-c", "echo a; exec sleep 600"}, {.output = AppendTo(output)});
    EXPECT_EQ(child.Wait({.silence = 200ms}), std::nullopt);
    EXPECT_EQ(child.Error(), std::errc::timed_out);
    EXPECT_EQ(child.Wait({.time = 1ms}), std::nullopt);
    EXPECT_EQ(output, "a\n");
    child.End();
    // A child ended by a signal gets 128 plus its number, as in shells: 128 + 15 = 143 for
    // SIGTERM.
    EXPECT_EQ(child.Wait(), 128 + SIGTERM);

    // The shell ignores SIGTERM, so End has to go on to SIGKILL after its 50 ms, and the status is
    // 128 + 9 = 137.
    ChildProcess stubborn({"sh", "-c", "trap '' TERM; echo; while :; do sleep 0.01; done"},
                          {.output = AppendTo(output), .ownSession = true});
    EXPECT_EQ(stubborn.Wait({.silence = 100ms}), std::nullopt);
    stubborn.End(50ms);
    EXPECT_EQ(stubborn.Wait(), 128 + SIGKILL);
}

TEST(ChildProcess, WhatItLeavesBehindIsNotWaitedFor) {
    string output;
    const int64_t start = SteadyNanoseconds();
    // The sleep in the background inherits the output and keeps the pipe open for 600 seconds, so
    // Wait must go by the exit of the shell and not by the end of the output. The printed number
    // serves to kill the sleep afterwards.
    ChildProcess child({"sh", "-c", "sleep 600 & echo $!"}, {.output = AppendTo(output)});
    EXPECT_EQ(child.Wait(), 0);
    EXPECT_LT(SteadyNanoseconds() - start, 60 * kNanosecondsPerSecond);
    EXPECT_EQ(RunCommand({"kill", output.substr(0, output.find('\n'))}), 0);
}

TEST(ChildProcess, GoesOnAloneAndStillGetsItsData) {
    const ScratchFolder folder;
    // Opening a named pipe for writing blocks until somebody reads it. So wc cannot start counting
    // before the read below, when the child object is already gone, and 3,000,000 bytes are more
    // than the pipes hold: the rest has to be supplied after LetGo.
    ASSERT_EQ(RunCommand({"mkfifo", folder / "result"}), 0);
    {
        ChildProcess child({"sh", "-c", "cat | wc -c > result"},
                           {.folder = folder.Path(), .input = ChildText(string(3'000'000, 'x'))});
        child.LetGo();
    }
    EXPECT_EQ(ReadTextFile(folder / "result"), "3000000\n");
}

TEST(ChildProcess, ALostExitStatusIsAFailure) {
    // While SIGCHLD is ignored the system throws exit statuses away, and waiting fails with
    // no_child_process. The old handling is put back before the last check, which needs a status
    // again.
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    std::error_code error;
    EXPECT_EQ(RunCommand({"false"}, {}, &error), std::nullopt);
    EXPECT_EQ(error, std::errc::no_child_process);
    std::signal(SIGCHLD, before);
    EXPECT_EQ(RunCommand({"false"}), 1);
}

TEST(ChildProcess, CommandTextsFallIntoWords) {
    // Backslashes stay as they are, quotes of one kind protect the other, and quoted parts join
    // what touches them: a"b c"d becomes "ab cd". An empty pair of quotes makes an empty word, an
    // open quote runs to the end, and shell signs such as ; and $( mean nothing.
    const struct {
        const char* text;
        std::vector<string> words;
    } kCases[] = {{"", {}},
                  {"  a  b\t", {"a", "b"}},
                  {"\"C:\\my files\\x\" 'it is \"so\"' a\"b c\"d ''", {"C:\\my files\\x", "it is \"so\"", "ab cd", ""}},
                  {"a;b $(c) 'open end", {"a;b", "$(c)", "open end"}}};
    for (const auto& c : kCases) EXPECT_EQ(CommandWords(c.text), c.words) << c.text;
}

}  // namespace
}  // namespace weft
