#include "formats/watched_cards.h"

#include <gtest/gtest.h>

#include <cstring>

#include "host/texts.h"

namespace weft {
namespace {

CARDINFO Card(uint8_t flags, uint16_t adapter, std::string_view text) {
    CARDINFO card{.wIOType = adapter, .byFlag = flags, .bIntegralMode = 1, .wMapSuccessAction = 1, .wScope = 1};
    CopyText(card.szFileName, sizeof card.szFileName, text);
    return card;
}

/// Through a system file, into the cards of a map that was built since.
std::vector<CARDINFO> Deployed(const std::vector<CARDINFO>& cards, std::vector<CARDINFO> builtSince) {
    const WatchedSystem system{"Sales", {WatchOfMap("/maps/Report.qmc", cards, {})}};
    std::vector<WatchedSystem> read;
    EXPECT_EQ(ReadSystemFile(WriteSystemFile({&system, 1}), read), SystemFileFault::None);
    for (size_t i = 0; i < cards.size(); ++i) EXPECT_TRUE(Apply(read.at(0).watches.at(0).cards.at(i), builtSince[i]));
    return builtSince;
}

TEST(WatchedCards, ComeBackFromASystemFileAsTheyWere) {
    CARDINFO input = Card(CARD_INPUT | CARD_REUSE_WORK_FILE, CARD_ADAPTER_FILE, "in/*.xml");
    input.bIntegralMode = 0;
    input.bSourceEvent = input.bBackupSwitch = input.bAppendBackup = input.bRollBackOnFailure = 1;
    input.bRetrySwitch = input.bUniqueBackup = 1;
    input.wMapSuccessAction = 2;
    input.wScope = 4;
    input.wRetryAttempts = 5;
    input.wRetryInterval = 10;
    input.dwFetchUnit = 7;
    input.byDocVer = 3;
    CopyText(input.szBackupFile, sizeof input.szBackupFile, "old/");
    CopyText(input.szMetaDataLocation, sizeof input.szMetaDataLocation, "order.xsd");
    CARDINFO output = Card(CARD_APPEND_TO_TARGET, CARD_ADAPTER_FILE, "out.txt");
    output.wMapSuccessAction = 8;
    output.bMapDirectory = output.bBackupAlways = output.bIgnoreAdapterWarnings = 1;
    const std::vector<CARDINFO> cards{input, output};
    const std::vector<CARDINFO> now = Deployed(cards, {Card(CARD_INPUT, 0, "a"), Card(0, 0, "b")});
    for (size_t i = 0; i < cards.size(); ++i) EXPECT_EQ(std::memcmp(&now[i], &cards[i], sizeof(CARDINFO)), 0) << i;
}

TEST(WatchedCards, HaveTheNumberThatTheirDatabaseHasInTheMap) {
    const CARDINFO built = Card(CARD_INPUT, CARD_ADAPTER_DATABASE, "0008");
    const struct {
        const char *inFile, *ofRun;
    } kCases[] = {{"", "0008"}, {"0005", "0008"}, {"-TRACE", "0008 -TRACE"}, {"0005 -TRACE", "0008 -TRACE"}};
    for (const auto& [inFile, ofRun] : kCases) {
        CARDINFO card = built;
        EXPECT_TRUE(Apply({.isInput = true, .adapter = CARD_ADAPTER_DATABASE, .text = inFile}, card));
        EXPECT_STREQ(card.szFileName, ofRun);
    }
    EXPECT_EQ(WatchedCardOf(built).text, "");
    CARDINFO wasFile = Card(CARD_INPUT, CARD_ADAPTER_FILE, "orders.txt");
    EXPECT_TRUE(Apply({.isInput = true, .adapter = CARD_ADAPTER_DATABASE, .text = "-SOURCE shop"}, wasFile));
    EXPECT_STREQ(wasFile.szFileName, "-SOURCE shop");
}

}  // namespace
}  // namespace weft
