/* An adapter for cards: a folder as a queue. What a map puts there are files with numbers; who gets takes the oldest.
 *
 *     cc -shared -fPIC -I/opt/weftmaker/include/weftmaker queue.c -o libqueueadapter.so \
 *         -L/opt/weftmaker/lib/weftmaker/bin -lplatformapi
 *
 * These lines in adapters.ini, beside vrx.ini of the installed system, make it known:
 *
 *     [160]
 *     Name=QUEUE
 *     Library=/opt/queue/libqueueadapter.so
 *
 *     lumo MakeInvoices.qmc -OAQUEUE1 /var/spool/invoices
 */
#include <dirent.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "platform/platform.h"

enum { kLongestPath = 4096, kNumberLength = 12 };

static const char* FolderOf(QPIOBJ* adapter) {
    const char* command = "";
    qpiPropertyGetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, &command, NULL);
    return command;
}

/* The number of the oldest or the newest file, 0 when there is none. */
static long FindNumber(const char* folder, int newest) {
    long found = 0;
    DIR* const files = opendir(folder);
    if (!files) return 0;
    for (const struct dirent* file; (file = readdir(files)) != NULL;) {
        const long number = strlen(file->d_name) == kNumberLength ? atol(file->d_name) : 0;
        if (number > 0 && (found == 0 || (number > found) == newest)) found = number;
    }
    closedir(files);
    return found;
}

static int Get(QPIOBJ* adapter, QPIOBJ* connection) {
    char path[kLongestPath], block[1 << 16];
    QPIOBJ* stream;
    size_t count;
    (void)connection;
    const long number = FindNumber(FolderOf(adapter), 0);
    if (number == 0) {
        qpiObjectSetError(adapter, QPI_FILE_OPEN_FAILED, "the queue is empty");
        return QPI_FILE_OPEN_FAILED;
    }
    snprintf(path, sizeof path, "%s/%0*ld", FolderOf(adapter), kNumberLength, number);
    FILE* const file = fopen(path, "rb");
    if (!file) return QPI_FILE_OPEN_FAILED;
    qpiAdaptGetOutputStreamObject(adapter, &stream);
    while ((count = fread(block, 1, sizeof block, file)) > 0) qpiStreamWrite(stream, block, (int)count);
    fclose(file);
    return remove(path) == 0 ? QPI_ALL_DATA : QPI_FILE_OPEN_FAILED;
}

static int Put(QPIOBJ* adapter, QPIOBJ* connection) {
    char path[kLongestPath];
    QPIOBJ* stream;
    (void)connection;
    snprintf(path, sizeof path, "%s/%0*ld", FolderOf(adapter), kNumberLength, FindNumber(FolderOf(adapter), 1) + 1);
    qpiAdaptGetInputStreamObject(adapter, &stream);
    return qpiStreamToFile(stream, path, 0);
}

static const QPI_ADAPTER_VTABLE operations = {.size = QPI_ADAPTER_VTABLE_LAYOUT, .Get = Get, .Put = Put};

static int CreateAdapter(QPIOBJ** adapter, QPIOBJ* card) {
    return qpiAdapterCreate(adapter, card, &operations);
}

QPI_ADAPTER_CONFIG queueadapter_config = {.size = QPI_ADAPTER_CONFIG_LAYOUT,
                                          .CreateAdapterInstance = CreateAdapter,
                                          .DestroyAdapterInstance = qpiObjectDestroy,
                                          .TransMode = QPI_NO_TRANSACTIONS};
