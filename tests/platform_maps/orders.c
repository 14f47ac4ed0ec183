/* platform_orders FOLDER EXPECTED: what a program in C does with maps.
 *
 * Runs FOLDER/MakeInvoices.qmc, whose result must be that of the file EXPECTED, and moves data through a stream. Ends
 * with the line of the first thing that went wrong. */
#include <stdio.h>
#include <string.h>

#include "platform/platform.h"

/* Drives the platform's C interface from plain C, in two parts: RunOrders loads a map, changes its
   properties, runs it and compares the file it wrote, then MoveData sends bytes through streams.
   Each check that fails returns its own line number, and 0 means success, so the macro fits just
   functions that return int in this sense. The callers hand the number up unchanged, and main
   prints it with the library's last error. */
#define EXPECT(condition) \
    if (!(condition)) return __LINE__

enum { kPathSize = 4096, kTextSize = 1 << 16 };

/* The odd start value shows when the getter has stored nothing: the checks for 0 or 1 then fail
   instead of passing by chance. */
static int Integer(QPIOBJ* object, int id) {
    int value = -12345;
    qpiPropertyGetInteger(object, id, 0, &value);
    return value;
}

static const char* Text(QPIOBJ* object, int id) {
    const char* value = NULL;
    qpiPropertyGetText(object, id, 0, &value, NULL);
    return value;
}

/* The buffer must hold kTextSize bytes: at most 65535 are read, which leaves room for the closing
   0. A file that cannot be opened gives size 0 and an empty text. */
static size_t ReadAll(const char* path, char* buffer) {
    FILE* file = fopen(path, "rb");
    size_t size = file ? fread(buffer, 1, kTextSize - 1, file) : 0;
    if (file) fclose(file);
    buffer[size] = 0;
    return size;
}

static int SetProperties(QPIOBJ* map) {
    static char xml[kTextSize];
    const int ids[] = {QPI_MAP_TRACE_INPUT_CONTENT, QPI_MAP_AUDIT_FILENAME_CUSTOM_VALUE};
    /* Too small on purpose. The first call must refuse and raise size above 10, and the second
       call then succeeds with the size it was told. */
    unsigned size = 10;
    EXPECT(qpiPropertySetInteger(map, QPI_MAP_TRACE_INPUT_CONTENT, 0, 2) == 0);
    EXPECT(qpiPropertySetText(map, QPI_MAP_AUDIT_FILENAME_CUSTOM_VALUE, 0, "audit.log", 0) == 0);
    EXPECT(qpiPropertyGetPropertiesXML(map, ids, 0, 2, xml, &size) == QPI_INVALID_ARGUMENT && size > 10);
    EXPECT(qpiPropertyGetPropertiesXML(map, ids, 0, 2, xml, &size) == 0);
    EXPECT(strcmp(xml,
                  "<Map><TraceInputContent id=\"125\" type=\"int\">2</TraceInputContent>"
                  "<AuditFilenameCustomValue id=\"117\" type=\"text\">audit.log</AuditFilenameCustomValue></Map>") ==
           0);
    /* The elements are called A and B here, unlike the names the library writes, so the id has to
       be enough to find the property. This also takes back the 2 set above, which the next check
       confirms. */
    EXPECT(qpiPropertySetPropertiesXML(map,
                                       "<Map><A id=\"125\" type=\"int\">0</A><Card direction=\"output\" number=\"1\">"
                                       "<B id=\"204\" type=\"int\">0</B></Card></Map>") == 0);
    EXPECT(Integer(map, QPI_MAP_TRACE_INPUT_CONTENT) == 0);

    /* All properties of the map go back as they came. */
    size = kTextSize;
    /* The earlier calls changed size, so it was set to the full capacity again before this one. */
    EXPECT(qpiPropertyGetAllPropertiesXML(map, xml, &size, 0) == 0);
    EXPECT(qpiPropertySetPropertiesXML(map, xml) == 0);
    return 0;
}

