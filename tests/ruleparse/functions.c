/*
 * Answers for a small function library: parameter counts by name, -1 for unknown names, and kinds
 * of values.
 */
#include <stdint.h>
#include <string.h>

int32_t GetParameterCount(const char* function) {
    if (strcmp(function, "now") == 0) return 0;
    if (strcmp(function, "join") == 0) return 2;
    return -1;
}

int32_t GetInputParameter(const char* function, int32_t index) {
    (void)function;
    return index < 2 ? 11 : 0;
}

int32_t GetReturnType(const char* function) {
    (void)function;
    return 11;
}
