// The adapter as the resource manager calls it, with real commands.

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <memory>

#include "formats/calls/exit_param.h"
#include "formats/sealed_values.h"
#include "host/blocks.h"
#include "host/export.h"
#include "host/files.h"
#include "host/texts.h"
#include "tests/host/scratch_folder.h"

extern "C" {
WEFT_EXPORT int32_t BatchGetFile(EXITPARAM* call);
WEFT_EXPORT int32_t BatchPutFile(EXITPARAM* call);
}

namespace weft {
namespace {

// One EXITPARAM serves all calls of a test, so what one call leaves in it the next one finds. The
// commands name files relatively while Content looks in folder_, which agrees only if the adapter
// runs them in the folder of the map that lpszMapDirectory names.
class Batch : public testing::Test {
  protected:
    Batch() {
        call_.dwSize = EXITPARAM_SIZE;
        call_.lpszMapDirectory = map_.data();
        call_.wCommonTraceSwitch = 1;
    }
    /// "code text: data"
    std::string Get(std::string command) {
        call_.lpszCmdLine = command.data();
        BatchGetFile(&call_);
        const Block data = Block::Adopt(std::exchange(call_.lpDataFromApp, nullptr));
        const std::string text(data ? data.As<char>() : "", data ? call_.dwFromLen : 0);
        return Outcome() + (text.empty() ? "" : ": " + text);
    }
    std::string Put(std::string command, std::string_view data) {
        // Kept in the fixture, so that the bytes outlive Put and a test can overwrite them while
        // the adapter still has work to do.
        data_ = data;
        call_.lpszCmdLine = command.data();
        call_.lpDataToApp = data_.data();
        call_.dwToLen = static_cast<uint32_t>(data_.size());
        BatchPutFile(&call_);
        return Outcome();
    }
    std::string CleanUp(int32_t mapReturn) {
        // Plays the end of the map: nReturn carries the map's outcome in and the adapter's own
        // result out.
        call_.nReturn = mapReturn;
        call_.bCleanup = 3;
        BatchPutFile(&call_);
        return Outcome();
    }
    std::string Outcome() const { return std::to_string(call_.nReturn) + " " + call_.szErrMsg; }
    std::string Content(const std::string& name) { return ReadTextFile(folder_ / name).value_or("none"); }
    void Write(const std::string& name, std::string_view text) { ASSERT_FALSE(WriteFileSafely(folder_ / name, text)); }

