// Adapters and encoders written in Java, as the resource manager and the platform API use them; see classes/desk.

#include <gtest/gtest.h>

#include "host/blocks.h"
#include "host/process.h"
#include "java/calls/java_machine.h"
#include "java/platformjni/adapters.h"
#include "platform/platform.h"

namespace weft::test {
namespace {

constexpr int kDesk = 197;  // of adapters.ini in the home folder of the cases
// Set while globals are initialised, so before main and before a case can start anything that
// looks for the home folder.
[[maybe_unused]] const bool hasHome = (SetVariable("VRX_HOME", WEFT_CASES_HOME), true);

// Taking the log also empties it: the texts compared below hold just the lines since the call
// before. A new call between two of them changes what the next one sees.
std::string TakeLog() {
    const JavaEntry entry = EnterJava();
    JavaFrame java(entry.env, entry.findClass);
    return java.CallStatic<std::string>(java.Class("shop/desk/MAdapterImpl"), "takeLog", "()Ljava/lang/String;");
}

TEST(JavaAdapters, TellTheirSettings) {
    QPI_ADAPTER_CONFIG *desk = nullptr, *shelf = nullptr, *none = nullptr;
    ASSERT_EQ(platformjniGetConfig("shop/desk", &desk), 0);
    ASSERT_EQ(platformjniGetConfig("shop/shelf", &shelf), 0);
    EXPECT_EQ(desk->size, static_cast<unsigned>(QPI_ADAPTER_CONFIG_LAYOUT));
    EXPECT_STREQ(desk->CommandMask, "-desk %");
    EXPECT_STREQ(shelf->CommandMask, "%");
    EXPECT_EQ(desk->TransMode, 25);
    EXPECT_EQ(desk->BurstType, 28);
    EXPECT_EQ(desk->CombinedListen, &qjpiCombinedListen);
    EXPECT_EQ(shelf->CombinedListen, nullptr);
    // A failed call leaves the pointer as it was, here null. A config that was handed out belongs
    // to the caller, who gives it back with BlockFree.
    EXPECT_EQ(platformjniGetConfig("shop/absent", &none), -305);
    EXPECT_EQ(platformjniGetConfig(nullptr, &none), QPI_NULL_ARGUMENT);
    EXPECT_EQ(none, nullptr);
    BlockFree(desk);
    BlockFree(shelf);
}

TEST(JavaAdapters, DoWhatTheyAreAskedFor) {
    QPIOBJ *card = nullptr, *adapter = nullptr, *connection = nullptr, *messages = nullptr, *all = nullptr;
    ASSERT_EQ(qpiCardCreate(&card), 0);
    // The kind of adapter comes from the card, so the override must precede the creation; the log
    // repeats the number as "made for 197".
    ASSERT_EQ(qpiCardOverrideAdapter(card, nullptr, kDesk), 0);
    ASSERT_EQ(qjpiCreateAdapterInstance(&adapter, card), 0);
    ASSERT_EQ(qjpiCreateConnectionInstance(&connection), 0);
    // Disconnecting before any connect succeeds without a line in the log, whereas the second
    // connect reaches Java again and is logged.
    EXPECT_EQ(qpiConnectionDisconnect(connection), 0);
    EXPECT_EQ(qpiConnectionConnect(connection, adapter), 0);
    EXPECT_EQ(qpiConnectionConnect(connection, adapter), 0);
    EXPECT_EQ(TakeLog(), "made for 197\nconnect true\nconnect true\n");

    int answer = -1;
    EXPECT_EQ(qpiAdaptCompareWatches(adapter, adapter, &answer), 0);
    EXPECT_EQ(answer, 1);
    EXPECT_EQ(qpiAdaptCompareResources(adapter, adapter, &answer), -305);
    EXPECT_EQ(qpiAdaptGet(adapter, connection), QPI_NOT_SUPPORTED);
    EXPECT_EQ(qpiAdaptPut(adapter, connection), QPI_MAP_RUN_FAILED);
    EXPECT_EQ(qpiAdaptBeginTransaction(adapter, connection), -305);
    EXPECT_EQ(qpiAdaptEndTransaction(adapter, connection, 1), 0);
    EXPECT_EQ(qpiAdaptValidateProperties(adapter), 0);
    EXPECT_EQ(qpiAdaptValidateConnection(adapter, connection), 0);
    // The Java side tells apart the object that is handed along: null is "nothing", the adapter
    // "itself" and the card "other".
    EXPECT_EQ(qpiObjectOnNotify(adapter, 2, 7, nullptr), 0);
    EXPECT_EQ(qpiObjectOnNotify(adapter, 3, 8, adapter), 0);
    EXPECT_EQ(qpiObjectOnNotify(adapter, 4, 9, card), 0);
    EXPECT_EQ(TakeLog(), "validate\nhears 2 7 nothing\nhears 3 8 itself\nhears 4 9 other\n");

    ASSERT_EQ(qpiMsgCollCreate(&messages), 0);
    EXPECT_EQ(qpiPropertySetObject(adapter, QPI_ADAPT_MESSAGES, 0, messages), 0);
    EXPECT_EQ(qpiAdaptListen(adapter, connection), 0);
    ASSERT_EQ(qpiAdaptCollCreate(&all), 0);
    EXPECT_EQ(qpiAdaptCollAddAdapt(all, adapter), 0);
    EXPECT_EQ(qjpiCombinedListen(all, connection), 2);
    // Swapped arguments are refused by their kind; the log below holds one "listen for" line, from
    // the call in the right order.
    EXPECT_EQ(qjpiCombinedListen(connection, all), QPI_INVALID_OBJECT);
    EXPECT_EQ(TakeLog(), "message 3Käse1true\n0<>1\nlisten for 1: 197\n");

    // The wrong kind of object is refused and stays alive, so the adapter can still be destroyed
    // by its own function two lines on.
    EXPECT_EQ(qjpiDestroyConnectionInstance(adapter), QPI_INVALID_OBJECT);
    EXPECT_EQ(qjpiDestroyConnectionInstance(connection), 0);
    EXPECT_EQ(qjpiDestroyAdapterInstance(adapter), 0);
    EXPECT_EQ(TakeLog(), "connection hears 9\nhears 9 0 nothing\n");
    qpiAdaptCollDestroy(all);
    qpiMsgCollDestroy(messages);
    qpiObjectDestroy(card);
}

TEST(JavaAdapters, MayRefuseToBeMade) {
    QPIOBJ *card = nullptr, *adapter = nullptr;
    ASSERT_EQ(qpiCardCreate(&card), 0);
    ASSERT_EQ(qpiCardOverrideAdapter(card, nullptr, kDesk), 0);
    ASSERT_EQ(qpiPropertySetText(card, QPI_CARD_NAME, 0, "broken", 0), 0);
    EXPECT_EQ(qjpiCreateAdapterInstance(&adapter, card), -305);
    const JavaEntry entry = EnterJava();
    JavaFrame java(entry.env, entry.findClass);
    EXPECT_EQ(java.CallStatic<jint>(java.Class("shop/desk/MAdapterImpl"), "askBroken", "()I"), QPI_ILLEGAL_CALL);
    // Empties the log, which would otherwise carry this case's lines into the next reading.
    TakeLog();
    qpiObjectDestroy(card);
}

TEST(JavaEncoders, TransformBytes) {
    void* result = nullptr;
    int length = 0;
    // The length counts bytes: "Käse" has 5, as its ä takes two. The result is given back through
    // qpiEncoderFreeData under the name of the same encoder.
    ASSERT_EQ(qpiEncoderExecute("DESK", "Käse", 5, "<😀>", &result, &length), 0);
    EXPECT_EQ(std::string_view(static_cast<const char*>(result), static_cast<size_t>(length)), "<😀>Käse");
    EXPECT_EQ(qpiEncoderFreeData("DESK", result), 0);
    ASSERT_EQ(qpiEncoderExecute("DESK", nullptr, 0, "", &result, &length), 0);
    EXPECT_EQ(length, 0);
    EXPECT_EQ(qpiEncoderFreeData("DESK", result), 0);
    EXPECT_EQ(qpiEncoderExecute("DESK", "x", 1, nullptr, &result, &length), 1234);
    EXPECT_EQ(qpiEncoderExecute("SHELF", "x", 1, "", &result, &length), -305);  // has no encoder

    const struct {
        int code;
        const char* text;
    } cases[] = {
        {1234, "A text is needed"}, {-302, "Failed to create JVM"}, {QPI_TYPE_MISMATCH, "Property type mismatch"}};
    for (const auto& [code, text] : cases) {
        char buffer[100] = "";
        unsigned size = sizeof buffer;
        EXPECT_EQ(qpiEncoderErrorLookup("DESK", code, buffer, &size), 0);
        EXPECT_STREQ(buffer, text);
    }
    // The size goes in as the room and comes back as the need. Five bytes hold "A te" and the
    // closing zero; the whole text has 16 characters and needs 17.
    char small[5] = "";
    unsigned size = sizeof small;
    EXPECT_EQ(qjpiEncoderErrorLookup("DESK", 1234, small, &size), QPI_TEXT_CUT);
    EXPECT_STREQ(small, "A te");
    EXPECT_EQ(size, 17u);
}

}  // namespace
}  // namespace weft::test
