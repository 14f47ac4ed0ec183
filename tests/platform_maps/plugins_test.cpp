// Adapters and encoders, with small plug-ins.

#include <gtest/gtest.h>

#include "host/files.h"
#include "host/libraries.h"
#include "host/process.h"
#include "platform/adapters.h"
#include "platform/encoders.h"
#include "platform/maps.h"
#include "platform/messages.h"
#include "resources/resourcehub.h"
#include "tests/host/scratch_folder.h"

namespace weft::test {
namespace {

// The type number under which the tests ask for the small adapter. ChangeWithTheirCard uses the
// next number, 151, as a type that cannot be loaded.
constexpr int kAdapter = 150;

/// Where the adapters of users are looked for.
const bool kHasHome = [] {
    // Runs while globals are initialised, so the variable is in place before the first test opens
    // a resource manager.
    SetVariable("VRX_HOME", PLUGINS);
    return true;
}();

// Joins text and function of the stored error, as in "File read failed in CQpiUserAdapter::Get". A
// call that succeeds does not clear that error, so this tells the last one recorded, not
// necessarily that of the last call.
std::string LastError() {
    const char *text, *function;
    qpiGetLastError(&text, &function, nullptr);
    return std::string(text) + " in " + function;
}

/// Cards of a map whose adapters answer with their command.
class Plugins : public testing::Test {
  protected:
    // The resource manager is opened before the map, whose adapters need it; PluginsThatAreMissing
    // shows the failure without one.
    Plugins() {
        table = InitTable(nullptr, nullptr);
        // Card 1 reads with the command "-cmd in". Card 2 has no command and ignores warnings,
        // which AnswerAndFail reads back as 0.
        const CARDINFO cards[] = {{.wCard = 1, .wIOType = kAdapter, .byFlag = CARD_INPUT, .szFileName = "-cmd in"},
                                  {.wCard = 2, .wIOType = kAdapter, .bIgnoreAdapterWarnings = 1}};
        const EXEOPTS options{};
        map = std::make_unique<CQpiMap>("map", &options, cards, 2, nullptr, nullptr);
        input = map->GetInputCardObject(1);
        output = map->GetOutputCardObject(1);
        // Static, so that the table outlives this constructor for as long as the connection may
        // refer to it. All its entries are null, which is why AnswerAndFail expects disconnecting
        // to be an illegal call.
        static const QPI_CONNECTION_VTABLE operations{};
        EXPECT_EQ(qpiConnectionCreate(&connection, &operations), 0);
    }
    // The map goes first, since its cards end their adapters with it; only then can the plug-in's
    // count be 0. The connection and the table, which adapters may still use, follow after that.
    ~Plugins() override {
        map = nullptr;
        EXPECT_EQ(Variable("adapterCount"), 0);
        qpiObjectDestroy(connection);
        DestroyTable(table);
    }
    // Opens the library at the first call and keeps it for the rest of the process, so its
    // variables carry their values from one test to the next. The result refers to the plug-in's
    // own integer, so tests can set it as well as read it; the name must be one that the library
    // exports.
    static int& Variable(const std::string& name) {
        static Library manager(PLUGINS "libansweringadapter.so");
        return *static_cast<int*>(manager.Find(name));
    }
    QPIOBJ* AdapterOf(CQpiCard* card) {
        // Called only for its effect: the library is open before the card asks for its adapter.
        Variable("adapterCount");
        QPIOBJ* adapter = nullptr;
        EXPECT_EQ(qpiCardGetAdapterObject(card, &adapter), 0) << LastError();
        return adapter;
    }

