/*
 * Checks which runs may hold a file together, which must wait, and which are refused at once. The
 * fixture opens a table for each test, and its tests run twice, with a table of their own and with
 * the shared one. A run that has to wait blocks inside Add, so it gets a thread of its own; the
 * test polls the table's count of waiting runs before it goes on, and then removes the entry that
 * stands in the way. Joining the thread proves that the waiting run was woken.
 */
#include "resources/tally/tally.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "host/bytes.h"
#include "host/files.h"
#include "host/process.h"
#include "host/threads.h"
#include "tests/host/scratch_folder.h"
#include "tests/tally/count_entries.h"

namespace weft {
namespace {

using namespace std::chrono_literals;

/// A run's cards as a text: "r a" reads the file a, "w a" writes it, "x a" reads and deletes it, "u a" changes it.
std::vector<CARDINFO> Cards(const std::string& folder, const std::vector<std::string>& texts) {
    std::vector<CARDINFO> cards(texts.size());
    for (size_t i = 0; i < texts.size(); ++i) {
        // The kind is the first character and the name starts at the third, so a text needs its
        // kind and the space; substr would throw on a shorter one.
        const char kind = texts[i][0];
        cards[i].byFlag = static_cast<uint8_t>(kind == 'w'   ? 0
                                               : kind == 'u' ? CARD_INPUT | CARD_ALSO_WRITTEN
                                                             : CARD_INPUT);
        // Reading and deleting differs from plain reading in this action alone: both have the
        // flags CARD_INPUT.
        cards[i].wMapSuccessAction = kind == 'x' ? 2 : 1;
        CopyText(cards[i].szFileName, sizeof cards[i].szFileName, JoinPath(folder, texts[i].substr(2)));
    }
    return cards;
}

class Tally : public testing::TestWithParam<bool> {
  protected:
    // The parameter chooses the table: false for one of its own, true for the shared one.
    Tally() : table(RMInit(nullptr, nullptr, 0, GetParam(), 1)) {}
    ~Tally() override { RMDestroy(table, ProcessId()); }

    // Blocks while another run holds one of the files in a way that does not go together with this
    // one. Calls with the same instance count as parts of one run, so tests that want strangers
    // must use different numbers.
    int32_t Add(int32_t instance, const std::vector<std::string>& texts, const int32_t* pending = nullptr) {
        const std::vector<CARDINFO> cards = Cards(folder.Path(), texts);
        return RMAddRunEntry(table, 1, cards.data(), static_cast<uint32_t>(cards.size()), nullptr, nullptr, instance,
                             ProcessId(), 0, 0, pending, nullptr);
    }
    int32_t Remove(int32_t entry) { return RMRemoveRunEntry(table, entry, ProcessId()); }
    // Reads a little-endian number out of the 124 status bytes, so the offset may be 120 at most.
    // The tests use 44, the runs that wait now, and 116, which goes up when a circle of waiting
    // runs is refused.
    uint32_t Stat(size_t at) {
        std::array<char, 124> status = {};
        RM_RMGetStats(table, status.data());
        return LoadLe32(status.data() + at);
    }
    // Waits for exactly this count, without a time limit. Once it returns, the other thread is
    // known to be blocked in the table, and the next step meets a run that really waits.
    void AwaitWaiting(uint32_t count) {
        while (Stat(44) != count) Sleep(1ms);
    }

