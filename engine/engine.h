/* The map engine: runs compiled maps.
 *
 *     uint16_t error;
 *     MapContext* map = LoadQuilMap("Orders.qmc", status, &settings, &environment, hook, &error);
 *     uint16_t code = RunQuilMap(map, NULL, 0, NULL, -1, &environment, NULL, &settings);
 *     UnLoadQuilMap(map, &environment);
 *
 * One loaded map may run many times at once: GetInstance once for each thread, RunInstance as often as wanted,
 * FreeInstance. Everything that the engine reads or writes goes through the MapEnvironment (see there). Results are
 * run codes (formats/run_codes.h); handles that are not known give kMapBadMmh or kMapBadMih. What the engine hands
 * out as a new block comes from BlockAlloc; the receiver frees it.
 */
#pragma once

#include <stdint.h>

#include "formats/calls/card_info.h"
#include "formats/calls/debug_session.h"
#include "formats/calls/exec_options.h"
#include "formats/calls/map_environment.h"
#include "host/export.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct MapContext MapContext;           /* a loaded map */
typedef struct InstanceContext InstanceContext; /* a run instance of a loaded map */

/* A value of a running map, as debug hooks name it. Texts are UTF-8, whatever set they have in their card. */
typedef struct ObjectData {
    uint16_t value;   /* what the hook was given; 0: the text of the current rule */
    uint32_t offset;  /* first wanted byte */
    uint32_t length;  /* wanted bytes; afterwards the bytes at data */
    uint32_t size;    /* out: bytes of the whole value in its card; of a binary item those of its field */
    const void* data; /* out: null when there is nothing to show; valid until the hook returns */
} ObjectData;

/* Loading. A failure gives null and a run code; a failed load leaves nothing behind. */
WEFT_EXPORT MapContext* LoadQuilMap(const char* path, MessageCallback status, const MapLoadSettings* settings,
                                    MapEnvironment* environment, ExitHook hook, uint16_t* error);
/* 1, or kMapBadMmh. Frees the map's instances first. */
WEFT_EXPORT int32_t UnLoadQuilMap(MapContext* map, MapEnvironment* environment);

/* Running. `cards` overrides settings of cards; `auditFile` is a file handle of the environment for the data of each
 * burst, -1 without; `failText` receives the text of a FAIL function when the code is kMapFailFunction; `settings`
 * may be null, then those of the load hold. */
WEFT_EXPORT uint16_t RunQuilMap(MapContext* map, const CARDINFO* cards, int32_t cardCount, const char* workPrefix,
                                int32_t auditFile, MapEnvironment* environment, FailTextRecord* failText,
                                const MapLoadSettings* settings);
WEFT_EXPORT InstanceContext* GetInstance(MapContext* map, MapEnvironment* environment);
WEFT_EXPORT uint16_t RunInstance(InstanceContext* instance, const CARDINFO* cards, int32_t cardCount,
                                 const char* workPrefix, int32_t auditFile, MapEnvironment* environment,
                                 FailTextRecord* failText, const MapLoadSettings* settings);
/* 1, or 0 for an unknown instance. */
WEFT_EXPORT int32_t FreeInstance(InstanceContext* instance, MapEnvironment* environment);
/* Loads, runs and unloads a map. */
WEFT_EXPORT uint16_t PerformMapping(const char* path, MessageCallback status, const MapLoadSettings* settings,
                                    MapEnvironment* environment, ExitHook hook, FailTextRecord* failText);

/* What a compiled map says of its cards, as a new block of *cardCount records, and of its options (may be null). */
WEFT_EXPORT CARDINFO* GetCardInfo(const char* path, uint16_t* cardCount, MapEnvironment* environment, EXEOPTS* options,
                                  uint16_t* error);
/* An entry of the database information, as a new block; null when there is none. `reference` is what the engine puts
 * into the resource text of a database card: 12 hexadecimal digits. `entry` are the first four of them. */
WEFT_EXPORT void* GetDBInfo(const char* reference);
WEFT_EXPORT void* GetDBInfoFromQMC(const char* path, const char* entry, MapEnvironment* environment);

/* Changes to a loaded map, for runs that begin afterwards. 0 or kMapBadMmh. Without `append` the breakpoint replaces
 * all others; null then leaves none. */
WEFT_EXPORT int32_t SetBreakPoint(MapContext* map, MapEnvironment* environment, const BreakpointRecord* breakpoint,
                                  uint8_t append);
/* `card` counts from 1, input cards first. Always 1. */
WEFT_EXPORT int32_t SetCardCharset(MapContext* map, MapEnvironment* environment, uint16_t card, uint32_t charset);

/* For debuggers, from inside a debug hook. 1 when there is something to tell, else 0. */
WEFT_EXPORT int32_t GetData(InstanceContext* instance, ObjectData* request);
WEFT_EXPORT int32_t GetDebugPosition(InstanceContext* instance, DebugPosition* position);

/* Kept for callers that bind them; they do nothing. */
WEFT_EXPORT int32_t LibMain(void* module, uintptr_t reserved1, uintptr_t reserved2, uintptr_t reserved3); /* 1 */
WEFT_EXPORT int32_t GetQuilmaprTimingValues(uintptr_t reserved);                                          /* 0 */
WEFT_EXPORT void setQRMTimeFunction(void* function);

#ifdef __cplusplus
}
#endif