    // The cards belong to the map, so both card pointers below are dead once a test sets this to
    // null.
    std::unique_ptr<CQpiMap> map;
    CQpiCard *input, *output;
    QPIOBJ* connection = nullptr;
    RMTable* table = nullptr;
};

// A plain TEST without the fixture, because the point is that no resource manager is open.
TEST(PluginsThatAreMissing, AreTold) {
    CQpiCard card;
    QPIOBJ* adapter = nullptr;
    card.OverrideAdapter(nullptr, kAdapter);
    EXPECT_EQ(qpiCardGetAdapterObject(&card, &adapter), QPI_ILLEGAL_CALL) << "the resource manager is not open";
    EXPECT_EQ(LastError(), "Illegal function call in CQpiCard::_EnsureAdapterLoaded");
    EXPECT_EQ(qpiEncoderFreeData("none", nullptr), QPI_LIBRARY_LOAD_FAILED);
    char text[100] = "";
    unsigned size = sizeof text;
    // The encoder cannot be loaded, yet the lookup succeeds: -8 is a code with a general text,
    // which needs no encoder.
    EXPECT_EQ(qpiEncoderErrorLookup("none", -8, text, &size), 0);
    EXPECT_STREQ(text, "Null argument");
}

TEST_F(Plugins, MoveDataThroughStreams) {
    const ScratchFolder folder;
    QPIOBJ *source = AdapterOf(input), *target = AdapterOf(output), *stream = nullptr;
    // The adapter answers with its command, and "-cmd in" has the 7 bytes that are expected below.
    EXPECT_EQ(qpiAdaptGet(source, connection), QPI_ALL_DATA);
    EXPECT_EQ(qpiPropertyGetObject(source, QPI_ADAPT_OUTPUT_STREAM, 0, &stream), 0);
    int size = 0;
    EXPECT_EQ(qpiStreamGetSize(stream, &size), 0);
    EXPECT_EQ(size, 7);

    EXPECT_EQ(qpiAdaptGetInputStreamObject(target, &stream), 0);
    EXPECT_EQ(qpiStreamWrite(stream, "out", 3), 0);
    // The adapter writes to the file that its command names. The length 0 does not cut the path:
    // the card below holds it whole, which also shows that the property changes the card itself.
    EXPECT_EQ(qpiPropertySetText(target, QPI_ADAPT_COMMAND_LINE, 0, (folder / "file").c_str(), 0), 0);
    EXPECT_EQ(qpiAdaptPut(target, connection), 0);
    EXPECT_EQ(ReadTextFile(folder / "file"), "out");
    EXPECT_EQ(output->GetCardInfo().szFileName, folder / "file");
}

TEST_F(Plugins, AnswerAndFail) {
    QPIOBJ *adapter = AdapterOf(input), *other = AdapterOf(output), *card = nullptr;
    // Starts as neither 0 nor 1, so a comparison that writes no answer would be noticed.
    int flag = 9;
    // Plants an error that is easy to recognise. The refused connection below records none of its
    // own, so this one must still be there two calls later.
    qpiSetLastError(-1, "nothing", nullptr, 0);
    EXPECT_EQ(qpiAdaptValidateConnection(adapter, connection), QPI_CONNECTION_FAILED);
    EXPECT_EQ(qpiAdaptCompareWatches(adapter, other, &flag), 0);
    EXPECT_EQ(flag, 0);
    EXPECT_EQ(LastError(), "Unknown error code in nothing");
    EXPECT_EQ(qpiAdaptCompareResources(adapter, adapter, &flag), 0);
    EXPECT_EQ(flag, 1);
    // The arguments are swapped: a connection in the adapter's place is told apart by its kind and
    // refused.
    EXPECT_EQ(qpiAdaptGet(connection, adapter), QPI_INVALID_OBJECT);
    EXPECT_EQ(qpiAdaptListen(adapter, connection), QPI_ILLEGAL_CALL);
    EXPECT_EQ(qpiConnectionDisconnect(connection), QPI_ILLEGAL_CALL);
    // This command makes the plug-in fail in its next Get. The error is then recorded under the
    // name of the wrapping class.
    EXPECT_EQ(qpiPropertySetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, "-fail", 0), 0);
    EXPECT_EQ(qpiAdaptGet(adapter, connection), QPI_FILE_READ_FAILED);
    EXPECT_EQ(LastError(), "File read failed in CQpiUserAdapter::Get");