static int RunOrders(const char* folder, const char* expectedPath) {
    static char expected[kTextSize], written[kTextSize];
    char path[kPathSize];
    QPIOBJ *map, *card;
    int count;
    snprintf(path, sizeof path, "%s/invoices.txt", folder);
    /* A result left by an earlier run must not pass for the result of this one. */
    remove(path);
    snprintf(path, sizeof path, "%s/MakeInvoices.qmc", folder);

    EXPECT(qpiInitAPI(NULL) == 0);
    EXPECT(qpiMapLoadFile(&map, path) == 0);
    EXPECT(strcmp(Text(map, QPI_MAP_MAP_NAME), path) == 0);
    EXPECT(qpiMapGetInputCardCount(map, &count) == 0 && count == 1);
    EXPECT(qpiMapGetOutputCardObject(map, 1, &card) == 0);
    EXPECT(strcmp(Text(card, QPI_CARD_NAME), "InvoicesOut") == 0 && Integer(card, QPI_CARD_NUMBER) == 1);
    int line = SetProperties(map);
    if (line) return line;

    EXPECT(qpiMapRun(map) == 0);
    EXPECT(Integer(map, QPI_ERROR_CODE) == 0);
    /* The message is read from the map, so this has to come before the unload. */
    puts(Text(map, QPI_ERROR_MSG));
    EXPECT(qpiMapUnload(map) == 0);
    EXPECT(qpiTermAPI() == 0);

    snprintf(path, sizeof path, "%s/invoices.txt", folder);
    EXPECT(ReadAll(expectedPath, expected) > 0);
    /* The size needs no check: a missing file leaves an empty text, which differs from the
       expected one, known to have content. */
    ReadAll(path, written);
    EXPECT(strcmp(written, expected) == 0);
    return 0;
}

/* Through a stream into a file, and from the file through another one back. */
static int MoveData(const char* folder) {
    static char buffer[kTextSize];
    char path[kPathSize];
    QPIOBJ *stream, *page;
    int count, size;
    snprintf(path, sizeof path, "%s/stream.txt", folder);
    EXPECT(qpiStreamCreate(&stream, 100, folder, NULL, 0) == 0);
    /* Writes single digits, 1000 in all, ten times the 100 given to qpiStreamCreate. The last one,
       for i = 999, is '9'. */
    for (int i = 0; i < 1000; ++i) EXPECT(qpiStreamWrite(stream, &"0123456789"[i % 10], 1) == 0);
    EXPECT(qpiStreamToFile(stream, path, 0) == 0 && qpiStreamDestroy(stream) == 0);
    EXPECT(ReadAll(path, buffer) == 1000);

    EXPECT(qpiStreamCreate(&stream, 1 << 20, NULL, NULL, 0) == 0);
    /* The page is made from buffer, which stays unchanged until the stream is destroyed. */
    EXPECT(qpiStreamNewPageRef(stream, &page, buffer, 1000) == 0 && qpiStreamWritePage(stream, page) == 0);
    EXPECT(qpiStreamGetSize(stream, &size) == 0 && size == 1000);
    EXPECT(qpiStreamSeek(stream, -3, QPI_SEEK_END) == 0);
    char end[10] = "";
    /* Asks for 10 bytes where 3 are left, so count must be 3. The array starts out all 0, which
       ends the text after "789". */
    EXPECT(qpiStreamRead(stream, end, sizeof end, &count) == 0 && count == 3 && strcmp(end, "789") == 0);
    EXPECT(qpiObjectDestroy(stream) == 0);
    return remove(path) == 0 ? 0 : __LINE__;
}

int main(int count, char** arguments) {
    if (count != 3) return __LINE__;
    int line = RunOrders(arguments[1], arguments[2]);
    /* RunOrders has already called qpiTermAPI by now, so the streams have to work without a
       running API. */
    if (!line) line = MoveData(arguments[1]);
    if (line) {
        const char *text, *function;
        qpiGetLastError(&text, &function, NULL);
        fprintf(stderr, "line %d: %s (%s)\n", line, text, function);
    }
    /* Becomes 0 or 1, because an exit status may keep just the low 8 bits, and a line number such
       as 256 would then look like success. */
    return line != 0;
}
