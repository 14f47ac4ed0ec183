/* A library of functions for rules, as in mine->initials(Name:Customer, Town:Customer):
 *
 *     cc -shared -fPIC -I/opt/weftmaker/include/weftmaker functions.c -o /opt/weftmaker/lib/weftmaker/function_libs/mine.so
 */
#include "formats/calls/exit_param.h"

enum { kText = 11 };

/* Of the system: memory for answers, which it frees. */
void* BlockAlloc(size_t size);

/* The first three tell what there is, so that maps are checked when they are built; -1 is for unknown names. */
int GetParameterCount(const char* function) {
    return function[0] == 'i' ? 2 : -1;
}

int GetInputParameter(const char* function, int index) {
    (void)function;
    return index < 2 ? kText : 0;
}

int GetReturnType(const char* function) {
    (void)function;
    return kText;
}

void initials(EXITPARAM* call) {
    char** texts = call->lpv; /* null where an argument has no value */
    char* answer = call->lpDataFromApp = BlockAlloc(2);
    for (int i = 0; i < 2; ++i) answer[i] = texts[i] && texts[i][0] ? texts[i][0] : '-';
    call->dwFromLen = 2;
}