    EXPECT_EQ(qpiAdaptGetCardObject(adapter, &card), 0);
    EXPECT_EQ(card, input);
    // Only the first entry names the tuple; the others are bare braces that take its type.
    for (const auto& [object, id, value] : {std::tuple(adapter, QPI_ADAPT_CONTEXT, 14),
                                            {other, QPI_ADAPT_CONTEXT, 16},
                                            {adapter, QPI_ADAPT_TYPE, kAdapter},
                                            {other, QPI_ADAPT_WARNINGS, 0}}) {
        EXPECT_EQ(qpiPropertyGetInteger(object, id, 0, &flag), 0);
        EXPECT_EQ(flag, value);
    }
    void* handler = nullptr;
    // The address of the variable serves as a handler that nothing else can equal. The second
    // argument is the one handed back, not the instance in the first.
    static_cast<CQpiAdapter*>(adapter)->SetExtDataHandlerInstance(&flag, &handler);
    EXPECT_EQ(qpiAdaptGetExternalDataHandler(adapter, &handler), 0);
    EXPECT_EQ(handler, &handler);
    EXPECT_EQ(qpiAdapterCreate(&adapter, connection, nullptr), QPI_INVALID_OBJECT);
}

TEST_F(Plugins, ChangeWithTheirCard) {
    QPIOBJ* adapter = AdapterOf(input);
    int type = 0;
    // The type is the one the card already has, so the adapter object stays and pointers to it
    // remain good.
    EXPECT_EQ(qpiCardOverrideAdapter(input, nullptr, kAdapter), 0);
    EXPECT_EQ(input->GetAdapter(), adapter);
    EXPECT_EQ(qpiCardOverrideAdapter(input, "no such adapter", 0), QPI_INVALID_ARGUMENT);
    EXPECT_EQ(qpiCardOverrideAdapter(input, "FILE", 0), 0);
    EXPECT_EQ(qpiCardGetAdapterType(input, &type), 0);
    EXPECT_EQ(type, CARD_ADAPTER_FILE);
    // Changing to another type ended the adapter of the plug-in at once, without waiting for the
    // map.
    EXPECT_EQ(Variable("adapterCount"), 0);
    // A type number is accepted unseen. The library is looked for only when the adapter object is
    // asked for, so the failure shows in the next call.
    EXPECT_EQ(qpiCardOverrideAdapter(input, nullptr, kAdapter + 1), 0);
    EXPECT_EQ(qpiCardGetAdapterObject(input, &adapter), QPI_LIBRARY_LOAD_FAILED) << "what the resource manager said";
}

/// An adapter that a connection still uses outlives its card and keeps its settings.
TEST_F(Plugins, OutliveTheirCardWhileInUse) {
    QPIOBJ *first = AdapterOf(input), *card = nullptr;
    // While this is 1, a change of type lets go of an adapter but does not end it.
    Variable("adaptersAreInUse") = 1;
    EXPECT_EQ(qpiCardOverrideAdapter(input, "FILE", 0), 0);
    EXPECT_EQ(qpiCardOverrideAdapter(input, nullptr, kAdapter), 0);
    QPIOBJ* second = AdapterOf(input);
    // The first adapter still lives, so its address cannot have been given to the second; equal
    // pointers would mean that the card took the old one back.
    EXPECT_NE(first, second);
    map = nullptr;
    // Set back because the library stays loaded and later tests would inherit the value.
    Variable("adaptersAreInUse") = 0;
    for (QPIOBJ* adapter : {first, second}) {
        const char* command = nullptr;
        int value = 0;
        EXPECT_EQ(qpiPropertyGetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, &command, nullptr), 0);
        EXPECT_STREQ(command, "-cmd in");
        EXPECT_EQ(qpiPropertyGetInteger(adapter, QPI_ADAPT_ON_FAILURE, 0, &value), 0);
        EXPECT_EQ(value, 2);
        // The card went with the map, and the adapter must say so instead of handing out a dead
        // pointer.
        EXPECT_EQ(qpiAdaptGetCardObject(adapter, &card), QPI_NO_PARENT);
        QPIOBJ* messages = nullptr;
        EXPECT_EQ(qpiPropertyGetObject(adapter, QPI_ADAPT_MESSAGES, 0, &messages), 0);
        if (messages) qpiMsgCollDestroy(messages);
        EXPECT_EQ(qpiObjectDestroy(adapter), 0);
        // Lowered by hand, once for each of the two adapters, so that the fixture's destructor
        // finds 0.
        --Variable("adapterCount");
    }
}

