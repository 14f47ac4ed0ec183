/* A library whose entries and functions the rules of exits.case call. */

#include <stdio.h>
#include <string.h>

#include "formats/calls/exit_param.h"
#include "formats/calls/map_environment.h"
/* Of host/blocks.h, which is for C++. */
void* BlockAlloc(size_t size);

/* Answers a block. */
void Reverse(EXITPARAM* call) {
    const char* data = call->lpDataToApp;
    char* answer = BlockAlloc(call->dwToLen);
    for (uint32_t i = 0; i < call->dwToLen; ++i) answer[i] = data[call->dwToLen - 1 - i];
    call->lpDataFromApp = answer;
    call->dwFromLen = call->dwToLen;
}

/* Answers memory of its own. */
void Constant(EXITPARAM* call) {
    static char text[] = "!";
    call->lpDataFromApp = text;
    call->dwFromLen = 1;
}

void Refuse(EXITPARAM* call) {
    call->nReturn = -7;
    strcpy(call->szErrMsg, "refused");
}

/* Of the run, also for the maps that it calls. */
void Instance(EXITPARAM* call) {
    call->lpDataFromApp = BlockAlloc(20);
    call->dwFromLen = (uint32_t)sprintf(call->lpDataFromApp, "%d", (int)call->dwMapInstance);
}

/* The entry of a target: its work stays open until the map's outcome is known. */
void Keep(EXITPARAM* call) {
    char path[4096];
    const char* name = strrchr(call->lpszMapDirectory, '/');
    snprintf(path, sizeof path, "%.*s%s", (int)(name + 1 - call->lpszMapDirectory), call->lpszMapDirectory,
             call->lpszCmdLine);
    FILE* log = fopen(path, "a");
    if (call->bCleanup) {
        fprintf(log, "%s %d\n", call->nReturn ? "roll back" : "commit", call->nReturn);
    } else {
        const MessageCallback tell = (MessageCallback)call->lpfnMS;
        fprintf(log, "put %.*s%s\n", (int)call->dwToLen, (const char*)call->lpDataToApp,
                tell(NULL, "keeping", call->lpMS) ? "" : ", not wanted");
        call->bCleanup = 1;
    }
    fclose(log);
    call->nReturn = 0;
}

/* Functions of rules, with what the parser asks about them. */
int32_t GetParameterCount(const char* function) {
    return strcmp(function, "join") == 0 || strcmp(function, "digits") == 0 ? 2 : -1;
}
int32_t GetInputParameter(const char* function, int32_t index) {
    (void)function;
    return index < 2 ? 11 : 0;
}
int32_t GetReturnType(const char* function) {
    return strcmp(function, "digits") == 0 ? 8 : 11;
}

/* What designers are told of them. */
int32_t GetFunctionCount(void) {
    return 1;
}
const char* GetFunctionName(int32_t index) {
    return index == 0 ? "join" : NULL;
}
const char* GetFunctionDesc(const char* function) {
    return strcmp(function, "join") == 0 ? "both texts, größer" : NULL;
}

void join(EXITPARAM* call) {
    char** texts = call->lpv;
    const size_t size = strlen(texts[0]) + strlen(texts[1]);
    char* answer = BlockAlloc(size + 1);
    strcat(strcpy(answer, texts[0]), texts[1]);
    call->lpDataFromApp = answer;
    call->dwFromLen = (uint32_t)size;
}

/* Both texts, as a number. */
void digits(EXITPARAM* call) {
    join(call);
}
