/* An adapter for tests: boxes are files beside the map. Its command names one.
 *
 * What is put lies in BOX.open until the transaction is committed; BOX.log tells every call. Sources that are read in
 * bursts give as many lines at a time as the card's fetch unit says. If there is a file BOX.torn, they pass through it
 * and are lost there. With a file BOX.warns, getting ends with a warning.
 */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "platform/adapters.h"
#include "platform/cards.h"
#include "platform/maps.h"
#include "platform/properties.h"
#include "platform/results.h"
#include "platform/streams.h"

/* Offers the operations of the adapter and its connection through boxadapter_config, which names
   the functions that create both. A put gathers data in a side file, and EndTransaction moves them
   to the box or drops them. Getting works in steps: the adapter's private pointer holds the offset
   reached, so each call of Get opens the box afresh and goes on from there. Everything else is
   kept in files, and a connection has no state at all. */
enum { kPathSize = 4096, kLineSize = 4096 };

/* Takes the map's name up to and with its last slash, then the command and the ending: map
   "/t/map", command "in" and ending ".log" give "/t/in.log". For a map name without a slash the
   precision is 0, and the path is relative to the current folder. */
static void FindPath(QPIOBJ* adapter, const char* ending, char path[kPathSize]) {
    QPIOBJ *card = NULL, *map = NULL;
    const char *command = "", *folder = "";
    int length = 0;
    qpiAdaptGetCardObject(adapter, &card);
    qpiCardGetMapObject(card, &map);
    qpiPropertyGetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, &command, &length);
    qpiPropertyGetText(map, QPI_MAP_MAP_NAME, 0, &folder, &length);
    const char* name = strrchr(folder, '/');
    snprintf(path, kPathSize, "%.*s%s%s", name ? (int)(name + 1 - folder) : 0, folder, command, ending);
}

static FILE* Open(QPIOBJ* adapter, const char* ending, const char* mode) {
    char path[kPathSize];
    FindPath(adapter, ending, path);
    return fopen(path, mode);
}

/* Opened and closed for each line, so that the log is complete after every call. If it cannot be
   opened, the call goes on without a log. */
static void Log(QPIOBJ* adapter, const char* text) {
    FILE* log = Open(adapter, ".log", "a");
    if (!log) return;
    fputs(text, log);
    fputc('\n', log);
    fclose(log);
}

static int Get(QPIOBJ* adapter, QPIOBJ* connection) {
    (void)connection;
    QPIOBJ* stream = NULL;
    int unit = 0;
    void* done = NULL;
    char line[kLineSize], torn[kPathSize];
    qpiAdaptGetOutputStreamObject(adapter, &stream);
    qpiPropertyGetInteger(adapter, QPI_ADAPT_FETCH_UNIT, 0, &unit);
    /* No pointer to anything, but the offset itself; it is null before the first call, which
       starts at the beginning. */
    qpiPropertyGetPtr(adapter, QPI_ADAPT_PRIVATE, 0, &done);
    FILE* box = Open(adapter, "", "r");
    if (!box) {
        qpiObjectSetError(adapter, QPI_FILE_OPEN_FAILED, "There is no such box.");
        return QPI_FILE_OPEN_FAILED;
    }
    FindPath(adapter, ".torn", torn);
    const int isTorn = access(torn, F_OK) == 0;
    /* Before the first write, so that all lines of this call pass through the file. */
    if (isTorn) qpiStreamModify(stream, 0, NULL, torn, 0);
    fseek(box, (long)(size_t)done, SEEK_SET);
    /* The unit is checked before fgets, so no line is read that is not passed on. Unit 0 sets no
       limit. A line of more than 4095 bytes counts as several. */
    for (int count = 0; (unit == 0 || count < unit) && fgets(line, sizeof line, box); ++count)
        qpiStreamWrite(stream, line, (int)strlen(line));
    /* Taken before the look ahead below, which moves the position by one byte. */
    qpiPropertySetPtr(adapter, QPI_ADAPT_PRIVATE, 0, (void*)(size_t)ftell(box));
    if (isTorn && truncate(torn, 0) != 0) return QPI_FILE_WRITE_FAILED;
    /* Looks whether more follows, so that the last burst can say so itself. Five lines with unit 2
       come as 2, 2 and 1, and the third call returns QPI_ALL_DATA; with four lines the second one
       does. */
    const int next = fgetc(box);
    fclose(box);
    Log(adapter, next == EOF ? "get, all" : "get");
    FILE* warns = Open(adapter, ".warns", "r");
    if (warns) {
        fclose(warns);
        /* The return value stays that of a success; only the code and message on the adapter tell
           of the warning. */
        qpiObjectSetError(adapter, 1, "Not all lines could be read.");
    }
    return next == EOF ? QPI_ALL_DATA : QPI_SUCCESS;
}

