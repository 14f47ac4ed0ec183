/* The parameter record of every call that leaves a map run or enters the run library: EXIT, RUN, GET and PUT of the
 * rule language, XML card exits, adapters of the old form, and RunMap itself.
 *
 * Texts are UTF-8, both ways.
 *
 * The caller clears the record, sets dwSize and the fields that the call needs, and gets its answer in dwFromLen,
 * lpDataFromApp, nReturn and szErrMsg. Adapters of the old form may know the first EXITPARAM_BASE_SIZE bytes only.
 */
#pragma once

#include <stddef.h>
#include <stdint.h>

#define EXITPARAM_MESSAGE_SIZE 99 /* bytes of szErrMsg, its NUL included */
#define EXITPARAM_FILE_SIZE 260

struct ServiceTable;

typedef struct EXITPARAM {
    uint32_t dwSize;         /* EXITPARAM_SIZE; adapters take EXITPARAM_BASE_SIZE, too */
    uint32_t dwToLen;        /* bytes at lpDataToApp; from the engine 256 more, which the run library may fill */
    uint32_t dwFromLen;      /* bytes at lpDataFromApp */
    uintptr_t dwMapInstance; /* number of the map instance; for an unload notice the loaded map */
    void* lpv;           /* RunMap: the caller's record, see byCallerFlags; XML card exits: a uint16_t with the exit's
                            number; adapters: what they keep between the calls of one card; functions of libraries and
                            of Java: their arguments, an array of texts (char*) that ends with null */
    char* lpszCmdLine;   /* command of an adapter or exit */
    void* lpDataToApp;   /* data for the callee; for RunMap the command line */
    void* lpDataFromApp; /* data from the callee, a block from BlockAlloc that the receiver frees */
    uint32_t uRetryCount;
    uint32_t uRetryInterval; /* seconds */
    int32_t bRollback;
    int32_t bCleanup; /* 0 a call for data, else one that ends the card's work with the adapter */
    int32_t nReturn;  /* 0 success, below 0 failure; RunMap puts the return code of the last map here */
    char szErrMsg[EXITPARAM_MESSAGE_SIZE];
    uint8_t byCallerFlags;            /* EXIT_CALLER_RUN ...; a message never reaches into it */
    char szFile[EXITPARAM_FILE_SIZE]; /* a file whose content is the returned data */

    void* lpMapHandle;               /* the run's map object of the platform API */
    struct ServiceTable* lpInternal; /* services of the running engine instance */
    void* lpCmdStruct;               /* command record of an XML card exit */
    void* lpAdaptParms;              /* adapters: as lpv; RUN: what a chain of runs shares */
    void* lpContext;                 /* an adapter's connection; RUN: the resource manager's table */
    char* lpWildcard;                /* what a wildcard in the resource's name stood for */
    void* lpfnMS;                    /* the caller's status callback, a MessageCallback */
    void* lpMS;                      /* the status record for lpfnMS */
    uint32_t dwWildcardSize;         /* bytes at lpWildcard */
    char* lpszMapDirectory;          /* path of the running map */
    uint16_t wCardNum;
    uint16_t wCleanupAction;
    uint16_t wScope;   /* of the transaction: 1 map, 2 burst, 4 card */
    uint16_t wCharset; /* of the texts in the data that RUN returns or a put sends, when all have the same; else 0 */
    uint32_t uUnitSize;
    int32_t bBurst;                              /* the call belongs to a burst */
    int32_t bFromRule;                           /* the call comes from a rule, not from a card */
    int32_t bSource;                             /* the card is a source */
    uint32_t dwRecords;                          /* records fetched or written */
    char szCommonTraceFile[EXITPARAM_FILE_SIZE]; /* common trace of the adapters */
    uint16_t wCommonTraceSwitch;                 /* 1 each adapter's own, 2 none, 3 to szCommonTraceFile */
    uint16_t wCommonTraceAction;                 /* 2 append, else begin the file anew */
} EXITPARAM;

/* Bits of wCharset: beside texts the data hold numbers in binary form and the like; what a function of a library has
 * answered is a number, as its GetReturnType says. */
enum { EXIT_CHARSET_WITH_BYTES = 0x100, EXIT_CHARSET_OF_NUMBER = 0x200 };

enum { EXITPARAM_SIZE = sizeof(EXITPARAM), EXITPARAM_BASE_SIZE = offsetof(EXITPARAM, lpMapHandle) };

/* Bits of byCallerFlags: who calls RunMap. With RUN, LAUNCHER or MAP_GIVEN, lpv holds a RunCallerRecord. */
enum {
    EXIT_CALLER_RUN = 0x01,
    EXIT_CALLER_LAUNCHER = 0x02,
    EXIT_CALLER_COMMAND_SERVER = 0x04,
    EXIT_CALLER_MAP_GIVEN = 0x08
};

/* The kinds of external calls that an ExitHook receives. */
enum {
    EXIT_CALL_EXIT = 1,
    EXIT_CALL_DDEQUERY = 2,
    EXIT_CALL_RUN = 3,
    EXIT_CALL_DBQUERY = 4,
    EXIT_CALL_DBLOOKUP = 5,
    EXIT_CALL_GET = 6,
    EXIT_CALL_PUT = 7,
    EXIT_CALL_XML = 8, /* an XML card exit, as are XML_SCHEMA and XML_SCHEMA_SECOND: lpv names the exit */
    EXIT_CALL_FUNCTION_LIBRARY = 9,
    EXIT_CALL_JAVA = 10,
    EXIT_CALL_XML_SCHEMA = 11,
    EXIT_CALL_XML_SCHEMA_SECOND = 12
};

/* The numbers of the XML card exits. Types written or imported as XML constructs have a library of their own, those
 * that a schema backs another: see TypeRecord::IsOfSchema. */
enum {
    XML_EXIT_VALIDATE_OUTSIDE = 0,
    XML_EXIT_VALIDATE = 1,
    XML_EXIT_ITEM_DATA = 2,
    XML_EXIT_GROUP_START = 3,
    XML_EXIT_GROUP_END = 4,
    XML_EXIT_TERMINATE_MAP = 5,
    XML_EXIT_SYNTAX = 6,
    XML_EXIT_START_LIBRARY = 7,
    XML_EXIT_END_LIBRARY = 8,
    XML_EXIT_VALIDATE_SCHEMA = 9,
    XML_EXIT_SCHEMA_ITEM_DATA = 10,
    XML_EXIT_SCHEMA_GROUP_START = 11,
    XML_EXIT_SCHEMA_GROUP_END = 12,
    XML_EXIT_FREE_INSTANCE = 13,
    XML_EXIT_ERROR_TEXT = 14,
    XML_EXIT_VALIDATE_SCHEMA_SECOND = 15, /* the data come from an adapter that knows their structure */
    XML_EXIT_SCHEMA_SYNTAX = 16,
    XML_EXIT_SCHEMA_TERMINATE_MAP = 17,
    XML_EXIT_SCHEMA_FREE_INSTANCE = 18,
    XML_EXIT_SCHEMA_ERROR_TEXT = 19
};
