/*
 * Lets a process die of SIGSEGV in the middle of a run and checks the report that is left behind.
 * A lambda fills a run with an input and an output card, tells a RunFaultReport the steps of the
 * run and raises the signal, all in the child of a death test. The parent then reads the report
 * and the log, first with a home folder that exists, then with one that does not.
 */
#include "launcher/fault_text.h"

#include <gtest/gtest.h>
#include <signal.h>

#include "host/files.h"
#include "host/process.h"
#include "tests/host/scratch_folder.h"
#include "tests/launcher/status_fixture.h"

namespace weft::launcher {
namespace {

class CrashReport : public test::StatusFixture, public testing::Test {};

/// Where the system is installed, or beside the log where that cannot be written.
TEST_F(CrashReport, TellsWhatTheRunWasAt) {
    const ScratchFolder home, logs;
    const auto crash = [&](const std::string& homeFolder) {
        SetVariable("VRX_HOME", homeFolder);
        RunRecord run{.watch = watches[0].get(), .instance = 7, .cards = std::vector<CARDINFO>(2)};
        run.cards[0].byFlag = CARD_INPUT;
        CopyText(run.cards[0].szFileName, sizeof run.cards[0].szFileName, "/in/a");
        CopyText(run.cards[1].szFileName, sizeof run.cards[1].szFileName, "/out/a");
        RunFaultReport report(run, logs / "log.txt");
        report.IsAt(1);
        report.IsAt(2);
        report.Calls(EXIT_CALL_RUN, "RUN done");
        report.Enters({.nDepth = 1, .lpszMap = "/maps/done.qmc"});
        report.Leaves();
        // Ends the first RUN, which therefore must not show in the report.
        report.Calls(0, "");
        report.Calls(EXIT_CALL_RUN, "RUN b");
        report.Enters({.nDepth = 1, .lpszMap = "/maps/b.qmc"});
        report.Calls(EXIT_CALL_EXIT, "EXIT mine.so Entry");
        raise(SIGSEGV);
    };
    for (const ScratchFolder* folder : {&home, &logs}) {
        // Only the child process dies, and its change of VRX_HOME does not reach this one. In the
        // second turn the home folder does not exist, so the report goes beside the log.
        EXPECT_DEATH(crash(folder == &home ? home.Path() : home / "none"), "");
        const std::vector<std::string> files = ListFolder(folder->Path()).value();
        ASSERT_FALSE(files.empty());
        const std::string report = ReadTextFile(*folder / files[0]).value();
        EXPECT_TRUE(
            report.ends_with("Component: MakeA\nMap:       /maps/a.qmc\n"
                             "INACTIVE Input Card 1:   0 /in/a\nACTIVE-> Output Card 1:   0 /out/a\n"
                             "\nEXIT type: 3 (RUN b)\nCleanup: 0\n\nRUN map: /maps/b.qmc\n"
                             "\nRUN EXIT type: 1 (EXIT mine.so Entry)\nCleanup: 0\n"))
            << report;
        EXPECT_EQ(ReadTextFile(logs / "log.txt"),
                  "a.qmc has crashed in EXIT mine.so Entry: see " + (*folder / files[0]) + "\r\n");
        RemoveFile(logs / "log.txt");
    }
}

}  // namespace
}  // namespace weft::launcher
