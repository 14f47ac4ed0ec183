// A Launcher with one map, which changes in a table start: the map copies from a database to a database.
//
//     MapLauncher launcher(Path(""));
//     launcher.Start(Make(Query("new"), Table("done")));
//     ... launcher.Stop() ...

#pragma once

#include <gtest/gtest.h>

#include "formats/compiled_map_reader.h"
#include "formats/system_file.h"
#include "host/child_process.h"
#include "host/files.h"
#include "host/threads.h"

namespace weft::test {

// Writes a system file and settings into its folder and runs the launcher on them as a child
// process. Start describes a map's two database cards, StartSystem takes a system that is there
// already, and Stop or Kill ends what either has begun.
class MapLauncher {
  public:
    explicit MapLauncher(std::string folder) : folder_(std::move(folder)) {}

    /// Without changes to wait for, the map runs once.
    void Start(const std::string& file, bool waitsForChanges = true, const std::vector<WatchedCard>& further = {}) {
        const CompiledMap map(ReadBinaryFile(file).value());
        // The options of each card are read out of the compiled map, so the system repeats what
        // the map says. The map needs its input as the first card and its output as the second.
        const auto source = [&](size_t card) { return std::string(map.Text(Pool::Texts, map.Cards()[card].resource)); };
        WatchDefinition watch;
        watch.map = file;
        watch.component = "Main";
        watch.mostRuns = 1;  // each finds what is new since the last one
        watch.options.nWorkFileType = WORK_FILES_UNIQUE;
        watch.options.bDeleteWorkFiles = watch.options.bUseQMCforWork = 1;
        watch.options.wPageSizeInK = 64;
        watch.options.wPageCount = 8;
        // Only the input waits for changes, and only if asked to. The output rolls back and is
        // tried up to five times more.
        watch.cards = {
            {.isInput = true, .adapter = CARD_ADAPTER_DATABASE, .text = source(0), .triggers = waitsForChanges},
            {.adapter = CARD_ADAPTER_DATABASE, .text = source(1), .rollback = true, .retryCount = 5}};
        // Further cards stand behind the two above, whose places must stay as they are.
        watch.cards.insert(watch.cards.end(), further.begin(), further.end());
        if (!waitsForChanges) watch.schedule = {.isOn = true, .options = WatchSchedule::kOnlyOnce};
        const WatchedSystem system{"Orders", {watch}};
        ASSERT_FALSE(WriteFileSafely(folder_ + "orders.qsl", WriteSystemFile({&system, 1})));
        StartSystem("orders.qsl");
    }
    // The name is taken within the folder. The log names in the settings are those that Logs
    // reads.
    void StartSystem(const std::string& file) {
        const std::string settings = "[Launcher]\nLogInfo=1\nLogError=1\nDebugLog=" + folder_ +
                                     "trace.log\nLauncherLog=CSEWH=" + folder_ + "summary.txt\n";
        ASSERT_FALSE(WriteFileSafely(folder_ + "l.ini", std::string_view(settings)));
        launcher_.emplace(std::vector<std::string>{WEFT_LAUNCHER, "-N=" + folder_ + "l.ini", "-S0,0,0", folder_ + file},
                          ChildOptions{.sharesStreams = true});
        ASSERT_TRUE(*launcher_);
    }
    // Asks politely, and expects the launcher to end within 30 seconds with code 0; the logs tell
    // why when it does not.
    void Stop() {
        EXPECT_EQ(ChildProcess({"kill", "-TERM", std::to_string(launcher_->Id())}).Wait(), 0);
        EXPECT_EQ(launcher_->Wait({.time = std::chrono::seconds(30)}), 0) << Logs();
    }
    // The launcher cannot catch this signal and so leaves things as they are. It is waited for,
    // but no exit code is expected.
    void Kill() {
        EXPECT_EQ(ChildProcess({"kill", "-KILL", std::to_string(launcher_->Id())}).Wait(), 0);
        launcher_->Wait();
    }

    /// Whether a question gets this answer, sooner or later: tests run beside other work.
    template <class Ask>
    static bool Comes(const std::string& expected, Ask&& ask) {
        // Asks at once and then every tenth of a second for a minute. What is asked should be free
        // of side effects, as it may run hundreds of times.
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
        while (ask() != expected) {
            if (std::chrono::steady_clock::now() > end) return false;
            Sleep(std::chrono::milliseconds(100));
        }
        return true;
    }
    std::string Logs() const {
        std::string text;
        for (const char* name : {"trace.log", "db.log", "summary.txt"})
            text += ReadTextFile(folder_ + name).value_or("<none>\n");
        return text;
    }

  private:
    std::string folder_;  ///< with its separator
    // Empty until StartSystem, so Stop and Kill need a start before them.
    std::optional<ChildProcess> launcher_;
};

}  // namespace weft::test
