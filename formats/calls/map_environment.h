/* Everything that the engine needs of its caller: files, locks, status calls, external calls and run settings.
 *
 * The engine opens no file and loads no library. Each of its entry points takes a MapEnvironment, a table of functions
 * that all get the caller's own word first, and that are called on the caller's thread only, even while the engine has
 * others at work; only readAside and documentHook are called on those as well. The engine keeps pointers to the records
 * of this header as long as a map is loaded or an instance lives; it never frees them. One environment serves one run
 * at a time, as the engine writes serviceTable at each run's start.
 */
#pragma once

#include <stdint.h>

#include "formats/calls/card_info.h"
#include "formats/calls/exit_param.h"
#include "formats/calls/map_status.h"

struct InstanceContext; /* a run instance; private to the engine */
struct ServiceTable;

/* What a file is opened for. Cards pass their adapter id instead. */
enum {
    ENV_KIND_COMPILED_MAP = 1,
    ENV_KIND_WORK_FILE = 2,
    ENV_KIND_TRACE = 3,
    ENV_KIND_AUDIT_LOG = 20,
    ENV_KIND_OTHER = 21, /* profiler files, command files */
    ENV_KIND_HANDLEIN = 23
};

/* How an existing file is opened. */
enum {
    ENV_OPEN_SHARED = 0,   /* for reading; others may read too */
    ENV_OPEN_EXCLUSIVE = 2 /* for reading and writing, alone */
};

enum { ENV_SEEK_START = 0, ENV_SEEK_CURRENT = 1, ENV_SEEK_END = 2 };

#define ENV_NO_HANDLE (-1) /* an open that failed */

/* An object of a card that people have to hear of. */
typedef struct NotedObject {
    uint32_t dwOffset;    /* in the card's data */
    const char* lpszText; /* which one, and what is wrong with it: "Order, Price '1,x' is no number of its form" */
} NotedObject;

/* The function slots marked optional may be null. File handles are numbers of the caller, from 1 up. */
typedef struct MapEnvironment {
    /* Open an existing file (ENV_KIND..., ENV_OPEN...), or create one, replacing what is there. */
    int32_t (*openForReading)(void* user, const char* name, int32_t kind, int32_t option);
    int32_t (*openForWriting)(void* user, const char* name, int32_t kind, int32_t option);
    /* The new position's low half. From the current position and from the end, the offset is signed. */
    uint32_t (*seek)(void* user, int32_t handle, uint32_t offset, int32_t origin);
    int64_t (*read)(void* user, int32_t handle, void* buffer, uint32_t size);        /* bytes read, -1 on failure */
    int64_t (*write)(void* user, int32_t handle, const void* data, uint32_t size);   /* bytes written, -1 on failure */
    int32_t (*close)(void* user, int32_t handle, int32_t keepOpen);                  /* -1 on failure */
    int32_t (*rename)(void* user, const char* from, const char* to, int32_t unused); /* 0 or an error number */
    int32_t (*remove)(void* user, const char* name, int32_t kind);                   /* 0 or an error number */
    /* A card's work in this burst is done; called once a burst for every open card. `card` is the card's file handle,
     * `bytes` what the card used or got, `code` its run code. With `moreFollows` the card is read or written burst by
     * burst: once this burst is done, positions in its file count from behind those bytes, for every slot.
     * Answers -1 on failure; of an input card 1 when the source is at its end, 0 when more may follow. */
    int32_t (*cardDone)(void* user, int32_t card, uint32_t bytes, uint32_t moreFollows, uint16_t code);
    /* A burst is done. `restart` is 1 after an error and after the last one. Answers 0, or the run code that counts for
     * the burst: a warning in place of an error lets the run go on with the data behind the burst. */
    uint16_t (*burstDone)(void* user, uint16_t code, uint16_t restart);
    void (*lock)(void* user);          /* optional; the same thread may lock again */
    void (*unlock)(void* user);        /* optional */
    void* user;                        /* first argument of every slot and callback */
    struct ServiceTable* serviceTable; /* written by the engine */
    int64_t (*seek64)(void* user, int32_t handle, int64_t offset, int32_t origin); /* optional; position or -1 */
    int32_t (*startTask)(void* user, int32_t (*function)(int32_t), int32_t value); /* a task's number, 0 on failure */
    int32_t (*taskDone)(void* user, int32_t task);
    /* Hooks of a debugger, all optional; answers are ignored. A rule is reached and its object has its value; in
     * between, expressions of the rule are called and have theirs, and objects are placed. `event` is the index of the
     * breakpoint that stops there, else -1. `value` is for GetData; for debugRule it is the rule's number. */
    int32_t (*debugRule)(void* user, uint16_t event, struct InstanceContext* instance, int32_t value);
    int32_t (*debugValue)(void* user, uint16_t value, uint16_t event, struct InstanceContext* instance);
    int32_t (*debugCall)(void* user, int16_t event, struct InstanceContext* instance);
    int32_t (*debugResult)(void* user, uint16_t value, int16_t event, struct InstanceContext* instance);
    int32_t (*debugPlace)(void* user, struct InstanceContext* instance);
    void (*resetCardCount)(void* user);
    int32_t (*waitForTasks)(void* user, const int32_t* tasks, int32_t count);
    /* The caller's text for a key; answers `buffer`. */
    char* (*messageText)(void* user, const char* key, char* buffer, int32_t size);
    /* Optional. A card has `count` invalid objects, of which the first are told; called before cardDone. */
    void (*invalidObjects)(void* user, int32_t card, const NotedObject* first, uint32_t shown, uint32_t count);
    /* Optional. ... and lie in so many records of an input card: rows, invoices, whatever may repeat in it. */
    void (*wrongRecords)(void* user, int32_t card, uint32_t count);
    /* Optional. The same for texts that are not whole in an output card, which is not wrong for the engine. */
    void (*losses)(void* user, int32_t card, const NotedObject* first, uint32_t shown, uint32_t count);
    /* Optional. Reads at a place of a card's file, whatever else is done with the file meanwhile, and leaves its
     * position alone. Bytes read, or -1 when the file cannot do that. */
    int64_t (*readAside)(void* user, int32_t handle, int64_t offset, void* buffer, uint32_t size);
    /* Optional. The external call that was answered last has failed, and its rule goes on without asking (VALID). */
    void (*callFailed)(void* user);
    /* How many invalid objects of a card are told; 0: a handful. */
    uint32_t mostInvalidObjects;
    /* Optional. Answers EXIT_CALL_XML as the ExitHook does, on any thread and with null for `user`, for documents that
     * name no schema. */
    int32_t (*documentHook)(void* user, uint16_t callType, const char* command, const char* dataName,
                            EXITPARAM* parameters);
    /* Optional. An output card begins a burst. Its records end with this text, or have it between them; `size` 0: with
     * nothing. Whoever knows that other data lie before them sees to it that none grow together. The answer: whether
     * data of earlier bursts lie before them. */
    int32_t (*beginOutput)(void* user, int32_t card, const char* recordEnd, uint32_t size, int32_t isBetween);
    /* Written by the engine before burstDone: what a FAIL function said that ended the burst, or null. */
    const char* failText;
} MapEnvironment;