static int Put(QPIOBJ* adapter, QPIOBJ* connection) {
    (void)connection;
    QPIOBJ* stream = NULL;
    char data[kLineSize];
    int count = 0;
    /* Appends, so several puts in one transaction add up. */
    FILE* box = Open(adapter, ".open", "a");
    if (!box) return QPI_UNKNOWN_ERROR;
    qpiAdaptGetInputStreamObject(adapter, &stream);
    while (qpiStreamRead(stream, data, sizeof data, &count) >= 0 && count > 0) fwrite(data, 1, (size_t)count, box);
    fclose(box);
    Log(adapter, "put");
    return QPI_SUCCESS;
}

static int BeginTransaction(QPIOBJ* adapter, QPIOBJ* connection) {
    (void)connection;
    Log(adapter, "begin");
    return QPI_SUCCESS;
}

static int EndTransaction(QPIOBJ* adapter, QPIOBJ* connection, int rollsBack) {
    (void)connection;
    /* An int, since EOF must differ from each byte. */
    int c = 0;
    Log(adapter, rollsBack ? "roll back" : "commit");
    QPIOBJ *card = NULL, *map = NULL;
    qpiAdaptGetCardObject(adapter, &card);
    qpiCardGetMapObject(card, &map);
    qpiMapReportStatus(map, "Closing the box", NULL);
    FILE* open = Open(adapter, ".open", "r");
    /* Nothing was put in this transaction, so there is nothing to move or drop. */
    if (!open) return QPI_SUCCESS;
    /* On a roll back there is no target, so the loop copies nothing and the box stays as it was. */
    FILE* box = rollsBack ? NULL : Open(adapter, "", "a");
    while (box && (c = fgetc(open)) != EOF) fputc(c, box);
    if (box) fclose(box);
    fclose(open);
    /* Opening for writing empties the file. The next transaction would otherwise bring the same
       data again. */
    fclose(Open(adapter, ".open", "w"));
    return QPI_SUCCESS;
}

static int Connect(QPIOBJ* connection, QPIOBJ* adapter) {
    (void)connection;
    (void)adapter;
    return QPI_SUCCESS;
}
static int Disconnect(QPIOBJ* connection) {
    (void)connection;
    return QPI_SUCCESS;
}

static int CreateAdapter(QPIOBJ** adapter, QPIOBJ* card) {
    /* Static, so that the table outlives this call. Operations that are not named are null. */
    static const QPI_ADAPTER_VTABLE kOperations = {.size = QPI_ADAPTER_VTABLE_LAYOUT,
                                                   .Get = Get,
                                                   .Put = Put,
                                                   .BeginTransaction = BeginTransaction,
                                                   .EndTransaction = EndTransaction};
    return qpiAdapterCreate(adapter, card, &kOperations);
}
static int CreateConnection(QPIOBJ** connection) {
    static const QPI_CONNECTION_VTABLE kOperations = {QPI_CONNECTION_VTABLE_LAYOUT, Connect, Disconnect};
    return qpiConnectionCreate(connection, &kOperations);
}

/* The only symbol here that is visible outside; all functions are reached through it. */
QPI_ADAPTER_CONFIG boxadapter_config = {.size = QPI_ADAPTER_CONFIG_LAYOUT,
                                        .CreateAdapterInstance = CreateAdapter,
                                        .DestroyAdapterInstance = qpiObjectDestroy,
                                        .CreateConnectionInstance = CreateConnection,
                                        .DestroyConnectionInstance = qpiObjectDestroy,
                                        .TransMode = 25,
                                        .BurstType = 28};