    ScratchFolder folder;
    TallyTable* table;
};

INSTANTIATE_TEST_SUITE_P(OwnAndShared, Tally, testing::Bool());

TEST_P(Tally, ReadersRunTogetherAndWritersAlone) {
    ASSERT_TRUE(table);
    const int32_t first = Add(1, {"r a"}), second = Add(2, {"r a", "w b"});
    EXPECT_GE(first, 0);
    EXPECT_GE(second, 0);
    std::atomic<int> written = 0;
    const auto writes = [&](int32_t instance) {
        return std::jthread([&, instance] {
            const int32_t entry = Add(instance, {"w a"});
            EXPECT_GE(entry, 0);
            ++written;
            EXPECT_EQ(Remove(entry), 1);
        });
    };
    std::jthread writer = writes(3);
    // The writer must be in the queue before the reader starts, or the reader could rightly join
    // the readers that already hold the file.
    AwaitWaiting(1);
    EXPECT_EQ(Remove(first), 1);
    std::jthread reader([&] {
        const int32_t entry = Add(4, {"r a"});
        EXPECT_EQ(written, 1) << "no later reader passes a writer that waits";
        Remove(entry);
    });
    // Now the writer and the late reader both wait, although the one entry left on "a" is a
    // reader's and would go together with the late one.
    AwaitWaiting(2);
    EXPECT_EQ(written, 0);
    EXPECT_EQ(Remove(second), 1);
    writer.join();
    reader.join();
    EXPECT_EQ(Remove(second), 0) << "it is gone";
}

TEST_P(Tally, ARunAndItsChildrenNeverWaitForThemselves) {
    const int32_t parent = Add(1, {"r a", "w a", "r b", "x c"});
    EXPECT_GE(parent, 0) << "source and target may be one file";
    EXPECT_EQ(Add(1, {"r b", "r c"}), TALLY_NOTHING_TRACKED) << "the parent has them already";
    // The parent only reads "b". Waiting for it would never end, since the parent stays until its
    // children are done, so the call fails at once.
    EXPECT_EQ(Add(1, {"w b"}), TALLY_FAILED);
    const int32_t child = Add(1, {"w d"});
    EXPECT_EQ(Remove(child), 1);
    // Needs "a", which the parent writes, and so waits until the parent is removed; the child's
    // end before did not free it.
    std::jthread other([&] { Remove(Add(2, {"r b", "w a"})); });
    AwaitWaiting(1);
    EXPECT_EQ(Remove(parent), 1) << "the child took only its own along";
    other.join();

    // Each holds what the other's child wants.
    const int32_t left = Add(1, {"w a"}), right = Add(2, {"w b"});
    std::jthread waits([&] { Remove(Add(1, {"w b"})); });
    AwaitWaiting(1);
    const uint32_t refused = Stat(116);
    // Instance 1 holds "a" and its child waits for "b"; instance 2 holds "b" and now its child
    // wants "a". That closes the circle, so this request is refused and counted instead of
    // waiting.
    EXPECT_EQ(Add(2, {"w a"}), TALLY_FAILED);
    EXPECT_EQ(Stat(116), refused + 1);
    Remove(right);
    waits.join();
    Remove(left);
}

TEST_P(Tally, PendingEntriesPassToTheirRun) {
    const std::string file = folder / "a";
    const int32_t pending = RMAddPendingEntry(table, 0, 0, file.c_str(), 0, 0, ProcessId());
    ASSERT_GE(pending, 0);
    const int32_t other = Add(1, {"w a"});
    EXPECT_GE(other, 0) << "it disturbs nobody";
    Remove(other);
    // The run takes the pending entry over, so removing it by its own number finds nothing
    // afterwards.
    const int32_t run = Add(2, {"r a"}, &pending);
    EXPECT_EQ(RMRemovePendingEntry(table, pending, ProcessId()), 0) << "the run has it";
    EXPECT_EQ(Remove(run), 1);
    // The value for nothing tracked is accepted as an entry to remove, and counts as success.
    EXPECT_EQ(RMRemovePendingEntry(table, TALLY_NOTHING_TRACKED, ProcessId()), 1);
}

TEST_P(Tally, EachFileIsFoundAmongMany) {
    if (GetParam()) GTEST_SKIP() << "runs of other tests may wait in a shared table";
    constexpr int kFiles = 60;
    std::vector<int32_t> runs;
    // 7 and 60 have no common factor: all files, in a mixed order, each beside one that differs by case only.
    for (int i = 0; i < kFiles; ++i) {
        // i = 1 enters 7, and i = 9 enters 63 % 60 = 3.
        const std::string number = std::to_string(i * 7 % kFiles);
        runs.push_back(Add(i, {"w f" + number, "w F" + number}));
    }
    EXPECT_EQ(Stat(44), 0u) << "no two are the same";
    for (int i = 0; i < kFiles; ++i) {
        // Instances start at 60, so that none is taken for a child of the runs 0 to 59, which hold
        // the files.
        std::thread next(
            [&, i] { Remove(Add(kFiles + i, {"r " + std::string(i % 2 ? "f" : "F") + std::to_string(i)})); });
        AwaitWaiting(1);
        // For i = 2 this is run 86 % 60 = 26, which wrote number 26 * 7 % 60 = 2, the one the
        // thread waits for. If the wrong run were freed, the join below would hang.
        Remove(runs[static_cast<size_t>(i * 43 % kFiles)]);  // 43 * 7 is 1 more than a multiple of 60
        next.join();
    }
}

TEST_P(Tally, DetailsNameWhatIsWaitedFor) {
    const int32_t holder = Add(7, {"w a"});
    std::jthread waits([&] { Remove(Add(8, {"r b", "x a"})); });
    AwaitWaiting(1);
    int32_t length = 0;
    const char* block = static_cast<char*>(RM_RMGetDetails(table, ProcessId(), 8, 0, &length, 0));
    ASSERT_TRUE(block);
    // A head of 16 bytes and one record of 300: the waiting run names two files, but "b" is free
    // and is not listed.
    EXPECT_EQ(length, 16 + 300);
    EXPECT_EQ(LoadBe32(block + 8), 1u);
    // Numbers in this block are big-endian, unlike those of the status. The record tells the
    // waiting instance, 8, and then the one that holds the file, 7.
    EXPECT_EQ(LoadBe32(block + 16 + 4), 8u);
    EXPECT_EQ(LoadBe32(block + 16 + 20), 7u);
    EXPECT_EQ(block[16 + 24], 23);
    EXPECT_STREQ(block + 16 + 36, (folder / "a").c_str());
    RM_RMFreeDetails(const_cast<char*>(block));
    Remove(holder);
}

TEST_P(Tally, AFullTableMovesWhileOthersWait) {
    const auto size = [&] {
        TallyDump dump = {.copy = &dump};
        EXPECT_EQ(RMDumpTable(table, &dump, 1), 1);
        EXPECT_STREQ(dump.marker, "RESMGR_was_here");
        // The size is copied out first, because the header belongs to the dump and goes with it.
        const uint32_t bytes = static_cast<const tally::Header*>(dump.header)->size;
        RMFreeTableDump(&dump);
        return bytes;
    };
    const int32_t holder = Add(1, {"w a"});
    // This run waits through all the growing and moving below, and must still be found and woken
    // when the holder goes.
    std::jthread waits([&] { Remove(Add(2, {"r a"})); });
    AwaitWaiting(1);
    const uint32_t before = size();
    // Long names fill the megabyte first. A shared table may be that of another test, and larger.
    std::vector<int32_t> entries;
    const std::string longName(2000, 'n');
    // The number stands before the long part, so the names already differ at their start.
    for (int i = 0; i < 500; ++i) entries.push_back(Add(3 + i, {"w " + std::to_string(i) + longName}));
    EXPECT_EQ(std::count_if(entries.begin(), entries.end(), [](int32_t entry) { return entry < 0; }), 0);
    const uint32_t filled = size();
    EXPECT_TRUE(GetParam() || filled > before);
    // Makes the table grow once more even where nothing asks for it, so the size must pass the one
    // just measured.
    EXPECT_EQ(RMForceTableRealloc(table), 1);
    EXPECT_GT(size(), filled);
    for (const int32_t entry : entries) EXPECT_EQ(Remove(entry), 1);
    Remove(holder);
    waits.join();
    TallyDump dump = {.copy = &dump};
    ASSERT_EQ(RMDumpTable(table, &dump, 1), 1);
    EXPECT_EQ(CountEntries(dump, [](uint32_t process) { return process == ProcessId(); }), 0) << "all was given back";
    RMFreeTableDump(&dump);
}

TEST_P(Tally, ItsEndLetsWaitingRunsFail) {
    Add(1, {"w a"});
    std::jthread waits([&] { EXPECT_EQ(Add(2, {"r a"}), TALLY_FAILED); });
    AwaitWaiting(1);
    // The waiting run is not left blocked: its Add returns with a failure, without which the join
    // would hang. Later calls fail too.
    RMDestroy(table, ProcessId());
    waits.join();
    EXPECT_EQ(Add(3, {"r a"}), TALLY_FAILED);
}

/// Names in shared memory follow from process numbers: whoever guesses them must not keep others from working.
TEST(SharedTally, PassesOverNamesThatOthersTook) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    constexpr uid_t kNobody = 65534;
    constexpr int64_t kGuardBit = 0x4000000, kTableBit = 0x2000000;
    std::vector<std::string> taken;
    // For process 4321 the guard number is 67108864 + 4321 = 67113185. The loops take that name
    // and the 299 after it, then the first three table names under the next guard number,
    // 67113485.
    const int64_t guard = ProcessId() | kGuardBit, table = ProcessId() | kTableBit;
    for (int64_t i = 0; i < 300; ++i) taken.push_back(FormatTemplate("/dev/shm/weft-tally-%d", guard + i));
    for (int64_t i = 0; i < 3; ++i)
        taken.push_back(FormatTemplate("/dev/shm/weft-tally-%d-%d", guard + 300, table + i));
    for (const std::string& path : taken) {
        ASSERT_TRUE(File(path, FileMode::CreateNew).Write("x"));
        ASSERT_EQ(chown(path.c_str(), kNobody, kNobody), 0);
    }
    // Opening twice must lead to one table in spite of the taken names: the entry is added through
    // the first and looked for in a dump of the second.
    TallyTable* tables[2];
    for (TallyTable*& tally : tables) {
        tally = RMInit(nullptr, nullptr, 0, 1, 1);
        ASSERT_TRUE(tally);
    }
    const std::vector<CARDINFO> cards = Cards("/tmp", {"r shared"});
    const int32_t entry =
        RMAddRunEntry(tables[0], 1, cards.data(), 1, nullptr, nullptr, 1, ProcessId(), 0, 0, nullptr, nullptr);
    EXPECT_GE(entry, 0);
    TallyDump dump = {.copy = &dump};
    ASSERT_EQ(RMDumpTable(tables[1], &dump, 1), 1);
    EXPECT_EQ(CountEntries(dump, [](uint32_t process) { return process == ProcessId(); }), 1) << "it is the same table";
    RMFreeTableDump(&dump);
    EXPECT_EQ(RMRemoveRunEntry(tables[0], entry, ProcessId()), 1);
    for (TallyTable* tally : tables) RMDestroy(tally, ProcessId());
    for (const std::string& path : taken) RemoveExactly(path);
}

}  // namespace
}  // namespace weft