/* Called while a map runs, with a text to show or null. An answer of 0 asks the engine to stop (run code 1). */
typedef int32_t (*MessageCallback)(void* user, const char* text, MAPSTATUS* status);

/* Called for every call that leaves the engine (EXIT_CALL_...). An answer of 0 is a failure, told by nReturn and
 * szErrMsg of the record. `command` and `dataName` may be null. */
typedef int32_t (*ExitHook)(void* user, uint16_t callType, const char* command, const char* dataName,
                            EXITPARAM* parameters);

/* Bits of bTraceFlags. */
enum { TRACE_INPUT = 1, TRACE_RULES = 2, TRACE_SUMMARY = 4 };

/* Bits of bValidationFlags: errors that do not make data invalid. */
enum {
    IGNORE_RESTRICTION_ERRORS = 1,
    IGNORE_SIZE_ERRORS = 2,
    IGNORE_PRESENTATION_ERRORS = 4,
    SKIP_RESTRICTIONS = 8 /* restrictions are not even looked at */
};

/* The settings of a profiled run. */
typedef struct ProfileSettings {
    uint16_t wFunctionsOn;       /* list single calls of functions */
    uint16_t wTypesOn;           /* list types by rule */
    uint16_t wFunctionThreshold; /* show calls that took longer, in 1/100,000 s; 0xFFFF all */
    uint16_t wTypeThreshold;     /* the same for types */
    uint16_t wFunctionSummary;   /* sum up the functions */
    uint16_t wTypeSummary;       /* sum up the types */
    int32_t bDelimited;          /* commas between the columns, else aligned */
    const char* lpszFile;        /* the report's file */
} ProfileSettings;

/* How a map is loaded and run. */
typedef struct MapLoadSettings {
    CARDINFO* lpCardInfo;       /* overrides of cards, nCards of them */
    const char* lpszWorkPrefix; /* work files begin with it; null or empty: the work space stays in memory */
    const char* lpszTraceFile;  /* needed with TRACE_INPUT or TRACE_RULES */
    const char* lpszHfnFile;    /* file of the HANDLEIN function */
    uint32_t dwTraceFrom;       /* first traced input object, 0 from the first */
    uint32_t dwTraceTo;         /* last traced input object, 0 to the last */
    uint32_t dwPageSize;        /* bytes of a work-space page, 0 as the map needs */
    int32_t nCards;
    int32_t hAudit;           /* the environment's handle for burst data, -1 without */
    uint16_t wPageCount;      /* work-space pages, for input and output together */
    uint16_t wTraceInputCard; /* traced input card, from 1; 0 all */
    uint16_t wTraceRulesCard; /* traced output card, from 1; 0 all */
    int16_t wStopOnError;     /* 0 go on after an invalid input card; else stop once a card with that number or
                                 above fails */
    uint16_t wCenturyLookup;  /* year from which two-digit years count, 0 the current century */
    uint8_t bTraceFlags;      /* TRACE_INPUT ... */
    uint8_t bValidationFlags; /* IGNORE_RESTRICTION_ERRORS ... */
    uint8_t bAuditDataSized;  /* burst data tells too long from too short */
    uint8_t bCommandSwitch;   /* characters without a counterpart: 1 skip, 2 substitute, 0 as the map says */
    uint8_t bKeepWorkFiles;   /* the work files of input cards are left whole, so that later runs can reuse them */
    uint8_t bThreads;         /* that work on one large input card; 0 as many as the machine has processors */
    const ProfileSettings* lpProfile; /* null: no profiling */
} MapLoadSettings;

/* The text of a FAIL function that ended a run. The text is a block from BlockAlloc that the receiver frees. */
typedef struct FailTextRecord {
    char* lpszText;
    uint32_t dwLength;
} FailTextRecord;
