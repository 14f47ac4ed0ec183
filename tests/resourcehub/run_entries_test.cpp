#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "host/blocks.h"
#include "host/bytes.h"
#include "host/files.h"
#include "host/texts.h"
#include "host/threads.h"
#include "resources/resourcehub.h"
#include "tests/host/scratch_folder.h"

namespace weft {
namespace {

using namespace std::chrono_literals;

/// Lines of the trace that tell of runs which wait for each other.
std::string told;

class RunEntries : public testing::Test {
  protected:
    RunEntries() : table(InitTable(nullptr, Hear)) { told.clear(); }
    static int32_t Hear(int32_t number, const char* text, int32_t, const char*, int32_t) {
        constexpr int32_t kWaiting = 4529;
        if (number == kWaiting) told.append(text).append("\n");
        return 1;
    }
    ~RunEntries() override { DestroyTable(table); }

    /// "r a" reads the file a, "w a" writes it.
    uint32_t Add(int32_t instance, const std::vector<std::string>& texts, uint8_t priority = 0,
                 const uint32_t* pending = nullptr) {
        std::vector<CARDINFO> cards = Cards(texts);
        return AddRunEntry(table, priority, cards.data(), static_cast<uint32_t>(cards.size()), nullptr, nullptr,
                           instance, pending, nullptr);
    }
    static std::vector<CARDINFO> Cards(const std::vector<std::string>& texts) {
        std::vector<CARDINFO> cards(texts.size());
        for (size_t i = 0; i < texts.size(); ++i) {
            cards[i].byFlag = texts[i][0] == 'r' ? CARD_INPUT : 0;
            CopyText(cards[i].szFileName, sizeof cards[i].szFileName, "/tmp/weft/" + texts[i].substr(2));
        }
        return cards;
    }
    void AwaitWaiting(uint32_t count) {
        std::array<char, 124> status = {};
        while (LoadLe32(status.data() + RM_STAT_WAITING_RUNS) != count) {
            Sleep(1ms);
            RMGetStats(table, status.data());
        }
    }

    RMTable* table;
};

TEST_F(RunEntries, WaitForEachOtherByPriority) {
    ASSERT_TRUE(table);
    const uint32_t holder = Add(1, {"r a"}), reader = Add(2, {"r a"});
    EXPECT_TRUE(holder && reader) << "readers run together";
    RemoveRunEntry(table, reader);
    std::string order;
    const auto write = [&](int32_t instance, uint8_t priority) {
        return std::jthread([&, instance, priority] {
            const uint32_t task = Add(instance, {"w a"}, priority);
            order += static_cast<char>('0' + instance);  // they write one after the other
            RemoveRunEntry(table, task);
        });
    };
    std::jthread low = write(3, 1);
    AwaitWaiting(1);
    std::jthread high = write(4, 2);
    AwaitWaiting(2);
    RemoveRunEntry(table, holder);
    low.join();
    high.join();
    EXPECT_EQ(order, "43");
}

TEST_F(RunEntries, NeverWaitInACircle) {
    const uint32_t left = Add(1, {"w a"}), right = Add(2, {"w b"});
    std::jthread waits([&] { RemoveRunEntry(table, Add(1, {"w b"})); });
    AwaitWaiting(1);
    EXPECT_EQ(Add(2, {"r a"}), 0u);
    EXPECT_STREQ(RMGetLastError(), "**ERROR: ARE: Abort (deadlock detected)");
    EXPECT_TRUE(told.starts_with("Deadlock detected (instance 00000002)\nTask ")) << told;
    EXPECT_NE(told.find("instance 00000001 waits for /tmp/weft/b of task "), std::string::npos) << told;
    RemoveRunEntry(table, right);
    waits.join();
    RemoveRunEntry(table, left);
}

TEST_F(RunEntries, AreShownWhileTheyWait) {
    const uint32_t holder = Add(1, {"w a"});
    std::jthread waits([&] { RemoveRunEntry(table, Add(2, {"r b", "r a"})); });
    AwaitWaiting(1);
    int32_t length = 0;
    const Block block = Block::Adopt(RMGetDetails(table, RM_DETAILS_WAITING_RUNS, 0, &length));
    RemoveRunEntry(table, holder);
    ASSERT_EQ(length, 16 + 300);
    const char* record = block.As<char>() + 16;
    const std::array<uint32_t, 6> kNumbers = {holder + 1, 2, 1, 0, 1, holder};
    for (size_t i = 0; i < kNumbers.size(); ++i) EXPECT_EQ(LoadBe32(record + 4 * i), kNumbers[i]) << i;
    EXPECT_EQ(record[24], 2) << "it is written";
    EXPECT_STREQ(record + 25, "FILE");
    EXPECT_STREQ(record + 36, "/tmp/weft/a");
}

TEST_F(RunEntries, TakeOverWhatIsPending) {
    std::vector<CARDINFO> cards = Cards({"r a"});
    const uint32_t pending = AddPendingEntry(table, 0, cards.data(), 1, 1), other = Add(2, {"w a"});
    EXPECT_TRUE(pending && other);
    RemoveRunEntry(table, other);
    EXPECT_NE(Add(1, {"r a"}, 0, &pending), 0u);
    EXPECT_EQ(Add(1, {"r a"}, 0, &pending), 0u) << "it is taken";
}

TEST_F(RunEntries, GiveUpWhenTheTableCloses) {
    Add(1, {"w a"});
    std::jthread waits([&] { EXPECT_EQ(Add(2, {"w a"}), 0u); });
    AwaitWaiting(1);
    DestroyTable(table);
}

/// Without a table there is no log, but whoever opens it hears why.
TEST(ResourceManager, SaysWhichSettingIsWrong) {
    const ScratchFolder folder;
    for (const auto& [setting, said] :
         {std::pair{"[Connections Manager]\nShareConnectionThreads=4\n",
                    "5508 **ERROR: ShareConnectionThreads setting"},
          {"[Resource Manager]\nStreamMaxMemLimit=-1\n", "5507 **ERROR: StreamMaxMem settings"}}) {
        WriteFileSafely(folder / "vrx.ini", setting);
        static std::string heard;
        heard.clear();
        EXPECT_EQ(InitTable((folder / "vrx.ini").c_str(),
                            [](int32_t number, const char* text, int32_t, const char*, int32_t) {
                                heard += std::to_string(number) + " " + text;
                                return 1;
                            }),
                  nullptr);
        EXPECT_EQ(heard.find(said), 0u) << heard;
    }
}

}  // namespace
}  // namespace weft
