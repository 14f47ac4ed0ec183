/* What an adapter written in C does with the platform API. Ends with the line of the first thing that went wrong. */
#include <string.h>

#include "platform/platform.h"

#define EXPECT(condition) \
    if (!(condition)) return __LINE__

static unsigned CountTo(void* argument) {
    int* counter = argument;
    ++*counter;
    return 7;
}

static int UseThreads(void) {
    QPITHREAD* thread;
    unsigned code = 0;
    int counter = 0;
    EXPECT(qpiThreadCreate(CountTo, &counter, 0, NULL, &thread) == 0);
    EXPECT(qpiThreadJoin(thread, 0, &code) == 0 && code == 7 && counter == 1);

    QPICEXFRAME outer, inner;
    volatile int caught = 0;
    qpiCExTry(&outer);
    if (setjmp(outer.jump) == 0) {
        qpiCExTry(&inner);
        qpiCExCatch(&inner);
        longjmp(qpiCExThrow()->jump, 5);
    } else {
        caught = 1;
    }
    qpiCExCatch(&outer);
    EXPECT(caught && qpiCExThrow() == NULL);
    return 0;
}

static int UseTexts(void) {
    QPISTR* name;
    EXPECT(qpiStrCreateCopy(&name, "Orders") == 0);
    EXPECT(qpiStrAppendW(name, u" \u00E9t\u00E9") == 0);
    EXPECT(strcmp(qpiStrGetPtr(name), "Orders \xC3\xA9t\xC3\xA9") == 0);
    qpiStrDestroy(name);

    QPIINTKEYLIST* table;
    void* data;
    int found;
    EXPECT(qpiIntKeyListCreate(&table) == 0);
    EXPECT(qpiIntKeyListAddEntry(table, 3, &found, &found) == 0 && found == QPI_KEY_LIST_EMPTY);
    QPIPOS at = qpiIntKeyListFirstPos(table);
    EXPECT(qpiIntKeyListGetNext(table, &at, &data) == 0 && data == &found && at == NULL);
    qpiIntKeyListDestroy(table);
    return 0;
}

static int UseObjects(void) {
    const char* text;
    const char* function;
    int value;
    QPIOBJ* trace = qpiTraceCreate();
    EXPECT(trace && qpiObjectGetType(trace, &value) == 0 && value == QPI_KIND_TRACE);
    qpiTracePrintf(trace, "nobody reads %d", value);
    EXPECT(qpiPropertySetInteger(trace, QPI_ERROR_CODE, 0, 1) == QPI_INVALID_OBJECT);
    qpiGetLastError(&text, &function, NULL);
    EXPECT(strcmp(text, "Invalid object specified") == 0 && strcmp(function, "qpiPropertySetInteger") == 0);
    EXPECT(qpiObjectDestroy(trace) == 0);
    return 0;
}

static int UseSettings(void) {
    QPIXMLINI* settings;
    EXPECT(qpiXmlIniCreate(&settings) == 0);
    EXPECT(qpiXmlIniSetInt(settings, 80, NULL, "Settings", "Port", NULL) == 1);
    EXPECT(qpiXmlIniGetInt(settings, 0, NULL, "Settings", "Port", NULL) == 80);
    qpiXmlIniDestroy(settings);
    return 0;
}

int main(void) {
    int line = UseThreads();
    if (!line) line = UseTexts();
    if (!line) line = UseObjects();
    if (!line) line = UseSettings();
    return line;
}
