/* A few encoders, each known by a name of its own. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "platform/encoders.h"

static int Reverse(const void* data, int length, const char* command, void** result, int* resultLength) {
    const char* bytes = data;
    char* reversed = malloc((size_t)length);
    /* For "abc" with length 3, i = 0 takes bytes[2], so the copy reads "cba"; it gets no closing
       zero. */
    for (int i = 0; i < length; ++i) reversed[i] = bytes[length - 1 - i];
    *result = reversed;
    *resultLength = length;
    /* 5 shows that a command arrived, 0 that it was NULL. */
    return command ? 5 : 0;
}

static int Free(void* data) {
    free(data);
    return 6;
}

static const char* Text(int code) {
    return code == 7 ? "seven" : NULL;
}

/* The result is the caller's own name pointer, not new memory, and *resultLength stays as it was. */
static int Name(const char* encoder, const void* data, int length, const char* command, void** result,
                int* resultLength) {
    (void)data, (void)length, (void)command, (void)resultLength;
    *result = (void*)encoder;
    return 1;
}

/* Compares addresses, not letters: 1 only for the very pointer that came in as the name. */
static int FreeOfFamily(const char* encoder, void* data) {
    return data == encoder;
}

static int Lookup(const char* encoder, int code, char* buffer, unsigned* size) {
    if (code != 7) return 1;
    snprintf(buffer, *size, "%s %d", encoder, code);
    return 0;
}

WEFT_EXPORT QPI_ENCODER reverse_encoder_config = {QPI_ENCODER_LAYOUT, Reverse, Free, NULL, Text};
WEFT_EXPORT QPI_ENCODER silent_encoder_config = {QPI_ENCODER_LAYOUT, Reverse, Free, NULL, NULL};
WEFT_EXPORT QPI_ENCODER_FAMILY family_encoder_config = {QPI_ENCODER_FAMILY_LAYOUT, {NULL}, Name, FreeOfFamily, Lookup};
/* A bare number in place of a record; the tests expect loading "unknown" to fail. */
WEFT_EXPORT unsigned unknown_encoder_config = 24;