TEST_F(Plugins, EncodeData) {
    void* result = nullptr;
    int length = 0;
    // 5 is the encoder's own return value, passed through: it says that the command "x" reached
    // it. The 6 below comes from its Free in the same way.
    EXPECT_EQ(qpiEncoderExecute("reverse", "abc", 3, "x", &result, &length), 5);
    EXPECT_EQ(std::string(static_cast<char*>(result), static_cast<size_t>(length)), "cba");
    EXPECT_EQ(qpiEncoderFreeData("reverse", result), 6);
    EXPECT_EQ(qpiEncoderExecute("family", "abc", 3, "x", &result, &length), 1);
    EXPECT_STREQ(static_cast<char*>(result), "family");
    // 1 means that the pointer from the call before came back as the very name that the family was
    // given.
    EXPECT_EQ(qpiEncoderFreeData("family", result), 1);
    for (const char* name : {"none", "unknown"})
        EXPECT_EQ(qpiEncoderExecute(name, "abc", 3, "x", &result, &length), QPI_LIBRARY_LOAD_FAILED);

    // The size counts the closing zero. "seven" needs 6, so a size of 5 leaves "seve" and is
    // raised to 6, while a size of 9 is enough and stays 9. The codes -8 and -9 get general texts
    // where an encoder has none: "silent" lacks the function, "reverse" answers NULL, "family"
    // declines and "none" does not exist.
    const struct {
        const char* encoder;
        int code;
        unsigned size;
        int result;
        const char* text;
        unsigned newSize;
    } cases[] = {{"reverse", 7, 9, 0, "seven", 9},
                 {"reverse", 7, 5, QPI_TEXT_CUT, "seve", 6},
                 {"reverse", 7, 1, QPI_TEXT_CUT, "", 6},
                 {"silent", -8, 99, 0, "Null argument", 99},
                 {"reverse", -8, 99, 0, "Null argument", 99},
                 {"family", 7, 99, 0, "family 7", 99},
                 {"family", -9, 99, 0, "Invalid argument", 99},
                 {"none", -9, 99, 0, "Invalid argument", 99}};
    for (const auto& c : cases) {
        char text[100] = "";
        unsigned size = c.size;
        EXPECT_EQ(qpiEncoderErrorLookup(c.encoder, c.code, text, &size), c.result) << c.encoder << " " << c.code;
        EXPECT_STREQ(text, c.text);
        EXPECT_EQ(size, c.newSize);
    }
    unsigned size = 9;
    // The missing buffer is noticed before the encoder is loaded; with a buffer the same call
    // fails at the loading.
    EXPECT_EQ(qpiEncoderErrorLookup("unknown", 1, nullptr, &size), QPI_NULL_ARGUMENT);
    char text[9];
    EXPECT_EQ(qpiEncoderErrorLookup("unknown", 1, text, &size), QPI_LIBRARY_LOAD_FAILED);
}

// A part cannot be ended through its own handle: the stream belongs to the adapter, the card to
// its map.
TEST_F(Plugins, EndWithWhatTheyArePartOf) {
    QPIOBJ *stream = nullptr, *cardAlone = nullptr, *itsMap = nullptr;
    EXPECT_EQ(qpiAdaptGetInputStreamObject(AdapterOf(input), &stream), 0);
    EXPECT_EQ(qpiStreamDestroy(stream), QPI_ILLEGAL_CALL);
    EXPECT_EQ(qpiObjectDestroy(input), QPI_ILLEGAL_CALL);
    // A card made alone still has a map, but here the card is the owner: unloading that map is
    // refused, and destroying the card ends both.
    EXPECT_EQ(qpiCardCreate(&cardAlone), 0);
    EXPECT_EQ(qpiCardGetMapObject(cardAlone, &itsMap), 0);
    EXPECT_EQ(qpiMapUnload(itsMap), QPI_ILLEGAL_CALL);
    EXPECT_EQ(qpiObjectDestroy(cardAlone), 0);
}

// ------------------------------------------------------------------------------------------------------------ Messages

int freed = 0;
// Adds the number that the message carries, so the sum tells which messages ended: 1 for the
// first, 11 once the second has gone too. The numbers must live longer than their messages.
void CountFreed(const void* user) {
    freed += *static_cast<const int*>(user);
}

