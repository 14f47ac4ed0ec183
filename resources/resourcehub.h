/* The resource manager: loads adapter plug-ins, keeps their connections and transactions, and starts their listeners.
 *
 *     RMTable* table = InitTable(NULL, NULL);
 *     qpiCardGetAdapterObject(card, &adapter);            // of platform/cards.h; makes the object with this library
 *     uint8_t flags = RM_CALL_DATA;
 *     int32_t result = RMGetResource(table, adapter, &flags);   // the data: qpiAdaptGetOutputStreamObject
 *     ...                                                 // run the map, set its ErrorCode
 *     if (flags & RM_TRANSACTION_OPEN) {
 *         flags = RM_CALL_END;
 *         RMGetResource(table, adapter, &flags);          // commits, or rolls back
 *     }
 *     DestroyTable(table);
 *
 * Before a Put the caller fills the adapter's input stream. Streams are rewound here before an adapter reads them.
 * Any thread may call; the calls for one adapter object come one after the other. Results are those of
 * platform/results.h, or one of RM_...; below 0 is failure, and RMGetLastError has its text.
 *
 * Plug-ins are found through formats/adapters.h. Those of the old form: formats/adapter_config50.h.
 */
#pragma once

#include <stdint.h>

#include "formats/calls/card_info.h"
#include "formats/calls/exit_param.h"
#include "formats/calls/map_environment.h"
#include "formats/trace_callback.h"
#include "formats/triggers.h"
#include "host/export.h"
#include "platform/objects.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- The table: settings, connections and counters of the process. */

typedef struct RMTable RMTable;

/* Opens the table, or gives the open one again; each needs its DestroyTable. Null on failure. `settings` is the path of
 * an INI file; null or empty: the system's own. `trace` gets all trace lines, which otherwise go to a file as the INI
 * file says; null keeps an earlier one. Loads no plug-in. */
WEFT_EXPORT RMTable* InitTable(const char* settings, TraceCallback trace);
/* The last one ends listeners and connections; no callback comes once it returns, unless a callback calls it. A
 * callback that opens the table meanwhile gets null. */
WEFT_EXPORT void DestroyTable(RMTable* table);

typedef struct RMCallbacks {
    uint32_t dwSize;                                                   /* what lies behind it is taken as null */
    void (*onEvents)(EXITPARAM* batch);                                /* dwToLen TriggerEvents at lpv */
    void (*onCount)(int32_t kind, int32_t count);                      /* RM_COUNT_... */
    void (*onRecord)(const void* block, int32_t kind, int32_t length); /* a details block that changed: 112, 115, 116;
                                                                          of 116 RMGetLastError tells the reason */
    MessageCallback isRunning; /* answers 0 when the process wants to end; status texts of calls without a map */
} RMCallbacks;

enum { RM_COUNT_WAITING_RUNS = 3, RM_COUNT_WAITING_FOR_CONNECTION = 4 };

WEFT_EXPORT void RMSetCallbacks(RMTable* table, const RMCallbacks* callbacks);

/* The calling thread's last error; "" is never given. Valid until the thread's next call here. */
WEFT_EXPORT const char* RMGetLastError(void);

/* ---- Adapter objects. The card objects of the platform API call these two; others ask the card. */

/* 0, or a result code and no adapter. The first object of a type loads its plug-in. */
WEFT_EXPORT int32_t RMCreateAdapterObject(QPIOBJ* card, int32_t adapterId, QPIOBJ** adapter);
/* Also ends what listens for the adapter, whoever has made it.
 * QPI_ILLEGAL_CALL while a connection or an open transaction uses the adapter, which then lives on. With `force`, too:
 * the object is then this library's, which rolls back and destroys it once nobody uses it. The caller has taken its
 * card away (CQpiAdapter::Detach). */
WEFT_EXPORT int32_t RMDestroyAdapterObject(QPIOBJ* adapter, int32_t force);

/* ---- Moving data. */

