/* A test adapter of the old form. With bRollback, what it puts is written by the cleanup call. */
#include "formats/adapter_config50.h"
#include "platform/adapters.h"
#include "tests/resourcehub/plugins/plugin_log.h"

void* BlockAlloc(size_t size); /* of host/blocks.h, which is C++ */

typedef struct Instance {
    long position;
    char server[OPTION_SIZE];
} Instance;

static int32_t Answer(EXITPARAM* call, int code, const char* text) {
    call->nReturn = code;
    snprintf(call->szErrMsg, sizeof call->szErrMsg, "%s", text);
    return code;
}

WEFT_EXPORT int32_t OldParse(EXITPARAM* call) {
    Instance* instance = calloc(1, sizeof *instance);
    GetOption(call->lpszCmdLine, "server", instance->server);
    call->lpv = call->lpAdaptParms = instance;
    Log("Parse %s", call->lpszCmdLine);
    return Answer(call, 0, "OK");
}

WEFT_EXPORT int32_t OldQueryReuse(EXITPARAM* call) {
    const Instance *owner = call->lpAdaptParms, *other = call->lpv;
    call->nReturn = strcmp(owner->server, other->server) == 0;
    Log("QueryReuse %d", call->nReturn);
    return 0;
}

WEFT_EXPORT int32_t RMgr_Test(EXITPARAM* call) {
    Log("Test");
    return Answer(call, 0, "OK");
}

WEFT_EXPORT int32_t OldConnect(EXITPARAM* call) {
    const Instance* instance = call->lpAdaptParms;
    const char* change = call->lpMapHandle ? "Disconnect within a map" : "Disconnect";
    Log("%s %s", call->bCleanup ? change : "Connect", instance->server);
    call->lpContext = call->bCleanup ? NULL : call->lpAdaptParms;
    return Answer(call, strcmp(instance->server, "none") == 0 ? -13 : 0, "");
}

WEFT_EXPORT int32_t OldGet(EXITPARAM* call) {
    Instance* instance = call->lpv;
    Log("Get %s burst %d cleanup %d outcome %d", call->lpszCmdLine, call->bBurst, call->bCleanup, call->nReturn);
    if (call->bCleanup) return Answer(call, 0, "OK");
    const int failure = FailureOf(call->lpszCmdLine);
    if (failure) return Answer(call, failure, "The old adapter fails as told.");
    int size = 0;
    char* data = ReadData(call->lpszCmdLine, call->bBurst, &instance->position, &size);
    if (!data) return Answer(call, -14, "There is no such file.");
    if (size == 0) call->bBurst = 0;
    call->lpDataFromApp = BlockAlloc((size_t)size);
    memcpy(call->lpDataFromApp, data, (size_t)size);
    call->dwFromLen = (uint32_t)size;
    free(data);
    call->bCleanup = call->bRollback;
    return Answer(call, 0, "OK");
}

WEFT_EXPORT int32_t OldPut(EXITPARAM* call) {
    Log("Put %s cleanup %d outcome %d", call->lpszCmdLine, call->bCleanup, call->nReturn);
    const int failure = FailureOf(call->lpszCmdLine);
    if (failure) return Answer(call, failure, "The old adapter fails as told.");
    if (call->bCleanup && call->nReturn) return Answer(call, 0, "Not written.");
    if (call->bRollback && !call->bCleanup) {
        call->bCleanup = 1;
        return Answer(call, 0, "OK");
    }
    return Answer(call, AppendData(call->lpszCmdLine, call->lpDataToApp, call->dwToLen), "Written.");
}

WEFT_EXPORT int32_t OldFree(EXITPARAM* call) {
    Log(call->lpMapHandle ? "Free within a map" : "Free");
    free(call->lpAdaptParms);
    return 0;
}

WEFT_EXPORT QPI_ADAPTER_CONFIG oldadapter_config = {
    .size = QPI_ADAPTER_CONFIG_LAYOUT, .TransMode = 27, .BurstType = 28};
WEFT_EXPORT ADAPTER_CONFIG50 oldadapter_config50 = {.size = ADAPTER_CONFIG50_LAYOUT,
                                                    .lpszGet = "OldGet",
                                                    .lpszPut = "OldPut",
                                                    .lpszParse = "OldParse",
                                                    .lpszQueryReuse = "OldQueryReuse",
                                                    .lpszConnect = "OldConnect",
                                                    .lpszFree = "OldFree"};
