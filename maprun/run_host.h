/* Running maps for a host that watches over them, such as the Launcher: it hears of every file before it is opened and
 * after it has its place, may refuse or end runs, and removes sources itself.
 *
 *     RunHost host = {.user = &run, .begins = OnBegin, .ends = OnEnd, .nInstance = 17};
 *     uint16_t code = RunHostedMap(set, map, &host, &options, cards, cardCount, message, sizeof message);
 *
 * Maps that the RUN function starts below get the same record, with a depth of their own. All functions are called on
 * the thread that runs the map; texts and records are valid during the call.
 */
#pragma once

#include <stdint.h>

#include "formats/calls/card_info.h"
#include "formats/trace_callback.h"
#include "host/file_state.h"

/* A file that the run may write, and a source that may be removed. */
typedef struct HostFile {
    const char* lpszPath;
    const char* lpszNew; /* what is written until the run is settled; null for a source that is only read */
    uint16_t wCard;      /* from 1 over the whole map, input cards first, as in all calls below; 0 the audit log */
    uint8_t bInput;
    uint8_t bAppends; /* the new data are added to what is there */
} HostFile;

typedef struct RunStart {
    int32_t nInstance;
    int32_t nDepth; /* 0 the host's own run; above: a map that RUN called */
    const char* lpszMap;
    const char* lpszWorkPrefix; /* beginning of the names of work files; null: none that others could meet */
    const CARDINFO* lpCards;
    int32_t nCards;
    const HostFile* lpFiles;
    int32_t nFiles;
} RunStart;

/* How a card ended, in the order of RunStart. */
typedef struct RunEndCard {
    uint32_t dwBytes;       /* at most 0xFFFFFFFF */
    uint32_t dwTime;        /* of the data, seconds since 1970 */
    int32_t nStatus;        /* what the card's adapter returned; below 0 a failure */
    int64_t nModified;      /* when a source had been written that the run opened, nanoseconds since 1970; else 0 */
    const char* lpszBackup; /* the file of its own that has the card's data now; else empty */
    int32_t bWritten;       /* somebody wrote the source while the map ran, or was about to: the run is void */
    uint32_t dwWrong;       /* records of a source */
} RunEndCard;

typedef struct RunEnd {
    int32_t nInstance, nDepth;
    int32_t nCode;      /* the run code; a warning that fails the map is negative */
    int32_t bSucceeded; /* with a warning that the map lets pass, too */
    /* The first file that failed and why, the text of a FAIL function, or a line for each of the first objects that are
     * wrong; may be empty. */
    const char* lpszTrouble;
    const RunEndCard* lpCards;
    int32_t nCards; /* 0 when the run ended before its cards were known */
    /* A connection broke before anything was stored: so often the run may be tried again, after so many seconds. */
    int32_t nAttempts, nInterval;
    /* Nothing was stored, as a source was not whole. It is mapped again once it is closed, and nothing has failed. 2
     * when rules had sent something by then. */
    int32_t nVoid;
    /* It met the work of others, as in a deadlock, and nothing was stored: it may soon be tried again, before those. */
    int32_t bHadConflict;
} RunEnd;

/* Kinds of exitFailed. */
enum {
    HOST_EXIT_SOURCE = 1, /* GET of a rule or a card */
    HOST_EXIT_TARGET = 2, /* PUT */
    HOST_EXIT_RUN = 3,
    HOST_EXIT_DBQUERY = 4,
    HOST_EXIT_DBLOOKUP = 5,
    HOST_EXIT_OTHER = 6
};

/* What a run is at. */
enum {
    HOST_AT_SOURCE = 1, /* an adapter gets an input card */
    HOST_AT_INPUT = 2,  /* input cards are read and checked */
    HOST_AT_TARGET = 3, /* an adapter takes an output card */
    HOST_AT_OUTPUT = 4, /* output cards are built */
    HOST_AT_RUN = 5,    /* a rule runs another map */
    HOST_AT_EXIT = 6,   /* a rule calls a library or a database */
    HOST_AT_PUT = 7,    /* a rule hands data to an adapter */
    HOST_AT_END = 8     /* the map has run: adapters end their work, files take their places */
};

/* Any function may be null. */
typedef struct RunHost {
    void* user;        /* first argument of all functions but trace */
    int32_t nInstance; /* the host's number of the run; maps that it calls have the same */
    /* Nothing is open yet. 0, or the run code with which the run ends at once; `ends` is then called as well. */
    int32_t (*begins)(void* user, const RunStart* run);
    void (*ends)(void* user, const RunEnd* run);                     /* everything is settled */
    void (*opens)(void* user, uint16_t card, const FileState* file); /* a source that is a plain file; at depth 0 */
    int32_t (*goesOn)(void* user); /* 0 ends waiting for what is in use or does not answer */
    /* Before another attempt, and when its time has come: it begins once that returns. Maybe on another thread. With 0
     * seconds, somebody is silent, and the run goes on waiting for him. */
    void (*waits)(void* user, int32_t seconds, const char* why);
    void (*waited)(void* user);
    /* A new file is about to take its place (JOURNAL_BEING_PLACED of formats/triggers.h), or has it (JOURNAL_WRITTEN).
     * Not told when it could not, nor of maps that rules run. */
    void (*placing)(void* user, int32_t instance, uint16_t card, int32_t state);
    void (*placed)(void* user, const char* path); /* a file of a card or a rule, also of maps that rules run */
    /* Some new files are not wanted, as the run or a card failed. Told before the next one is placed, maybe twice. */
    void (*rejects)(void* user);
    /* A source that is done with: the file that the run has read, and no other. 0 or an error number. */
    int32_t (*remove)(void* user, const char* path, const FileState* read);
    /* Whether an input card takes a source that has this path by now. Null: it does not. */
    int32_t (*takes)(void* user, uint16_t card, const char* path);
    /* Whether data are on their way to databases and servers: JOURNAL_SENDS, JOURNAL_SENDS_LATER or JOURNAL_HAS_SENT.
     * Not told when there are none. */
    void (*sends)(void* user, int32_t action);
    void (*exitFailed)(void* user, int32_t kind, int32_t code, const char* name);
    /* HOST_AT_..., and the name of what is called. Card 0 when a rule calls: it is that of the card told before. */
    void (*at)(void* user, int32_t phase, uint16_t card, const char* name);
    /* A rule calls what may crash: EXIT_CALL_..., and who is called. 0 and an empty text once it is back. */
    void (*calls)(void* user, int32_t callType, const char* callee);
    TraceCallback trace;
    const char* lpszAdapterTrace; /* the adapters' common trace file, or null */
    int32_t nAdapterTrace;        /* map property 165: 1 each adapter's own, 2 none, 3 the common file */
    int32_t nAdapterTraceAction;  /* map property 166: 2 append to it, else begin it anew */
    /* Texts of cards hold no resource names any more, and no other spelling of a path is looked for. Only at depth 0.
     */
    int32_t bTextsAreFinal;
    /* Of what goes where, for the start after a crash. Else the run notes it beside its sources. */
    int32_t bKeepsJournal;
} RunHost;