TEST(Messages, BelongToTheirCollection) {
    const int kOne = 1, kTen = 10;
    freed = 0;
    QPIOBJ *messages = nullptr, *message = nullptr;
    // Starts from -1, an answer that no check here expects, so a getter that writes nothing is
    // noticed.
    const auto number = [&](int (*get)(QPIOBJ*, int*)) {
        int value = -1;
        EXPECT_EQ(get(messages, &value), 0);
        return value;
    };
    ASSERT_EQ(qpiMsgCollCreate(&messages), 0);
    EXPECT_EQ(number(qpiMsgCollIsEnd), 1);
    // Data keeps zeros inside its 3 bytes, but the identifier ends at its first zero: 4 bytes of
    // "id\0x" are read back as "id".
    EXPECT_EQ(qpiMsgCollNewMsg(messages, "a\0b", 3, "id\0x", 4, &kOne, CountFreed), 0);
    // Only 3 letters are taken, so "second" becomes "sec".
    EXPECT_EQ(qpiMsgCreateEx(&message, nullptr, 0, "second", 3, &kTen, CountFreed), 0);
    EXPECT_EQ(qpiMsgCollNewMsgFromHandle(messages, message), 0);
    EXPECT_EQ(number(qpiMsgCollIsEnd), 1) << "until it is rewound";
    // The collection now owns the message. It can be neither added twice nor destroyed from
    // outside, as it would otherwise be freed twice.
    EXPECT_EQ(qpiMsgCollNewMsgFromHandle(messages, message), QPI_ILLEGAL_CALL);
    EXPECT_EQ(qpiMsgDestroy(message), QPI_ILLEGAL_CALL);

    const void *data = nullptr, *user = nullptr;
    const char* identifier = nullptr;
    unsigned size = 0, length = 0;
    EXPECT_EQ(qpiMsgCollGotoFirst(messages), 0);
    EXPECT_EQ(qpiMsgCollGetNext(messages, &data, &size, &identifier, &length, &user, nullptr), 0);
    EXPECT_EQ(std::string(static_cast<const char*>(data), size), std::string("a\0b", 3));
    EXPECT_EQ(std::string(identifier, length), "id");
    EXPECT_EQ(user, &kOne);
    EXPECT_EQ(qpiMsgCollGetNextHandle(messages, &message), 0);
    EXPECT_EQ(qpiMsgGetData(message, nullptr, nullptr, &identifier, nullptr, nullptr, nullptr), 0);
    EXPECT_STREQ(identifier, "sec");
    EXPECT_EQ(number(qpiMsgCollGetIndex), 2);
    EXPECT_EQ(qpiMsgCollGetNextHandle(messages, &message), QPI_NULL_ARGUMENT);

    EXPECT_EQ(qpiMsgCollGotoFirst(messages), 0);
    // Taking a message out hands it to the caller without ending it: the count of freed messages
    // stays 0 until qpiMsgDestroy.
    EXPECT_EQ(qpiMsgCollDelete(messages, 0, &message), 0);
    EXPECT_EQ(number(qpiMsgCollGetCount), 1);
    EXPECT_EQ(number(qpiMsgCollGetIndex), 1);
    EXPECT_EQ(number(qpiMsgCollIsEnd), 0);
    EXPECT_EQ(freed, 0);
    EXPECT_EQ(qpiMsgDestroy(message), 0);
    EXPECT_EQ(freed, 1);
    // Ends the message that is left, so 10 is added to the 1 from before.
    EXPECT_EQ(qpiMsgCollEmpty(messages), 0);
    EXPECT_EQ(freed, 11);
    EXPECT_EQ(qpiMsgCollDelete(messages, 0, &message), QPI_NULL_ARGUMENT);
    EXPECT_EQ(qpiMsgCollDestroy(messages), 0);
}

TEST_F(Plugins, ListenTogether) {
    QPIOBJ *adapters = nullptr, *adapter = nullptr;
    int value = 0;
    ASSERT_EQ(qpiAdaptCollCreate(&adapters), 0);
    EXPECT_EQ(qpiAdaptCollAddAdapt(adapters, AdapterOf(input)), 0);
    EXPECT_EQ(qpiAdaptCollAddAdapt(adapters, AdapterOf(output)), 0);
    // A card is no adapter and is refused, so the count further down is 2, not 3.
    EXPECT_EQ(qpiAdaptCollAddAdapt(adapters, input), QPI_INVALID_OBJECT);
    EXPECT_EQ(qpiAdaptCollGotoFirst(adapters), 0);
    EXPECT_EQ(qpiAdaptCollGetNext(adapters, &adapter), 0);
    EXPECT_EQ(adapter, AdapterOf(input));
    EXPECT_EQ(qpiAdaptCollGetNext(adapters, &adapter), 0);
    EXPECT_EQ(qpiAdaptCollIsEnd(adapters, &value), 0);
    EXPECT_EQ(value, 1);
    EXPECT_EQ(qpiAdaptCollGetNext(adapters, &adapter), QPI_NULL_ARGUMENT);
    EXPECT_EQ(qpiAdaptCollGetCount(adapters, &value), 0);
    EXPECT_EQ(value, 2);
    // The collection only refers to its adapters. They stay with their cards, and the fixture's
    // destructor ends them later.
    EXPECT_EQ(qpiAdaptCollDestroy(adapters), 0);
}

}  // namespace
}  // namespace weft::test
