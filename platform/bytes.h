/* Searching and editing bytes that need no terminator. */
#pragma once

#include <stddef.h>

#include "host/export.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Length of the run at the start whose bytes are in the set (spn) or not in it (cspn). The set's terminator belongs
 * to it, except in the x forms. */
WEFT_EXPORT size_t qpi_memspn(const void* data, size_t length, const char* set);
WEFT_EXPORT size_t qpi_memspnx(const void* data, size_t length, const char* set);
WEFT_EXPORT size_t qpi_memcspn(const void* data, size_t length, const char* set);
WEFT_EXPORT size_t qpi_memcspnx(const void* data, size_t length, const char* set);

/* A copy for free(); null when memory is short. */
WEFT_EXPORT void* qpi_memdup(const void* data, size_t size);

/* The first occurrence, or null; null also for an empty pattern. */
WEFT_EXPORT void* qpi_memnstr(const void* buffer, const void* pattern, size_t length, size_t patternLength);
WEFT_EXPORT void* qpi_memstr(const void* buffer, const char* text, size_t length);
/* Occurrences that do not overlap. */
WEFT_EXPORT size_t qpi_memcount(const void* buffer, const void* pattern, size_t length, size_t patternLength);
/* Replaces in place as long as the result fits into the capacity; gives the number of replacements. */
WEFT_EXPORT size_t qpi_memsubst(void* buffer, size_t length, size_t capacity, const void* old, size_t oldLength,
                                const void* with, size_t withLength);

/* Removes bytes of the set (null: space and tab) in place: 0 at both ends, 1 at the end, below 0 at the start. */
WEFT_EXPORT char* qpi_strtrim(char* text, const char* set, int mode);

#ifdef __cplusplus
}
#endif
