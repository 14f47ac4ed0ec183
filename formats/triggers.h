/* Events between the adapters that watch for them, the resource manager and whoever runs maps when they arrive.
 *
 * The resource manager hands all file patterns to the file adapter as TriggerEntries, and gets TriggerEvents back, as
 * it gets them from all listening adapters. It passes them on in batches. Texts are valid during the callback.
 */
#pragma once

#include <stdint.h>

#include "host/file_state.h"

/* Something arrived for an input card of a watched map. */
typedef struct TriggerEvent {
    const char* lpszData;   /* full path of a file; else the card's command with " -event ID" behind it, by which the
                               run of the map gets what has arrived */
    const char* lpWildcard; /* what the wildcard in the card's source stood for; may be null */
    uint32_t dwWildcardLength;
    uint16_t wWatch; /* number of the watch: property QPI_MAP_WATCH_NUMBER of its map */
    uint16_t wCard;  /* index of the card among the map's inputs, from 0 */
} TriggerEvent;

/* A pattern of files that is to be watched. */
typedef struct TriggerEntry {
    const char* lpszPattern; /* folder and name; "*" and "?" in the name are wildcards */
    uint16_t wWatch, wCard;  /* as in the events that come of it */
    uint32_t dwLow, dwHigh;  /* marks of the watch's pending runs: properties 161 and 160 of its map */
    uint8_t bTaken;          /* a file goes with the run that reads it: whoever sent it must be done with it */
} TriggerEntry;

/* At lpv for the file adapter's SetFileAdapterExtras. */
typedef struct FileAdapterExtras {
    const char* lpszTrace;   /* path of its trace file, null or empty for none */
    const char* lpszTraceId; /* a text that tells this process's part of the trace */
    uint32_t dwListenCount;  /* files looked at in one go; 0 all */
    uint32_t dwSleepMilliseconds;
    uint32_t dwSpare;
    uint32_t dwSettleSeconds; /* so long a file lies that will be taken; one written anew within them rests as long */
    uint32_t bWatchHidden;
} FileAdapterExtras;

/* What has become of a run that reads a watched file, or of the file; wScope of the file adapter's NoteFileRun. */
enum {
    FILE_RUN_BEGINS = 1,
    FILE_RUN_ENDS = 2,
    FILE_RUN_OPENS = 3,
    FILE_RUN_IS_VOID = 4, /* it ends, and the file is to be told again */
    FILE_IS_PLACED = 5    /* by a run: it is whole, and nobody has to be waited for */
};

/* ... and of its journal; wScope of JournalFileTrigger. */
enum {
    JOURNAL_BEGINS = 1,
    JOURNAL_PLACES = 2, /* the status of an output has changed */
    JOURNAL_ENDS = 3,
    JOURNAL_REJECTS = 4,    /* not all outputs are wanted */
    JOURNAL_OPENS = 5,      /* an input */
    JOURNAL_SENDS = 6,      /* data are about to go to databases and servers */
    JOURNAL_HAS_SENT = 7,   /* they have arrived there */
    JOURNAL_SENDS_LATER = 8 /* nothing has: who is to get them is waited for */
};

/* How far an output has come. */
enum { JOURNAL_NOT_WRITTEN = 0, JOURNAL_BEING_PLACED = 5, JOURNAL_WRITTEN = 6 };

/* Bits of an output's kind. */
enum {
    JOURNAL_DROP = 1,
    JOURNAL_DROP_EMPTY = 2,
    JOURNAL_APPEND = 4,   /* to what is there */
    JOURNAL_KEEP_PART = 8 /* a log: of a run that came to nothing, what there is of it stays where it was written */
};

typedef struct JournalInput {
    const char* lpszPath;
    uint32_t dwSize, dwTime; /* bytes; time of its last change, seconds since 1970 */
    FileState read;          /* the file that the run has opened, from then on */
} JournalInput;

typedef struct JournalOutput {
    const char* lpszPath;
    const char* lpszNew; /* where it is written until the run is settled */
    uint16_t wStatus, wKind;
    uint32_t dwStatusAt; /* of the file adapter: where the status stands in the journal */
} JournalOutput;

/* What a triggered run takes and makes; at lpDataToApp for the file adapter's JournalFileTrigger. */
typedef struct JournalRecord {
    int32_t hFile; /* of the file adapter */
    uint16_t wInputs, wOutputs;
    JournalInput* lpInputs;
    JournalOutput* lpOutputs;
} JournalRecord;
