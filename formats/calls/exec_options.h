/* The execution options of a map: audit log, trace, work space, century, validation, retry and warnings.
 *
 * The map source store hands them out and takes them in, the compiler writes them into the compiled map, the engine
 * reads them back from there, and the run library starts every run from them. System files store the record as it
 * stands, so its layout is fixed to the byte.
 */
#pragma once

#include <stddef.h>
#include <stdint.h>

#define EXEOPTS_TEXT_SIZE 264 /* bytes of each text field, its NUL included */

/* When a part of the audit log is written. */
enum { AUDIT_NEVER = 0, AUDIT_ALWAYS = 1, AUDIT_ON_ERROR = 2, AUDIT_ON_WARNING = 3 };
/* Parts of dwDataLog. */
enum {
    DATA_AUDIT = 0xFFFF,             /* AUDIT_NEVER ... */
    DATA_AUDIT_EXACT_SIZES = 0x10000 /* tells too long from too short */
};
/* Halves of dwTraceFlags: the low one is the input trace, the high one that of the rules, which has no range. */
enum { TRACE_ALL = 1, TRACE_ONE_CARD = 2, TRACE_RANGE = 3 };
/* Values of nWorkFileType. */
enum { WORK_FILES_OF_MAP = 0 /* named after it */, WORK_FILES_UNIQUE = 1, WORK_IN_MEMORY = 2 };

/* All words named b... are 0 or 1. */
typedef struct EXEOPTS {
    uint32_t dwTraceFlags;   /* TRACE_ALL ... */
    uint32_t dwTraceInStart; /* first object of the traced range */
    uint32_t dwTraceInEnd;   /* last object of the traced range */
    uint32_t dwFailFlags;    /* for warning kind k, 0 to 7: bit k the map fails, bit k + 16 the warning is ignored */
    int32_t nWorkFileType;   /* WORK_FILES_OF_MAP ... */
    int32_t bAuditOn;        /* write the audit log */
    int32_t bUniqueLog;      /* give the audit log a unique name */
    uint32_t dwDataLog;      /* data of each burst: DATA_AUDIT ... */
    int32_t bAppendLog;      /* append to the audit log */
    uint32_t dwAuditLog;     /* execution summary: AUDIT_NEVER ..., as the next three */
    uint32_t dwMSAudit;      /* the map's settings */
    uint32_t dwCSAudit;      /* the cards' settings */
    uint32_t dwBurstAudit;   /* execution of each burst */
    int32_t bUseQMCforAudit; /* the audit log goes to the compiled map's folder, else to szAuditDir */
    int32_t bTraceOn;        /* write the trace */
    int32_t bUseQMCforTrace; /* the trace goes to the compiled map's folder, else to szTraceDir */
    int32_t bDefaultAuditFileName; /* the audit log has its default name */
    int32_t bTraceMemory;          /* only kept */
    int32_t bTraceIn;              /* trace the input content */
    int32_t bTraceOut;             /* trace the rules */
    int32_t bCardSummary;          /* trace a summary of each card */
    int32_t bStopOnFirstError;     /* custom validation stops at the first error */
    int32_t nRestrictions;         /* restriction errors: 0 count, 1 are ignored, 2 are ignored without a warning */
    int32_t bOmitPresentation;     /* ignore presentation errors */
    int32_t bOmitSize;             /* ignore size errors */
    int32_t bDeleteWorkFiles;      /* delete work files after the run */
    int32_t bUseQMCforWork;        /* work files go to the compiled map's folder, else to szWorkDir */
    int32_t bBurstRestart;         /* restart failed bursts */
    int32_t bMemoryLog;            /* keep the audit log in memory */
    int32_t bMemoryActionSized;    /* an audit log in memory is handed back with its length in front */
    int32_t bMapRetry;             /* try again to open files that are in use */
    int32_t bCustomValidation;     /* the five validation settings above hold */
    int32_t bCenturySwitch;        /* two-digit years follow wDateResolution, else the current century */
    int32_t bEveryMapWarning;      /* one handling for all warnings */
    int32_t bUniqueWorkFilePrefix; /* only kept */
    int32_t bDefaultTraceFileName; /* the trace file has its default name */
    uint16_t wDateResolution;      /* the year from which a window of a hundred years runs */
    uint16_t wTraceICardNo;        /* card of an input trace of one card, from 1 */
    uint16_t wTraceOCardNo;        /* card of a rules trace of one card, from 1 */
    uint16_t wRetryCount;          /* attempts of bMapRetry */
    uint16_t wRetryInterval;       /* seconds between two attempts */
    uint16_t wPageSizeInK;         /* size of a work-space page in KiB */
    uint16_t wPageCount;           /* number of work-space pages */
    uint16_t wBurstErrorLimit;     /* failed bursts after which a restarting map gives up */
    char szAuditDir[EXEOPTS_TEXT_SIZE];      /* folder and name of the audit log, in the system code page */
    char szTraceDir[EXEOPTS_TEXT_SIZE];      /* folder and name of the trace file */
    char szWorkDir[EXEOPTS_TEXT_SIZE];       /* folder of the work files */
    char szAdptTraceFile[EXEOPTS_TEXT_SIZE]; /* common trace file of the adapters; set at run time only */
    uint16_t wAdptTraceSwitch; /* common adapter trace: 1 each adapter's own, 2 none, 3 to szAdptTraceFile */
    uint16_t wAdptTraceAction; /* 2 append to szAdptTraceFile, else begin it anew */
    uint8_t byCPSubstitute;    /* characters without a counterpart: 1 are substituted, 0 are skipped */
    uint8_t reserved[3];
} EXEOPTS;

#ifdef __cplusplus
static_assert(sizeof(EXEOPTS) == 1224, "system files store this record");
static_assert(offsetof(EXEOPTS, nRestrictions) == 88 && offsetof(EXEOPTS, wDateResolution) == 144 &&
                  offsetof(EXEOPTS, szAuditDir) == 160 && offsetof(EXEOPTS, byCPSubstitute) == 1220,
              "system files store this record");
#endif
