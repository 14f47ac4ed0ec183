/* How far a map run has come. The engine keeps one record for each run instance and hands it to the MessageCallback. */
#pragma once

#include <stdint.h>

typedef struct MAPSTATUS {
    uint32_t nInputCards;
    uint32_t nCurInputCard; /* from 1 */
    uint32_t nOutputCards;
    uint32_t nCurOutputCard; /* from 1, within the output cards */
    uint32_t dwObjectsFound; /* in the input */
    uint32_t dwObjectsBuilt; /* for the output */
    uint32_t nWarnings;
    uint32_t nErrors;
    uint32_t nCallInterval; /* objects between two status calls; the callback may change it */
    uint32_t bInput;        /* 1 while input cards are read, 0 while output cards are built */
    uint32_t b2ndPass;      /* 1 during a second pass over the data */
} MAPSTATUS;

/* What nCallInterval begins with in each phase. */
enum { MAPSTATUS_INPUT_INTERVAL = 64, MAPSTATUS_OUTPUT_INTERVAL = 32 };
