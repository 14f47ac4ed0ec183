/* A test adapter that listens: each line that is added to the file of "-queue FILE" is a message. Watches with the same
 * "-with NAME" listen through one connection. A Get gives all of them, or, with "-single", one;
 * with "-lines", each with its line end. With "-deaf" a listen never ends. */
#include <pthread.h>
#include <time.h>
#include <unistd.h>

#include "platform/platform.h"
#include "tests/resourcehub/plugins/plugin_log.h"

enum { kAdded = 1000 }; /* bytes of the queue that were messages already */
static pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;
static pthread_cond_t changed = PTHREAD_COND_INITIALIZER;
static int stops; /* counts, so that a listener sees one that came while it worked */

static const char* CommandOf(QPIOBJ* adapter) {
    const char* command = "";
    qpiPropertyGetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, &command, NULL);
    return command;
}

static int AddMessages(QPIOBJ* adapter) {
    char path[OPTION_SIZE], line[OPTION_SIZE];
    int position = 0, count = 0;
    QPIOBJ* messages = NULL;
    qpiPropertyGetInteger(adapter, kAdded, 0, &position);
    qpiPropertyGetObject(adapter, QPI_ADAPT_MESSAGES, 0, &messages);
    GetOption(CommandOf(adapter), "queue", path);
    FILE* file = fopen(path, "rb");
    if (!file) return 0;
    fseek(file, position, SEEK_SET);
    for (; fgets(line, sizeof line, file) && strchr(line, '\n'); ++count) {
        const int length = (int)strlen(line);
        qpiMsgCollNewMsg(messages, line, length - 1, "wild", 4, NULL, NULL);
        position += length;
    }
    fclose(file);
    if (count) Log("Fetched %d", count);
    qpiPropertySetInteger(adapter, kAdded, 0, position);
    return count;
}

static int AddMessagesOfAll(QPIOBJ* adapters) {
    int count = 0;
    QPIOBJ* adapter = NULL;
    qpiAdaptCollGotoFirst(adapters);
    for (int isEnd = 0; qpiAdaptCollIsEnd(adapters, &isEnd) == QPI_SUCCESS && !isEnd;) {
        qpiAdaptCollGetNext(adapters, &adapter);
        count += AddMessages(adapter);
    }
    return count;
}

static int CombinedListen(QPIOBJ* adapters, QPIOBJ* connection) {
    (void)connection;
    int seconds = 0, count = 0;
    QPIOBJ* first = NULL;
    qpiAdaptCollGotoFirst(adapters);
    qpiAdaptCollGetNext(adapters, &first);
    qpiPropertyGetInteger(first, QPI_ADAPT_LISTEN_TIME, 0, &seconds);
    if (strstr(CommandOf(first), "-deaf")) Log("Deaf");
    while (strstr(CommandOf(first), "-deaf")) pause();
    pthread_mutex_lock(&lock);
    const int before = stops;
    for (int turn = 0; stops == before && !(count = AddMessagesOfAll(adapters)) && turn < seconds * 100; ++turn) {
        struct timespec until;
        clock_gettime(CLOCK_REALTIME, &until);
        until.tv_nsec += 10000000;
        if (until.tv_nsec >= 1000000000) ++until.tv_sec, until.tv_nsec -= 1000000000;
        pthread_cond_timedwait(&changed, &lock, &until);
    }
    pthread_mutex_unlock(&lock);
    return QPI_SUCCESS;
}

static int OnNotify(QPIOBJ* adapter, int code, int value, QPIOBJ* object) {
    (void)adapter, (void)value, (void)object;
    enum { kListeningEnds = 6 };
    if (code != kListeningEnds) return QPI_SUCCESS;
    pthread_mutex_lock(&lock);
    ++stops;
    pthread_cond_broadcast(&changed);
    pthread_mutex_unlock(&lock);
    return QPI_SUCCESS;
}

