/* What the export module is given: cards of one map whose records a real-time integration service can take. The module
 * is no part of this system; it writes the integration file.
 *
 * Texts are UTF-16 and never null. Everything lives until the call returns. */
#pragma once

#include <stdint.h>
#include <uchar.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct NqeType {
    uint32_t isGroup;
    const char16_t* kind;       /* "number" or "text" */
    const char16_t* occurrence; /* how many there may be; "S": any number */
    const char16_t* name;
    const char16_t* delimiter; /* of a group: stands behind each of its types */
    const char16_t* note;      /* its description, or why it cannot be exported */
    const struct NqeType* types;
    uint32_t typeCount;
} NqeType;

typedef struct NqeCard {
    uint32_t isInput;
    uint32_t number; /* within its side of the map, from 1 */
    const char16_t* name;
    const char16_t* kind; /* "input" or "output" */
    NqeType root;
} NqeCard;

typedef struct NqeExport {
    uint32_t dwSize; /* of this record */
    uint32_t inputCount, outputCount, cardCount;
    const char16_t* const* inputs; /* names of the chosen cards */
    const char16_t* const* outputs;
    const char16_t* compiledMap; /* a file name without its folder */
    const char16_t* file;        /* to be written */
    const char16_t* remark;
    const char16_t* map;
    const char16_t* maker; /* the program that exports */
    uint32_t mapNumber;
    const NqeCard* cards;
} NqeExport;

/* The module's entry, "CreateNQMFile": 0 when it failed. It tells its errors itself. */
typedef int CreateNQMFileFunction(const NqeExport*);

#ifdef __cplusplus
}
#endif
