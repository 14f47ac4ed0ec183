/* An adapter that answers with the command line of its card, or "-client" with what the map's client has set. */
#include <string.h>

#include "platform/platform.h"

/* What a test may set: the adapters are still needed and cannot go. */
WEFT_EXPORT int adaptersAreInUse;
/* Goes up in CreateAdapter and down in DestroyAdapter, so it is back at 0 once the adapters that
   were created are gone. A refused destroy leaves it as it was. */
WEFT_EXPORT int adapterCount;

/* The command line picks the answer: "-fail" returns an error before anything is written,
   "-client" swaps in a text from the map, and other text is written as it stands. */
static int Get(QPIOBJ* adapter, QPIOBJ* connection) {
    const char* command;
    QPIOBJ* output;
    (void)connection;
    qpiPropertyGetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, &command, NULL);
    qpiAdaptGetOutputStreamObject(adapter, &output);
    if (strcmp(command, "-fail") == 0) return QPI_FILE_READ_FAILED;
    if (strcmp(command, "-client") == 0) {
        QPIOBJ *card, *map;
        /* The adapter has no direct way to the map here: it goes from adapter to card and from
           card to map. */
        qpiAdaptGetCardObject(adapter, &card);
        qpiCardGetMapObject(card, &map);
        qpiPropertyGetText(map, QPI_MAP_RUN_TIME_APPLICATION, 0, &command, NULL);
    }
    /* Writes the characters without the closing 0, so "abc" gives 3 bytes. A negative result
       counts as failure; otherwise the answer says that this was all the data. */
    return qpiStreamWrite(output, command, (int)strlen(command)) < 0 ? QPI_FUNCTION_FAILED : QPI_ALL_DATA;
}

/* Here the command line is the name of the file that receives the input stream, and the result of
   writing it is passed on as it is. */
static int Put(QPIOBJ* adapter, QPIOBJ* connection) {
    QPIOBJ* input;
    const char* fileName;
    (void)connection;
    qpiAdaptGetInputStreamObject(adapter, &input);
    qpiPropertyGetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, &fileName, NULL);
    return qpiStreamToFile(input, fileName, 0);
}

/* Stores nothing: the answer is no, not what happens to lie there. */
static int CompareWatches(QPIOBJ* adapter, QPIOBJ* other, int* same) {
    (void)adapter, (void)other, (void)same;
    return QPI_FUNCTION_FAILED;
}

/* Two cards share a resource when their command lines are equal character by character: "a.txt"
   and "./a.txt" count as different. */
static int CompareResources(QPIOBJ* adapter, QPIOBJ* other, int* same) {
    const char *command, *otherCommand;
    qpiPropertyGetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, &command, NULL);
    qpiPropertyGetText(other, QPI_ADAPT_COMMAND_LINE, 0, &otherCommand, NULL);
    *same = strcmp(command, otherCommand) == 0;
    return 0;
}

/* Refuses each connection, although Connect below accepts each one, so the two answers can be told
   apart. */
static int ValidateConnection(QPIOBJ* adapter, QPIOBJ* connection) {
    (void)adapter, (void)connection;
    return QPI_CONNECTION_FAILED;
}

/* Operations not named here are null. The table is static because its address is handed over for
   each adapter and must outlive CreateAdapter. */
static const QPI_ADAPTER_VTABLE operations = {.size = QPI_ADAPTER_VTABLE_LAYOUT,
                                              .CompareWatches = CompareWatches,
                                              .CompareResources = CompareResources,
                                              .Get = Get,
                                              .Put = Put,
                                              .ValidateConnection = ValidateConnection};

static int CreateAdapter(QPIOBJ** adapter, QPIOBJ* card) {
    ++adapterCount;
    return qpiAdapterCreate(adapter, card, &operations);
}

static int DestroyAdapter(QPIOBJ* adapter) {
    /* Refuses before anything changes: the adapter still exists and is still counted, so the call
       can be repeated once the flag is cleared. */
    if (adaptersAreInUse) return QPI_ILLEGAL_CALL;
    --adapterCount;
    return qpiObjectDestroy(adapter);
}

static int Connect(QPIOBJ* connection, QPIOBJ* adapter) {
    (void)connection, (void)adapter;
    return 0;
}
static int CreateConnection(QPIOBJ** connection) {
    /* Static for the same reason as the adapter's table: the address is passed on and must stay
       valid after the return. */
    static const QPI_CONNECTION_VTABLE operations = {.size = QPI_CONNECTION_VTABLE_LAYOUT, .Connect = Connect};
    return qpiConnectionCreate(connection, &operations);
}

/* Ties the functions above together for the platform. Connections are not counted, so they go
   straight to qpiObjectDestroy, while adapters take the way through DestroyAdapter. */
WEFT_EXPORT QPI_ADAPTER_CONFIG answeringadapter_config = {.size = QPI_ADAPTER_CONFIG_LAYOUT,
                                                          .CreateAdapterInstance = CreateAdapter,
                                                          .DestroyAdapterInstance = DestroyAdapter,
                                                          .CreateConnectionInstance = CreateConnection,
                                                          .DestroyConnectionInstance = qpiObjectDestroy};
