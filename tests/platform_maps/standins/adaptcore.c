/* In place of the adapter library: knows a few encoders. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "platform/encoders.h"

/* The copy belongs to the caller until it comes back through Free. For "abc" it holds "cba",
   without a closing zero. */
static int Reverse(const void* data, int length, const char* command, void** result, int* resultLength) {
    const char* bytes = data;
    char* reversed = malloc((size_t)length);
    for (int i = 0; i < length; ++i) reversed[i] = bytes[length - 1 - i];
    *result = reversed;
    *resultLength = length;
    /* Lets a caller see whether its command got through: 5 with one, 0 with NULL. */
    return command ? 5 : 0;
}

static int Free(void* data) {
    free(data);
    return 6;
}

/* NULL means that this encoder has no text for the code. */
static const char* Text(int code) {
    return code == 7 ? "seven" : NULL;
}

static int Name(const char* encoder, const void* data, int length, const char* command, void** result,
                int* resultLength) {
    (void)data, (void)length, (void)command, (void)resultLength;
    *result = (void*)encoder;
    return 1;
}

/* True only for the address that Name handed out, which was never allocated and so is not freed. */
static int FreeOfFamily(const char* encoder, void* data) {
    return data == encoder;
}

static int Lookup(const char* encoder, int code, char* buffer, unsigned* size) {
    /* Anything but 0 declines the code and leaves the buffer untouched. */
    if (code != 7) return 1;
    snprintf(buffer, *size, "%s %d", encoder, code);
    return 0;
}

/* Returns 0 for each name. With one such as "none" *record keeps what the caller put there, so it
   must be set beforehand. */
WEFT_EXPORT int LoadEncoder(const char* name, void** library, void** reserved, void** record) {
    /* Static, because their addresses are handed out and must outlast the call. */
    static QPI_ENCODER reverse = {QPI_ENCODER_LAYOUT, Reverse, Free, NULL, Text};
    static QPI_ENCODER silent = {QPI_ENCODER_LAYOUT, Reverse, Free, NULL, NULL};
    static QPI_ENCODER_FAMILY family = {QPI_ENCODER_FAMILY_LAYOUT, {NULL}, Name, FreeOfFamily, Lookup};
    static unsigned unknown = 24;
    (void)library, (void)reserved;
    if (strcmp(name, "reverse") == 0) *record = &reverse;
    if (strcmp(name, "silent") == 0) *record = &silent;
    if (strcmp(name, "family") == 0) *record = &family;
    if (strcmp(name, "unknown") == 0) *record = &unknown;
    return 0;
}