/* What the flags byte asks for. */
enum {
    RM_CALL_DATA = 0,      /* one Get or Put */
    RM_CALL_END_BURST = 1, /* a burst is done: settle its transaction, keep the connection. No Get or Put. */
    RM_CALL_END = 3,       /* the card is done: settle, give the connection back. No Get or Put. */
    RM_CALL_BURST = 4 /* one Get or Put of a card in bursts, also for each later burst; connection, open transaction
                         and what is left to fetch are kept in between */
};
/* Bits of its answer. */
enum {
    RM_TRANSACTION_OPEN = 1, /* the caller settles later: END, or END_BURST and at last END */
    RM_NO_MORE_DATA = 2,
    RM_CONNECTION_LOST = 4 /* it broke while it was in use: what was not settled is gone */
};

/* Results above 0. */
enum {
    RM_NO_MESSAGES = 1, /* a listening source got none */
    RM_ALL_DATA = 2,    /* success: the adapter has no more */
    RM_NOT_ALL_MESSAGES = 3
};
/* Results below 0, beside those of platform/results.h. */
enum { RM_REFUSED = -600 }; /* table or adapter are none, or the command chains adapters in a wrong way */

/* A transaction stays open when the card's OnFailure is 1 (roll back) and its type knows transactions; else it is
 * settled within the call. Settling rolls back when the map's ErrorCode (property 0) is not 0 then, and OnFailure is 1;
 * else it commits. The result of a settling call is that of the commit or rollback. */
WEFT_EXPORT int32_t RMGetResource(RMTable* table, QPIOBJ* adapter, uint8_t* flags);
WEFT_EXPORT int32_t RMPutResource(RMTable* table, QPIOBJ* adapter, uint8_t* flags);
/* A map has ended, with all those that its rules ran. `instance` is property QPI_MAP_INSTANCE of them all. Sessions of
 * databases that keep settings, temporary tables or locks of it are closed. */
WEFT_EXPORT void RMEndRun(int32_t instance);

/* ---- Listeners: cards whose adapters wait for events. Results 0, or the first failure. */

/* Starts the listeners of the maps' input cards that trigger (Context 15). Later calls add maps. Of several maps, each
 * gets its index in the array as watch number; a single one keeps its own. Events go to onEvents. */
WEFT_EXPORT int32_t RMInitTriggers(int32_t count, QPIOBJ** maps);
WEFT_EXPORT int32_t RMFreeTriggers(void); /* stops all of them */
/* These wait for no listener and may be called from within onEvents. What arrives meanwhile comes later. */
WEFT_EXPORT int32_t RMPauseTriggers(void);
WEFT_EXPORT int32_t RMContinueTriggers(void);
WEFT_EXPORT int32_t RMPauseTrigger(QPIOBJ* map);
WEFT_EXPORT int32_t RMContinueTrigger(QPIOBJ* map);
/* For a process that is about to end: listeners fetch no more and tell of all that they have, also while they are
 * paused. Answers 1 while any is still at it, so it is called until it answers 0. The runs can follow then, before
 * RMFreeTriggers. */
WEFT_EXPORT int32_t RMFinishTriggers(void);
/* Messages that were fetched and that no run has taken yet, or can take any more. */
WEFT_EXPORT int32_t RMCountMessages(void);
/* The run of an event of an adapter has failed and will be repeated: what has arrived is there again. `data` as in the
 * event. */
WEFT_EXPORT void RMRepeatEvent(const char* data);
/* The run is over, or there will be none: what has arrived goes. */
WEFT_EXPORT void RMForgetEvent(const char* data);

/* ---- Runs of this process that would disturb each other. Processes share the table of resources/tally/tally.h. */

