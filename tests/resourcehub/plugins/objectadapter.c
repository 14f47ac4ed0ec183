/* A test adapter with objects of its own. What it puts is written when its transaction is committed. */
#include "platform/platform.h"
#include "tests/resourcehub/plugins/plugin_log.h"

enum { kPending = 1000, kPosition = 1001, kPrivateCount = 2, kServer = 1000 };

static const char* CommandOf(QPIOBJ* adapter) {
    const char* command = "";
    qpiPropertyGetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, &command, NULL);
    return command;
}

static int Get(QPIOBJ* adapter, QPIOBJ* connection) {
    (void)connection;
    const char* command = CommandOf(adapter);
    Log("Get %s", command);
    const int failure = FailureOf(command);
    if (failure) return failure;
    int position = 0, size = 0, mode = 1;
    QPIOBJ *stream = NULL, *card = NULL;
    qpiAdaptGetCardObject(adapter, &card);
    qpiPropertyGetInteger(card, QPI_CARD_MODE, 0, &mode);
    qpiPropertyGetInteger(adapter, kPosition, 0, &position);
    long at = position;
    char* data = ReadData(command, mode == 0, &at, &size);
    if (!data) return QPI_FILE_OPEN_FAILED;
    qpiAdaptGetOutputStreamObject(adapter, &stream);
    qpiStreamWrite(stream, data, size);
    free(data);
    if (mode == 0) qpiPropertySetInteger(adapter, kPosition, 0, (int)at);
    return mode == 0 && size ? QPI_SUCCESS : QPI_ALL_DATA;
}

static int Put(QPIOBJ* adapter, QPIOBJ* connection) {
    (void)connection;
    QPIOBJ* stream = NULL;
    int size = 0, count = 0, begun = 0;
    Log("Put %s", CommandOf(adapter));
    const int failure = FailureOf(CommandOf(adapter));
    if (failure) return failure;
    /* Several bursts may be put before the commit. */
    void* held = NULL;
    qpiPropertyGetBinary(adapter, kPending, 0, &held, &begun);
    qpiAdaptGetInputStreamObject(adapter, &stream);
    qpiStreamGetSize(stream, &size);
    char* all = malloc((size_t)(begun + size) + 1);
    if (begun) memcpy(all, held, (size_t)begun);
    qpiStreamRead(stream, all + begun, size, &count);
    qpiPropertySetBinary(adapter, kPending, 0, all, begun + count);
    free(all);
    return QPI_SUCCESS;
}

static int BeginTransaction(QPIOBJ* adapter, QPIOBJ* connection) {
    (void)adapter, (void)connection;
    Log("BeginTransaction");
    return QPI_SUCCESS;
}

static int EndTransaction(QPIOBJ* adapter, QPIOBJ* connection, int action) {
    (void)connection;
    Log("EndTransaction %s", action ? "rollback" : "commit");
    void* data = NULL;
    int size = 0, result = QPI_SUCCESS;
    qpiPropertyGetBinary(adapter, kPending, 0, &data, &size);
    if (size && !action) result = AppendData(CommandOf(adapter), data, (size_t)size);
    qpiPropertySetBinary(adapter, kPending, 0, "", 0);
    return result;
}

static int ValidateProperties(QPIOBJ* adapter) {
    Log("ValidateProperties %s", CommandOf(adapter));
    return QPI_SUCCESS;
}

static int CompareConnection(QPIOBJ* adapter, QPIOBJ* connection, int* usable) {
    char server[OPTION_SIZE];
    const char* own = "";
    GetOption(CommandOf(adapter), "server", server);
    qpiPropertyGetText(connection, kServer, 0, &own, NULL);
    *usable = strcmp(own, server) == 0;
    Log("CompareConnection %d", *usable);
    return QPI_SUCCESS;
}

static int Connect(QPIOBJ* connection, QPIOBJ* adapter) {
    char server[OPTION_SIZE];
    GetOption(CommandOf(adapter), "server", server);
    Log("Connect %s", server);
    if (strcmp(server, "none") == 0) return QPI_CONNECTION_FAILED;
    return qpiPropertySetText(connection, kServer, 0, server, 0);
}

static int Disconnect(QPIOBJ* connection) {
    (void)connection;
    Log("Disconnect");
    return QPI_SUCCESS;
}

static const QPI_ADAPTER_VTABLE operations = {.size = QPI_ADAPTER_VTABLE_LAYOUT,
                                              .Get = Get,
                                              .Put = Put,
                                              .BeginTransaction = BeginTransaction,
                                              .EndTransaction = EndTransaction,
                                              .ValidateProperties = ValidateProperties,
                                              .CompareConnection = CompareConnection};
static const QPI_CONNECTION_VTABLE connectionOperations = {QPI_CONNECTION_VTABLE_LAYOUT, Connect, Disconnect};

static int InitializeLibrary(void) {
    Log("InitializeLibrary");
    return QPI_SUCCESS;
}
static int DestroyLibrary(void) {
    Log("DestroyLibrary");
    return QPI_SUCCESS;
}
static int CreateAdapter(QPIOBJ** adapter, QPIOBJ* card) {
    static const int types[kPrivateCount] = {QPI_BINARY, QPI_INTEGER};
    const int result = qpiAdapterCreate(adapter, card, &operations);
    return result < 0 ? result : qpiObjectNewPropColl(*adapter, kPending, kPrivateCount, types);
}
static int CreateConnection(QPIOBJ** connection) {
    static const int type = QPI_TEXT;
    const int result = qpiConnectionCreate(connection, &connectionOperations);
    return result < 0 ? result : qpiObjectNewPropColl(*connection, kServer, 1, &type);
}

WEFT_EXPORT QPI_ADAPTER_CONFIG objectadapter_config = {.size = QPI_ADAPTER_CONFIG_LAYOUT,
                                                       .InitializeLibrary = InitializeLibrary,
                                                       .DestroyLibrary = DestroyLibrary,
                                                       .CreateAdapterInstance = CreateAdapter,
                                                       .DestroyAdapterInstance = qpiObjectDestroy,
                                                       .CreateConnectionInstance = CreateConnection,
                                                       .DestroyConnectionInstance = qpiObjectDestroy,
                                                       .TransMode = 27,
                                                       .BurstType = 28};
