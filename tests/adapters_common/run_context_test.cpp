/*
 * Checks a run of an adapter from the caller's record to the end of its trace. Start turns the
 * record into facts, builds the RunContext from them, binds the common options to it and parses
 * the command; CloseAdapterLog ends the run. The map's path lies in a scratch folder, and the
 * option file, trace and log are found beside it. Environment variables belong to the whole
 * process, so a test that sets one must remove it again. The last test checks which of several
 * errors the caller gets.
 */
#include "adapters/common/run_context.h"

#include <gtest/gtest.h>

#include <thread>

#include "formats/calls/map_environment.h"
#include "host/process.h"
#include "tests/host/scratch_folder.h"

namespace weft::adapters {
namespace {

constexpr ModuleFacts kModule{"testadapter", "1.0", "Test Adapter"};

/// A call as the resource manager makes it for a map in the folder.
struct Call {
    // The record points into map and command, so a Call must stay where it is: a copy's record
    // would point into the first one's strings.
    explicit Call(const std::string& folder, std::string text, CommonTrace trace = CommonTrace::Own)
        : map(folder + "/m.qmc"), command(std::move(text)) {
        record.dwSize = EXITPARAM_SIZE;
        record.lpszCmdLine = command.data();
        record.lpszMapDirectory = map.data();
        record.wCommonTraceSwitch = static_cast<uint16_t>(trace);
    }
    std::string map, command;
    EXITPARAM record{};
};

std::unique_ptr<RunContext> Start(EXITPARAM& call, Direction direction = Direction::Get) {
    auto run = std::make_unique<RunContext>(kModule, FactsOf(call, direction));
    std::vector<OptionEntry> options;
    AddCommonOptions(options, *run);
    // The password is read and dropped. The entry only lets commands with -pass be parsed.
    std::string password;
    options.push_back({.name = "-pass", .value = &password});
    EXPECT_TRUE(ParseAdapterCommand(*run, options));
    return run;
}

std::string ReadOr(const std::string& path, const std::string& otherwise) {
    return ReadTextFile(path).value_or(otherwise);
}

class Runs : public testing::Test {
  protected:
    std::string Path(const std::string& name) const { return folder_ / name; }
    void Write(const std::string& name, std::string_view text) { ASSERT_FALSE(WriteFileSafely(Path(name), text)); }
    /// What a run with this command writes into its trace.
    std::string TraceOf(const std::string& command, CommonTrace setting = CommonTrace::Own) {
        Call call(folder_.Path(), command, setting);
        // The temporary run lives until the end of this statement, so it is still there while its
        // trace is closed.
        CloseAdapterLog(*Start(call.record), CloseMode::Completed);
        return ReadOr(Path("testadapter.qtr"), "none");
    }
    ScratchFolder folder_;
};

TEST_F(Runs, TheSourcesOfTheCommandCountInTheirOrder) {
    Write("testadapter.ini", "-audit # written always\r\n-keep s ; kept there\n-trace beside.qtr\n");
    Write("more.txt", "-trace -v # -audit -pgmr\n-keep l\n");
    SetVariable("TESTADAPTER_OPT", "-trace -pgmr variable.qtr");
    Call call(folder_.Path(), "@more.txt");
    // Each source leaves its mark: audits and keepsServer come from the ini file, debug from the
    // variable, detail and keepsLocal from more.txt, where # hides a second -pgmr. The ini file's
    // beside.qtr wins over variable.qtr, so the variable counts before it.
    const std::unique_ptr<RunContext> run = Start(call.record);
    SetVariable("TESTADAPTER_OPT", std::nullopt);
    EXPECT_TRUE(run->audits && run->traceOptions.detail && run->traceOptions.debug);
    EXPECT_TRUE(run->keepsLocal && run->keepsServer);
    EXPECT_EQ(run->traceFile, Path("beside.qtr"));
    EXPECT_TRUE(FileExists(Path("beside.qtr")));
    EXPECT_TRUE(FileExists(Path("testadapter.log")));
}

TEST_F(Runs, WhatIsKept) {
    const struct {
        const char* command;
        uint16_t action;
        bool local, server;
    } cases[] = {{"", 0, false, false},       {"-keep", 0, true, false},         {"-keep s", 0, false, true},
                 {"-keep S", 0, true, false}, {"-keep -server", 0, false, true}, {"", 1, false, true},
                 {"-keep", 1, true, true}};
    for (const auto& c : cases) {
        Call call(folder_.Path(), c.command);
        // Action 1 keeps the server's side without any option, and -keep adds the local one. The
        // letter after -keep counts in lower case only: "-keep S" acts like a plain -keep.
        call.record.wCleanupAction = c.action;
        const std::unique_ptr<RunContext> run = Start(call.record);
        EXPECT_EQ(run->keepsLocal, c.local) << c.command;
        EXPECT_EQ(run->keepsServer, c.server) << c.command;
    }
}

TEST_F(Runs, DataOfAPutAreNeverTheCommand) {
    std::string data = "-audit";
    EXITPARAM call{.dwSize = EXITPARAM_SIZE, .dwToLen = static_cast<uint32_t>(data.size()), .lpDataToApp = data.data()};
    // With no command line, the data of a Get are read as the command. Those of a Put are what is
    // to be sent.
    EXPECT_EQ(FactsOf(call, Direction::Get).command, "-audit");
    EXPECT_EQ(FactsOf(call, Direction::Put).command, "");
}

TEST_F(Runs, TheMapsSettingOpensTheTrace) {
    EXPECT_EQ(TraceOf("-trace", CommonTrace(2)), "none");
    // No error occurs in this run, so -err leaves no file.
    EXPECT_EQ(TraceOf("-trace -err"), "none");

    Write("all.qtr", "earlier\n");
    Call call(folder_.Path(), "", CommonTrace::Shared);
    CopyText(call.record.szCommonTraceFile, sizeof call.record.szCommonTraceFile, Path("all.qtr"));
    Start(call.record);
    EXPECT_TRUE(ReadOr(Path("all.qtr"), "").starts_with("earlier\nTest Adapter, Version "));

    // The fields for the shared trace are still filled, but with the base size they no longer
    // count and no trace is opened.
    call.record.dwSize = EXITPARAM_BASE_SIZE;
    EXPECT_FALSE(Start(call.record)->trace->IsOpen());
}

TEST_F(Runs, ATraceTellsNoSecrets) {
    SetVariable("SOME_TOKEN", "geheim");
    SetVariable("TESTADAPTER_OPT", "-pass geheim");
    // -pgmr makes the trace list the environment, so the secret could appear there twice as well
    // as in the command.
    const std::string trace = TraceOf("-trace -v -z -pgmr -pass geheim");
    SetVariable("SOME_TOKEN", std::nullopt);
    SetVariable("TESTADAPTER_OPT", std::nullopt);
    EXPECT_NE(trace.find("  SOME_TOKEN=***"), trace.npos);
    EXPECT_NE(trace.find("Options used: trace,verbose,pgmr,extended"), trace.npos) << trace;
    EXPECT_EQ(trace.find("geheim"), trace.npos);
}

TEST_F(Runs, AnErrorMakesTheFileOfAnErrorsOnlyTrace) {
    Call call(folder_.Path(), "-trace -err");
    const std::unique_ptr<RunContext> run = Start(call.record);
    run->trace->Write(TraceLevel::Normal, "nothing");
    EXPECT_FALSE(FileExists(Path("testadapter.qtr")));
    // The argument holds a %s itself, which must come out as text and not be read as a format
    // again.
    run->trace->Print(TraceLevel::Error, "%s is gone", "100%s");
    const std::string line = ReadOr(Path("testadapter.qtr"), "");
    EXPECT_EQ(line.substr(line.size() - 15), " 100%s is gone\n");
    // Only the length is compared: 21 characters of time and the 15 checked above. It also shows
    // that "nothing" was not written later.
    EXPECT_EQ(line.size(), std::string("12/31/26 23:59:59.123 100%s is gone\n").size());
}

TEST_F(Runs, ADeferredEndLeavesTheTraceOpen) {
    Write("work.txt", "data");
    Call call(folder_.Path(), "-trace");
    const std::unique_ptr<RunContext> run = Start(call.record);
    // This end leaves the trace open and the cleanup undone. The second one deletes the work file,
    // which was named only in between.
    CloseAdapterLog(*run, CloseMode::Deferred);
    run->trace->Write(TraceLevel::Normal, "later");
    run->workFile = Path("work.txt");
    CloseAdapterLog(*run, CloseMode::Completed);
    run->trace->Write(TraceLevel::Normal, "too late");
    const std::string trace = ReadOr(Path("testadapter.qtr"), "");
    EXPECT_NE(trace.find("  Cleanup deferred.\n \nlater\nData in " + Path("work.txt") + " deleted.\nRun Completed"),
              trace.npos)
        << trace;
    EXPECT_EQ(trace.find("too late"), trace.npos);
    EXPECT_FALSE(FileExists(Path("work.txt")));
}

TEST_F(Runs, LinesOfManyThreadsComeOutWhole) {
    constexpr int kThreads = 4, kLines = 200;
    const std::string text(20'000, 'x');
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([&] {
            // Each thread has its own log on the same file, so a lock within one TraceLog would
            // not keep the lines apart.
            TraceLog log;
            ASSERT_TRUE(log.Open(Path("shared.qtr"), {}));
            for (int line = 0; line < kLines; ++line) log.Write(TraceLevel::Normal, text);
        });
    for (std::thread& thread : threads) thread.join();
    std::string expected;
    for (int i = 0; i < kThreads * kLines; ++i) expected += text + "\n";
    // All lines are alike, so their order does not matter. EXPECT_TRUE keeps 16 million letters
    // out of a failure's message.
    EXPECT_TRUE(ReadOr(Path("shared.qtr"), "") == expected);
}

TEST(Results, TheWorstOneIsReported) {
    const struct {
        int32_t remembered, given, reported;
    } cases[] = {{0, -1, -1}, {-3, -1, -3}, {-3, -5, -5}, {-3, 0, -3}, {2, 0, 0}, {2, 7, 2}};
    for (const auto& c : cases) {
        EXITPARAM call{.dwSize = EXITPARAM_SIZE};
        call.byCallerFlags = 0x55;
        RecordThreadError(c.remembered, "remembered");
        // The first error remembered stays: with -3 and then -4, -3 is reported. A lower given
        // result still wins, as -5 does, and a remembered 2 does not spoil a given 0.
        RecordThreadError(c.remembered - 1, "later");
        SetAdapterError(&call, c.given, std::string(200, 'm'));
        EXPECT_EQ(call.nReturn, c.reported);
        EXPECT_EQ(call.byCallerFlags, 0x55);
        // The first call has used up the remembered error, so now the given result is reported as
        // it is.
        SetAdapterError(&call, c.given, "again");
        EXPECT_EQ(call.nReturn, c.given);
    }
}

}  // namespace
}  // namespace weft::adapters