/* Waits until no other run is in the way, and gives the run's number. 0 is failure: it would wait for itself, too many
 * wait already, or the table closes. Runs of one instance, as those that a map starts, do not disturb each other.
 *   priority    higher ones come first
 *   cards       what the run uses; two more files that it writes follow, each may be null
 *   pending     null, or for each card the number of AddPendingEntry that the run takes over, else 0
 *   deletes     null, or for each card whether the run deletes its file in the end */
WEFT_EXPORT uint32_t AddRunEntry(RMTable* table, uint8_t priority, const CARDINFO* cards, uint32_t cardCount,
                                 const char* auditFile, const char* workFile, int32_t instance, const uint32_t* pending,
                                 const uint8_t* deletes);
WEFT_EXPORT void RemoveRunEntry(RMTable* table, uint32_t task);
/* Notes what a run will use later; it disturbs nobody. */
WEFT_EXPORT uint32_t AddPendingEntry(RMTable* table, uint8_t priority, const CARDINFO* cards, uint32_t cardCount,
                                     int32_t instance);
WEFT_EXPORT void RemovePendingEntry(RMTable* table, uint32_t task);

/* ---- Without effect, for programs that bind every entry by its name. */

WEFT_EXPORT int32_t DeleteDone(void);
WEFT_EXPORT int32_t DeleteEntry(void);
WEFT_EXPORT int32_t RM_strdup(void);

/* ---- For those who watch the process. */

/* Byte offsets of the counters, uint32_t each in this machine's order, that RMGetStats writes into the caller's status
 * record of 124 bytes. All else in it stays. */
enum {
    RM_STAT_WAITING_RUNS = 44, /* runs now waiting for a resource */
    RM_STAT_FAILED_TRIGGERS = 88,
    RM_STAT_ACTIVE_TRIGGERS = 92,
    RM_STAT_WAITING_FOR_CONNECTION = 100, /* now */
    RM_STAT_FAILED_CONNECTIONS = 104,
    RM_STAT_NEW_CONNECTIONS = 108,
    RM_STAT_REFUSED_RUNS = 116
};
WEFT_EXPORT void RMGetStats(RMTable* table, void* status);

/* What RMGetDetails tells, with the bytes of one record. Numbers have the network's byte order; texts end with a NUL.
 * A block begins with four uint32_t: its length, the type, the count of records, and `uptime` as it was given. */
enum {
    RM_DETAILS_ACTIVE_TRIGGERS = 4,   /* 16: uint32_t watch, card, works, since (seconds since 1970) */
    RM_DETAILS_FAILED_TRIGGERS = 5,   /* as ACTIVE_TRIGGERS */
    RM_DETAILS_CONNECTIONS = 6,       /* 28: char name[12]; uint32_t open, used, idle, waiting */
    RM_DETAILS_WAITING_RUNS = 8,      /* 300, as ADAPTERS with the task in place of the watch */
    RM_DETAILS_NONE = 9,              /* never has records */
    RM_DETAILS_ADAPTERS = 10,         /* 300: uint32_t watch, instance, reads, writes, holderInstance, holderTask;
                                         uint8_t reason; char type[11], resource[264] */
    RM_DETAILS_FAILURES = 11,         /* 20: char name[12]; uint32_t code, count */
    RM_DETAILS_SETTINGS = 14,         /* 24: char name[14]; uint16_t Idle, SLim, HLim, Min, Keep */
    RM_DETAILS_TYPES = 15,            /* 32: char name[12]; uint32_t requests, opened, reused, moved, failed */
    RM_DETAILS_FAILURE_COUNTED = 112, /* blocks of onRecord with one record: as FAILURES */
    RM_DETAILS_TRIGGER_WORKS = 115,   /* as ACTIVE_TRIGGERS */
    RM_DETAILS_TRIGGER_FAILED = 116
};
/* A new block, which RMFreeDetails frees, or null. */
WEFT_EXPORT void* RMGetDetails(RMTable* table, uint16_t type, int32_t uptime, int32_t* length);
WEFT_EXPORT void RMFreeDetails(void* block);

#ifdef __cplusplus
}
#endif