    ScratchFolder folder_;
    std::string map_ = folder_ / "m.qmc", data_;
    EXITPARAM call_{};
};

TEST_F(Batch, WhatACommandWritesIsTheData) {
    Write("a1.dat", "one ");
    Write("a2.dat", "two");
    Write("keep.txt", "kept");
    Write("b.txt", "then");
    // The order counts: the sealed star is a plain character and matches no other names, so a1.dat
    // and a2.dat are still there for the next case, which puts "one two" after the command's
    // output. In messages, lines of error output are joined by "; ", passwords are masked and the
    // hint to --help is left out.
    const std::pair<std::string, std::string> cases[] = {
        {"-cmd \"printf '%s' 'a b'\"", "0 OK: a b"},
        {"-cmd \"printf %s;%s a b\"", "0 OK: a;b"},
        {"-cmd \"printf a; printf b\" -cli", "0 OK: ab"},
        {"-cmd \"printf x | tr x y\" -cli \"bash -c\"", "0 OK: y"},
        {"-cmd cat -stdin \"b a\"", "0 OK: b\na\n"},
        {"-cmd \"echo only\" -file " + Sealed("*") + ".dat", "0 OK: only " + (folder_ / "*.dat") + "\n"},
        {"-cmd \"echo from file\" -file *.dat", "0 OK: from file " + (folder_ / "*.dat") + "\none two"},
        {"-cmd \"cp keep.txt %file%\" -file new.txt -keep", "0 OK: kept"},
        {"echo old,b.txt", "0 OK: old\nthen"},
        {"-cmd \"sh -c 'exit 3'\"", "-6 Error executing command 'sh' (3)"},
        {"-cmd \"echo two >&2; echo ' words -pw x ' >&2; exit 4\" -cli",
         "-6 Error executing command 'echo' (4): two; words -pw ***"},
        {"-cmd \"sh -c 'printf \\\"no option\\\\ntry --help\\\" >&2; exit 2'\"",
         "-6 Error executing command 'sh' (2): no option"},
        {"-cmd none-of-this-name", "-6 Error executing command 'none-of-this-name': No such file or directory"},
        {"-cmd true", "-2 Error_Reading_Input_Data"},
        {"-trace", "-1 Incorrect_Arguments"},
        {"-cmd \"sh -c 'echo x; sleep 60'\" -poll 1,1", "-7 Command Still Executing"},
    };
    for (const auto& [command, outcome] : cases) EXPECT_EQ(Get(command), outcome) << command;
    // It was read through -file without -keep, which removes it; keep.txt was only the source of a
    // cp.
    EXPECT_EQ(Content("a1.dat"), "none");
    EXPECT_EQ(Content("keep.txt"), "kept");
}

// However %data% is quoted, even inside a script for sh -c, the data must reach ./show within one
// argument. If a shell ran a part of them, the file "started" would appear.
TEST_F(Batch, DataAreOneWordAndStartNothing) {
    const std::string data = "a b\"'; touch started; $(touch started) `touch started` %file%";
    const std::pair<const char*, std::pair<std::string, std::string>> cases[] = {
        {"-cmd \"./show one %data%\"", {}},
        {"-cmd \"./show one\" -data", {}},
        {"-cmd \"./show one %data%\" -cli", {}},
        {"-cmd './show one \"%data%\"' -cli", {}},
        {"-cmd './show one \"x %data% y\"' -cli", {"x ", " y"}},
        {"-cmd \"./show one 'x %data% y'\" -cli", {"x ", " y"}},
        {"-cmd \"sh -c './show one %data%'\"", {}},
        {"-cmd \"/bin/sh -e -c './show $1 %data%' sh one\"", {}},
    };
    for (const auto& [command, around] : cases) {
        // Each argument is printed in its own brackets, so data that were split into words would
        // show as several pairs.
        Write("show", "#!/bin/sh\nfor word; do printf '[%s]' \"$word\"; done > shown\n");
        std::filesystem::permissions(folder_ / "show", std::filesystem::perms::owner_all);
        EXPECT_EQ(Put(command, data), "0 OK");
        EXPECT_EQ(Content("shown"), "[one][" + around.first + data + around.second + "]") << command;
        EXPECT_EQ(Content("started"), "none");
    }
    // Data are no options either.
    call_.lpszCmdLine = nullptr;
    std::string options = "-cmd \"touch started\"";
    call_.lpDataToApp = options.data();
    call_.dwToLen = static_cast<uint32_t>(options.size());
    BatchPutFile(&call_);
    EXPECT_EQ(Outcome(), "-1 Incorrect_Arguments");
    EXPECT_EQ(Content("started"), "none");
    // Whoever gets data may say the command in their place, which is nothing for it to read.
    std::string command = "-cmd cat";
    call_.lpDataToApp = command.data();
    call_.dwToLen = static_cast<uint32_t>(command.size());
    BatchGetFile(&call_);
    // cat ran but had nothing to read, hence no data. Had it been given the bytes as input, they
    // would have come back as output.
    EXPECT_EQ(Outcome(), "-2 Error_Reading_Input_Data");
}

TEST_F(Batch, ACommandReadsTheData) {
    // Far more than a pipe holds by default, so the adapter has to go on writing while the command
    // reads.
    const std::string much(3'000'000, 'x');
    EXPECT_EQ(Put("-cmd \"cp /dev/stdin out\"", much), "0 OK");
    EXPECT_TRUE(Content("out") == much);
    EXPECT_EQ(Put("-cmd \"cp %file% out\" -file in.txt", "text"), "0 OK");
    EXPECT_EQ(Content("out"), "text");
    EXPECT_EQ(Content("in.txt"), "none");
    // The command ends without reading, and the data left over must not make the call fail.
    EXPECT_EQ(Put("-cmd true", much), "0 OK");
    // What follows -echo becomes the data in place of "text", with its quotes and the last blank.
    EXPECT_EQ(Put("-cmd \"cp /dev/stdin out\" -echo \"as it is\" ", "text"), "0 OK");
    EXPECT_EQ(Content("out"), "\"as it is\" ");
    call_.wCleanupAction = 4;
    EXPECT_EQ(Put("-cmd \"touch started\"", "").substr(0, 18), "1 No_data_provided");
    EXPECT_EQ(Content("started"), "none");
}

TEST_F(Batch, ACommandThatIsLeftRunningGetsAllData) {
    const std::string much(3'000'000, 'x');
    // The command sleeps for 2 seconds, longer than the call waits, so it reads its input after
    // Put has returned. The rename lets "whole" appear only when it is complete, which is why the
    // loop below can go by its existence.
    EXPECT_EQ(Put("-cmd \"sh -c 'sleep 2; cat > part; mv part whole'\" -poll 1,1", much), "7 Command Still Executing");
    data_.assign(data_.size(), 'y');  // the caller's data may go
    while (!FileExists(folder_ / "whole")) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_TRUE(Content("whole") == much);
}

TEST_F(Batch, TheCommandWaitsForTheMapsOutcome) {
    call_.bRollback = 1;
    EXPECT_EQ(Put("-cmd \"cp /dev/stdin out\"", "text"), "0 OK");
    // The adapter asks for a second call by this and has not run the command yet. CleanUp with 8
    // drops the command; with 0 it runs.
    EXPECT_EQ(call_.bCleanup, 1);
    EXPECT_EQ(Content("out"), "none");
    EXPECT_EQ(CleanUp(8), "0 OK");
    EXPECT_EQ(Content("out"), "none");
    // CleanUp left 3 here, and the next Put has to begin as a new call.
    call_.bCleanup = 0;
    Put("-cmd \"cp /dev/stdin out\"", "text");
    data_.assign(data_.size(), 'y');  // the caller's data may go
    EXPECT_EQ(CleanUp(0), "0 OK");
    EXPECT_EQ(Content("out"), "text");
}

TEST_F(Batch, EachAttemptBeginsAnew) {
    // Each run adds a line to "count" and succeeds only as the third, so uRetryCount 2, one run
    // and two retries, just suffices and 1 does not. "out" shows that the last run still gets the
    // whole input.
    Write("try", "#!/bin/sh\necho x >> count; printf y; test $(wc -l < count) -eq 3 && cat > out\n");
    std::filesystem::permissions(folder_ / "try", std::filesystem::perms::owner_all);
    call_.uRetryCount = 2;
    EXPECT_EQ(Put("-cmd try", "text"), "0 OK");
    EXPECT_EQ(Content("out"), "text");
    std::filesystem::remove(folder_ / "count");
    // One y and not three: what failed runs have put out is thrown away.
    EXPECT_EQ(Get("-cmd try -stdin z"), "0 OK: y");
    call_.uRetryCount = 1;
    std::filesystem::remove(folder_ / "count");
    EXPECT_EQ(Get("-cmd try"), "-6 Error executing command 'try' (1)");
}

/// In "while read name; do ...; done < list" it is the list.
TEST_F(Batch, ACommandLeavesTheStandardInputAlone) {
    Write("list", "next\n");
    // Kept to restore the standard input at the end, as it belongs to the whole test process.
    const int own = dup(STDIN_FILENO);
    const File list(folder_ / "list", FileMode::Read);
    dup2(list.Handle(), STDIN_FILENO);
    // Had the command inherited the list, "next" would stand before x.
    EXPECT_EQ(Get("-cmd \"sh -c 'cat; echo x'\""), "0 OK: x\n");
    EXPECT_EQ(Put("-cmd \"sh -c 'cat > got' %data%\"", "data"), "0 OK");
    EXPECT_EQ(Content("got"), "");
    dup2(own, STDIN_FILENO);
    close(own);
}

TEST_F(Batch, MuchOutputComesInAFile) {
    // Nothing follows "0 OK", as output of this size does not come through lpDataFromApp; szFile
    // names the file that holds it until the clean-up call removes it.
    EXPECT_EQ(Get("-cmd \"head -c 20000000 /dev/zero\""), "0 OK");
    const std::string path = call_.szFile;
    EXPECT_EQ(GetFileInfo(path).value_or(FileInfo()).size, 20'000'000u);
    call_.bCleanup = 3;
    BatchGetFile(&call_);
    EXPECT_FALSE(FileExists(path));
}

TEST_F(Batch, TraceAndAuditTellTheCommandWithoutItsPasswords) {
    // The script does not use x and the password, which are there to be masked. With their line
    // ends, "data" makes 5 bytes and "trouble" 8, the counts expected below.
    EXPECT_EQ(Get("-cmd \"sh -c 'echo data; echo trouble >&2' x -password geheim\" -trace -v -audit"), "0 OK: data\n");
    const std::string trace = Content("batchadapter.qtr"), audit = Content("batchadapter.log");
    EXPECT_NE(trace.find("Executing Command: sh -c 'echo data; echo trouble >&2' x -password ***\n"), trace.npos)
        << trace;
    EXPECT_NE(trace.find("Read 5 bytes from standard output pipe.\n"), trace.npos);
    EXPECT_NE(audit.find(" 0 005  Bytes 00"), audit.npos) << audit;
    EXPECT_NE(audit.find("\n\nError Messages (8 bytes):\ntrouble\n"), audit.npos);
    EXPECT_EQ((trace + audit).find("geheim"), trace.npos);
}

}  // namespace
}  // namespace weft
