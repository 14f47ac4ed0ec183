#include "tests/resourcehub/adapter_bench.h"

namespace weft::test {
namespace {

using GetAndPut = AdapterBench;

TEST_F(GetAndPut, MoveDataAndFollowTheOutcome) {
    Open();
    WriteFileSafely(folder / "in", "orders");
    for (const uint16_t adapter : {kObjectAdapter, kOldAdapter}) {
        for (const int outcome : {0, 12}) {
            SCOPED_TRACE(adapter * 100 + outcome);
            const std::string target = "out" + std::to_string(adapter) + std::to_string(outcome);
            const std::vector<QPIOBJ*> cards = MakeMap(
                {{adapter, true, "-read " + (folder / "in")}, {adapter, false, "-write " + (folder / target)}}, 7);
            ASSERT_EQ(cards.size(), 2u);
            uint8_t flags = RM_CALL_DATA;
            EXPECT_EQ(Get(cards[0], flags), RM_ALL_DATA) << RMGetLastError();
            EXPECT_EQ(flags, RM_TRANSACTION_OPEN | RM_NO_MORE_DATA);
            EXPECT_EQ(Received(cards[0]), "orders");

            Send(cards[1], "invoices");
            flags = RM_CALL_DATA;
            EXPECT_EQ(Put(cards[1], flags), 0) << RMGetLastError();
            EXPECT_EQ(flags, RM_TRANSACTION_OPEN);
            EXPECT_EQ(Content(target), "(none)") << "before the outcome is known";

            SetOutcome(cards[1], outcome);
            for (QPIOBJ* card : cards) {
                flags = RM_CALL_END;
                EXPECT_EQ(card == cards[0] ? Get(card, flags) : Put(card, flags), 0);
                EXPECT_EQ(flags, 0);
            }
            EXPECT_EQ(Content(target), outcome ? "(none)" : "invoices");
            flags = RM_CALL_END;
            EXPECT_EQ(Put(cards[1], flags), QPI_ILLEGAL_CALL) << "nothing is open any more";
        }
    }
}

}  // namespace
}  // namespace weft::test