static int Get(QPIOBJ* adapter, QPIOBJ* connection) {
    (void)connection;
    QPIOBJ *messages = NULL, *stream = NULL;
    int isEnd = 0, count = 0, unit = 0;
    const void* data = NULL;
    unsigned size = 0;
    qpiPropertyGetObject(adapter, QPI_ADAPT_MESSAGES, 0, &messages);
    qpiAdaptGetOutputStreamObject(adapter, &stream);
    qpiPropertyGetInteger(adapter, QPI_ADAPT_QUANTITY, 0, &unit);
    if (strstr(CommandOf(adapter), "-single")) unit = 1;
    qpiMsgCollGotoFirst(messages);
    for (; (!unit || count < unit) && qpiMsgCollIsEnd(messages, &isEnd) == 0 && !isEnd; ++count) {
        qpiMsgCollGetNext(messages, &data, &size, NULL, NULL, NULL, NULL);
        qpiStreamWrite(stream, data, (int)size);
        if (strstr(CommandOf(adapter), "-lines")) qpiStreamWrite(stream, "\n", 1);
    }
    return qpiPropertySetInteger(adapter, QPI_ADAPT_NUM_MESSAGES, 0, count);
}

static int ValidateProperties(QPIOBJ* adapter) {
    qpiPropertySetInteger(adapter, QPI_ADAPT_LISTEN_USE_SAME_CONN, 0, strstr(CommandOf(adapter), "-same") != NULL);
    return strlen(CommandOf(adapter)) ? QPI_SUCCESS : QPI_INVALID_ARGUMENT;
}
static int CompareWatches(QPIOBJ* adapter, QPIOBJ* other, int* isSame) {
    char own[OPTION_SIZE], others[OPTION_SIZE];
    *isSame = GetOption(CommandOf(adapter), "with", own) && GetOption(CommandOf(other), "with", others) &&
              strcmp(own, others) == 0;
    return QPI_SUCCESS;
}
static int CompareConnection(QPIOBJ* adapter, QPIOBJ* connection, int* usable) {
    (void)adapter, (void)connection;
    *usable = 1;
    return QPI_SUCCESS;
}
static int Connect(QPIOBJ* connection, QPIOBJ* adapter) {
    (void)connection;
    Log("Connect %s", CommandOf(adapter));
    return QPI_SUCCESS;
}
static int Disconnect(QPIOBJ* connection) {
    (void)connection;
    Log("Disconnect");
    return QPI_SUCCESS;
}

static const QPI_ADAPTER_VTABLE operations = {.size = QPI_ADAPTER_VTABLE_LAYOUT,
                                              .Get = Get,
                                              .CompareWatches = CompareWatches,
                                              .ValidateProperties = ValidateProperties,
                                              .CompareConnection = CompareConnection,
                                              .OnNotify = OnNotify};
static const QPI_CONNECTION_VTABLE connectionOperations = {QPI_CONNECTION_VTABLE_LAYOUT, Connect, Disconnect};

static int CreateAdapter(QPIOBJ** adapter, QPIOBJ* card) {
    static const int type = QPI_INTEGER;
    const int result = qpiAdapterCreate(adapter, card, &operations);
    return result < 0 ? result : qpiObjectNewPropColl(*adapter, kAdded, 1, &type);
}
static int CreateConnection(QPIOBJ** connection) {
    return qpiConnectionCreate(connection, &connectionOperations);
}

WEFT_EXPORT QPI_ADAPTER_CONFIG queueadapter_config = {.size = QPI_ADAPTER_CONFIG_LAYOUT,
                                                      .CreateAdapterInstance = CreateAdapter,
                                                      .DestroyAdapterInstance = qpiObjectDestroy,
                                                      .CreateConnectionInstance = CreateConnection,
                                                      .DestroyConnectionInstance = qpiObjectDestroy,
                                                      .CombinedListen = CombinedListen,
                                                      .TransMode = 26,
                                                      .Listener = 1};
