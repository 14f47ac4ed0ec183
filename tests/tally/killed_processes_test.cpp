// Processes that die while they change the shared table.

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <thread>

#include "host/clock.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/threads.h"
#include "resources/tally/layout.h"
#include "resources/tally/tally.h"
#include "tests/tally/count_entries.h"

namespace weft {
namespace {

using namespace std::chrono_literals;

// Every card gets the same flags: CARD_INPUT enters a reader of the files, 0 a writer. The result
// is the entry's number, or negative when the run was not entered.
int32_t Add(TallyTable* table, int32_t instance, const std::vector<std::string>& files, uint8_t flags) {
    std::vector<CARDINFO> cards(files.size());
    for (size_t i = 0; i < files.size(); ++i) {
        CopyText(cards[i].szFileName, sizeof cards[i].szFileName, "/tmp/weft-" + files[i]);
        cards[i].byFlag = flags;
    }
    return RMAddRunEntry(table, 1, cards.data(), static_cast<uint32_t>(cards.size()), nullptr, nullptr, instance,
                         ProcessId(), 0, 0, nullptr, nullptr);
}

/// Does a victim's work so often, each time in a new process that is killed in the end, while this process goes on
/// using the table; then looks whether the dead have left anything.
void KillWhileOthersGoOn(int times, const std::function<void(int)>& work, const std::function<void(int, pid_t)>& end) {
    // The killer is forked before this process has the table and its threads.
    int orders[2];
    // The killer blocks in its read until this process has opened the table and written one byte,
    // so no victim starts before the table is in use here.
    ASSERT_EQ(pipe(orders), 0);
    const pid_t killer = fork();
    if (killer == 0) {
        char start;
        (void)!read(orders[0], &start, 1);
        int killed = 0;
        for (int i = 0; i < times; ++i) {
            const pid_t victim = fork();
            if (victim == 0) {
                work(i);
                // Leaves without the exit handlers and buffered output that fork copied from the
                // parent.
                _exit(0);
            }
            end(i, victim);
            int status = 0;
            waitpid(victim, &status, 0);
            // Death by SIGKILL is what counts. A victim that gets to the end of its work exits
            // with 0, is not counted, and makes the killer's own status 1.
            killed += WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL;
        }
        _exit(killed == times ? 0 : 1);
    }
    TallyTable* table = RMInit(nullptr, nullptr, 0, 1, 0);
    ASSERT_TRUE(table);
    ASSERT_EQ(write(orders[1], "s", 1), 1);
    std::atomic<int> runs = 0;
    std::jthread user([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            // Each round is a new instance that writes "common". An entry or a lock that a dead
            // process left on that file would hold this call up.
            const int32_t entry = Add(table, ++runs, {"common"}, 0);
            EXPECT_GE(entry, 0);
            EXPECT_EQ(RMRemoveRunEntry(table, entry, ProcessId()), 1);
            std::this_thread::sleep_for(50us);  // room for the others
        }
    });
    int status = -1;
    waitpid(killer, &status, 0);
    EXPECT_EQ(status, 0) << "all were killed";
    // 100 more runs must get through after the last death; if the table stayed blocked, this loop
    // would not end.
    const int before = runs;
    while (runs < before + 100) Sleep(1ms);
    user.request_stop();
    user.join();

    // Starts at 1 so that the loop is entered. What the dead left may go with a delay, so the
    // table is dumped every 10 ms until no entry belongs to a process without a start time, for 60
    // seconds at most.
    int entries = 1;
    uint32_t keepers = 0;
    for (const int64_t start = SteadyNanoseconds(); entries && SteadyNanoseconds() - start < 60 * kNanosecondsPerSecond;
         Sleep(10ms)) {
        TallyDump dump = {.copy = &dump};
        ASSERT_EQ(RMDumpTable(table, &dump, 1), 1);
        entries = CountEntries(dump, [](uint32_t process) { return !ProcessStart(process); });
        keepers = static_cast<const tally::Header*>(dump.header)->keepers;
        RMFreeTableDump(&dump);
    }
    EXPECT_EQ(entries, 0) << "nothing is left of the dead";
    // With 1000 victims fewer than 100 keepers may remain; if the dead still counted, there would
    // be about 1000.
    EXPECT_LT(keepers, static_cast<uint32_t>(times) / 10) << "only living processes count, such as other tests'";
    RMDestroy(table, ProcessId());
}

TEST(KilledProcesses, HoldingTheLockOfAHalfChangedTable) {
    // The third file is known already: this is told in the middle of the change.
    const TraceCallback killsItself = [](int32_t number, const char*, int32_t, const char*, int32_t) -> int32_t {
        constexpr int32_t kKnownAlready = 2310;
        return number == kKnownAlready ? kill(getpid(), SIGKILL) : 0;
    };
    // The victim kills itself from the trace callback, so the end function has nothing to do. If
    // the message never came, the victim would exit with 0 and the test would fail.
    KillWhileOthersGoOn(
        1000,
        [&](int i) {
            TallyTable* table = RMInit(nullptr, killsItself, 1, 1, 0);
            const std::string own = std::to_string(i);
            Add(table, i, {own, "a", own}, CARD_INPUT);
        },
        [](int, pid_t) {});
}

TEST(KilledProcesses, AtAnyMoment) {
    KillWhileOthersGoOn(
        300,
        [](int i) {
            TallyTable* table = RMInit(nullptr, nullptr, 1, 1, 0);
            // The unsigned seed wraps around, and the loop ends only by the kill. For i = 1 the
            // second seed is 1103527590, which gives instance 50814, file "6" and flags 0.
            for (uint32_t seed = static_cast<uint32_t>(i);; seed = seed * 1103515245 + 12345) {
                const int32_t entry = Add(table, static_cast<int32_t>(seed >> 8 & 0xFFFF),
                                          {"common", std::to_string(seed >> 16 & 63), "own" + std::to_string(seed)},
                                          static_cast<uint8_t>(seed >> 20 & 1));
                RMRemoveRunEntry(table, entry, ProcessId());
            }
        },
        [](int i, pid_t victim) {
            // Delays run from 200 to 6199 microseconds: i = 0 waits 200, i = 1 waits 200 + 1919 =
            // 2119. 7919 and 6000 have no common factor, so the 300 delays all differ.
            usleep(useconds_t(200 + i * 7919 % 6000));  // some die while they open it
            kill(victim, SIGKILL);
        });
}

}  // namespace
}  // namespace weft
