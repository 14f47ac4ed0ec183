#include "launcher/settings.h"

#include <gtest/gtest.h>

#include "host/files.h"
#include "launcher/summary_log.h"
#include "tests/host/scratch_folder.h"

namespace weft::launcher {
namespace {

TEST(Settings, TheCommandLineHasTheLastWord) {
    ScratchFolder folder;
    const std::string file = folder / "l.ini";
    ASSERT_FALSE(
        WriteFileSafely(file, std::string_view("[Launcher]\nMaxThreads=7\nTriggerTime=999\nInitPendingIdleMS=-5\n"
                                               "DebugLog=/trace\nLauncherLog=ce\nRunMapCacheMaxNum=-1\n"
                                               "WatchMaxThreads=0\nDisableMaxThreads=1\n"
                                               "[FileAdapter]\nJournaling=/journal\n")));
    const Settings plain({"-N=" + file});
    EXPECT_TRUE(plain.hasFile);
    EXPECT_EQ(plain.mostRuns, 7u);
    EXPECT_EQ(plain.mostRunsOfWatch, 7u);
    EXPECT_FALSE(plain.growsWithWatches);
    EXPECT_EQ(plain.triggerTime, 999u);
    EXPECT_EQ(plain.idle.count(), 10'000);
    EXPECT_EQ(plain.traceFile, "/trace");
    EXPECT_EQ(plain.cachedMaps, std::nullopt);
    EXPECT_EQ(plain.journalFolder, "/journal");
    EXPECT_EQ(plain.ports.control, 2224);

    const Settings told(
        {"-n=" + file, "-S5000,,77", "-T999", "-Mx", "-D12=/other trace", "-Lw=/log", "/a b.qsl", "-X", "-G"});
    EXPECT_EQ(told.ports.status, 5000);
    EXPECT_EQ(told.ports.monitor, 0);
    EXPECT_EQ(told.ports.control, 77);
    EXPECT_EQ(told.triggerTime, 60u);
    EXPECT_EQ(told.mostRuns, 7u);
    EXPECT_EQ(told.traceFile, "/other trace");
    EXPECT_EQ(told.summaries, (std::vector<std::string>{"ce", "w=/log"}));

    ASSERT_FALSE(WriteFileSafely(folder / "new.ini", std::string_view("[Launcher]\nLoadMapEveryTime=1\n")));
    EXPECT_EQ(Settings({"-N=" + folder / "new.ini"}).cachedMaps, std::nullopt) << "maps that rules call are new, too";
    ASSERT_EQ(told.systemFiles.size(), 2u);
    EXPECT_EQ(told.systemFiles[0], "/a b.qsl");
    EXPECT_TRUE(told.sharesTable);

    EXPECT_FALSE(Settings({"-N=" + folder / "missing"}).hasFile);
    EXPECT_EQ(Settings({"-M0"}).mostRuns, 1u) << "or nothing would ever run";
}

TEST(Settings, APathAloneIsAWholeSummaryLog) {
    ScratchFolder folder;
    const std::string file = folder / "log.txt";
    SummaryLog({file}).NotStarted({});
    EXPECT_NE(ReadTextFile(file).value_or("").find("could not start"), std::string::npos);
}

}  // namespace
}  // namespace weft::launcher
