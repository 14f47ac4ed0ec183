/* The table of files and other resources that map runs use, shared by all processes of this machine that ask for it:
 * runs that would disturb each other wait for each other.
 *
 *     TallyTable* table = RMInit(NULL, trace, 0, 1, 0);
 *     int32_t entry = RMAddRunEntry(table, watch, cards, cardCount, auditLog, workPrefix, instance, process, 0, 0,
 *                                   NULL, NULL);                  // returns when the run may start; -1: it may not
 *     ...                                                         // run the map
 *     RMRemoveRunEntry(table, entry, process);                    // whoever waited for it goes on
 *     RMDestroy(table, process);
 *
 * Any thread may call. A process that dies loses its entries within seconds; one that dies while it changes the table
 * leaves it as it was before the change.
 */
#pragma once

#include <stdint.h>

#include "formats/calls/card_info.h"
#include "formats/trace_callback.h"
#include "host/export.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct TallyTable TallyTable;

/* Results of the operations that add entries, beside the number of an entry. */
enum {
    TALLY_FAILED = -1,
    TALLY_NOTHING_TRACKED = -2 /* the run may start; removing this "entry" does nothing and succeeds */
};

/* Opens the process's table, or gives the open one again; one RMDestroy ends it. Null on failure, of which `trace`,
 * when it is not null, gets the reason. `settings` is the path of an INI file; null or empty: the system's own.
 * `global` counts this process among those that keep the table for others. The table is shared when `shared` is not 0
 * or the settings say so, else it is this process's own. `megabytes` 0: the size that the settings give. */
WEFT_EXPORT TallyTable* RMInit(const char* settings, TraceCallback trace, int32_t global, int32_t shared,
                               uint32_t megabytes);
/* Removes all entries of a process. With this process's own id the table is closed: runs that still wait get
 * TALLY_FAILED, and every later call does nothing. */
WEFT_EXPORT void RMDestroy(TallyTable* table, uint32_t process);

/* Enters what a run uses: its cards, and two further files that it writes (null or empty: none), such as its audit log
 * and the beginning of its work files' names. Waits until no other run is in the way.
 *   component   the watch, for those who look at the table
 *   instance    the run's number, which runs that it starts share: one that would have to wait for itself fails at once
 *   process     the owner's id: this process's own
 *   tag         kept with the entries
 *   thread      the calling thread, or 0
 *   pending     null, or for each card the entry of RMAddPendingEntry that the run takes over; below 0: none */
WEFT_EXPORT int32_t RMAddRunEntry(TallyTable* table, int32_t component, const CARDINFO* cards, uint32_t cardCount,
                                  const char* firstFile, const char* secondFile, int32_t instance, uint32_t process,
                                  uint8_t tag, uint32_t thread, const int32_t* pending, const uint8_t* unused);
/* Notes a resource that a run will read later, which disturbs nobody yet. `adapter` is an id of formats/adapters.h. */
WEFT_EXPORT int32_t RMAddPendingEntry(TallyTable* table, uint32_t unused1, uint16_t adapter, const char* resource,
                                      uint8_t tag, uint32_t unused2, uint32_t process);
/* These remove what one call added, whatever else the instance has entered. 1 done, 0 failure. */
WEFT_EXPORT int32_t RMRemoveRunEntry(TallyTable* table, int32_t entry, uint32_t process);
WEFT_EXPORT int32_t RMRemovePendingEntry(TallyTable* table, int32_t entry, uint32_t process);

/* ---- For those who watch the process. */

typedef struct TallyCallbacks {
    uint32_t dwSize;                              /* of this record; with another one all functions are taken as null */
    void (*onCount)(int32_t kind, int32_t count); /* kind 3: runs of this process that wait now */
    void (*onRecord)(const void* block, int32_t kind, int32_t length); /* not called today */
} TallyCallbacks;
/* The record's size word. */
WEFT_EXPORT int32_t RM_RMSetCallbacks(TallyTable* table, const TallyCallbacks* callbacks);

/* Writes two uint32_t in this machine's order into the caller's status record of 124 bytes: at 44 the runs of this
 * process that wait now, at 116 those that were refused. */
WEFT_EXPORT void RM_RMGetStats(TallyTable* table, void* status);

/* The waiting runs of a process as a block in the network's byte order; `type` must be 8. A header of 16 bytes: length,
 * 8, count of records, 0. A record has 300: uint32_t component, instance, reads, writes, holder's component, holder's
 * instance; uint8_t kind (2 reads, 3 reads and writes, 4 writes, 23 reads alone); char adapter[11], resource[264]. Null
 * on failure; RM_RMFreeDetails frees it. */
WEFT_EXPORT void* RM_RMGetDetails(TallyTable* table, uint32_t process, uint16_t type, int32_t uptime, int32_t* length,
                                  int32_t unused);
WEFT_EXPORT void RM_RMFreeDetails(void* block);

/* A copy of the table for diagnosis, laid out as resources/tally/layout.h says. */
typedef struct TallyDump {
    const void* copy; /* not null on entry */
    const void* header;
    const char* marker;
    const void *entries, *resources, *waiting, *names;
} TallyDump;
/* 1 with the record filled, which RMFreeTableDump frees; 0 on failure. */
WEFT_EXPORT int32_t RMDumpTable(TallyTable* table, TallyDump* dump, int32_t locks);
WEFT_EXPORT int32_t RMFreeTableDump(TallyDump* dump);

/* Moves the table to a larger one. 1 done, 0 for a wrong handle, -1 when the table cannot be locked. */
WEFT_EXPORT int32_t RMForceTableRealloc(TallyTable* table);

#ifdef __cplusplus
}
#endif
