/* Debugging a map run: where it stops, and whom it tells.
 *
 * The debugger owns a DebugSession and hands it to the run library for the length of one run. The run library gives
 * the breakpoints to the engine and passes the engine's debug hooks on to the session's callbacks.
 */
#pragma once

#include <stdint.h>

struct InstanceContext;

#define BREAKPOINT_NAME_SIZE 260
#define MAX_BREAKPOINTS 256

typedef struct BreakpointRecord {
    char szMapName[BREAKPOINT_NAME_SIZE]; /* the executable or functional map to stop in */
    uint32_t dwMapIndex;                  /* set by the engine: the map's index in the compiled map */
    int32_t nOutputCard;                  /* from 1 */
    int32_t nItemNumber;                  /* the debugger's own */
    uint8_t byReserved;                   /* 0 */
    int32_t nRule;                        /* as the compiler's list of rules numbers it; -1 when unknown */
    uint16_t wCountHits;                  /* stop only at hit wHitCount */
    uint16_t wHitCount;
    uint16_t wHits; /* hits so far */
} BreakpointRecord;

/* What a debugger wants of a run (nMode). */
enum {
    DEBUG_MODE_OFF = 0,
    DEBUG_MODE_STARTED = -1,
    DEBUG_MODE_EVERY_EVENT = 4, /* this and the next also want to hear of every expression in a rule */
    DEBUG_MODE_TO_BREAKPOINT = 5,
    DEBUG_MODE_ABORT = 6
};

/* Where a run is. */
typedef struct DebugPosition {
    char szMapName[BREAKPOINT_NAME_SIZE]; /* the executable or functional map whose rule it is */
    int32_t nOutputCard;                  /* from 1; 0 while input is read */
    int32_t nRule;                        /* as in breakpoints; 0 while input is read */
    char szType[BREAKPOINT_NAME_SIZE];    /* of the object whose rule it is, without the types around it */
    /* The rule's compiled code (formats/rule_code.h) from the expression on that is evaluated. The two bytes in front
     * of the whole rule are its length. Valid as long as the map is loaded; may be null. */
    const uint8_t* lpCode;
} DebugPosition;

/* The callbacks get the session's user word first, then the index of the breakpoint that stops there, -1 without one
 * and for an expression within a rule. Their answers are ignored. `value` is for GetData, the rule's number for
 * onRule. */
typedef struct DebugSession {
    int32_t (*onValue)(void* user, int16_t event, uint16_t value, struct InstanceContext* instance);
    int32_t (*onRule)(void* user, int16_t event, struct InstanceContext* instance, int32_t value);
    int32_t (*onResult)(void* user, int16_t event, uint16_t value, struct InstanceContext* instance);
    int32_t (*onCall)(void* user, int16_t event, struct InstanceContext* instance);
    int32_t nMode;
    int32_t nBreakpoints;
    BreakpointRecord breakpoints[MAX_BREAKPOINTS];
    void* user;
} DebugSession;
