/* Loading libraries by name, and matching names against patterns with * and ?. */
#pragma once

#include "host/export.h"

#ifdef __cplusplus
extern "C" {
#endif

enum {
    QPI_LOAD_LAZY = 1,  /* what the library itself needs is looked for when it is used */
    QPI_LOAD_ABOVE = 2, /* also look in the folder above the system's libraries */
};

/* "name", "name.dll" and "name.so" are the same library: the one beside the system's own, else the machine's. Fills
 * `entries` with the addresses of the named entries, null for those that are missing. */
WEFT_EXPORT void* qpiLoadLibrary(const char* name, int flags, int count, const char* const* names, void** entries);
WEFT_EXPORT void* qpiGetProcAddress(void* library, const char* name);
/* Non-zero on success. */
WEFT_EXPORT int qpiFreeLibrary(void* library);

/* 0 when the name matches, else -1. ? takes one byte. * takes what comes before the first place of the letters that
 * follow it, and never tries a later one; before another wildcard it takes one byte. An empty pattern takes all. */
WEFT_EXPORT int qpiCompareWildcard(const char* pattern, int patternLength, const char* name, int nameLength);
/* Also writes what the wildcards took, as far as *size bytes reach; *size becomes the number written. */
WEFT_EXPORT int qpiExtractWildcard(const char* pattern, int patternLength, const char* name, int nameLength,
                                   char* taken, int* size);

#ifdef __cplusplus
}
#endif
