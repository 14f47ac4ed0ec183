/* What a database adapter library offers: odbcadapter, oledbadapter ... each export it for one kind of database.
 *
 * The adapter object tells what is wanted by its properties (enum DatabaseProperty) and by the DBSETTINGS at
 * QPI_ADAPT_PRIVATE; data lie in its streams. One call at a time uses a connection. Results below 0 are failures;
 * their texts are in the adapter's error (QPI_ERROR_MSG).
 */

#pragma once

#include <stdint.h>

#include "host/export.h"
#include "platform/objects.h"

/* Properties of the adapter object beside those that all adapters have. */
enum DatabaseProperty {
    DB_USER = 1000, /* text */
    DB_PASSWORD,
    DB_SOURCE,   /* the data source, for servers "server\database" */
    DB_SERVER,   /* these two: where the library's client takes them apart */
    DB_DATABASE,
    DB_TYPE = 1007, /* integer, see the front end's table */
    DB_TABLE,       /* text */
    DB_PROCEDURE,
    DB_STATEMENT,
    DB_ROW_COUNT, /* integer: rows that a driver may fetch at once */
    DB_COMMIT_AFTER,
    DB_BAD_DATA_FILE, /* text */
};

enum DatabaseFlag {
    DB_UPDATE = 0x1,
    DB_DELETE_FIRST = 0x8,
    DB_COMMIT_CARD = 0x10,      /* at the end of every call */
    DB_COMMIT_STATEMENTS = 0x20, /* after every DB_COMMIT_AFTER rows, and at the end of a query */
    DB_NO_INSERT = 0x40,
    DB_KEEP_BAD_DATA = 0x200,
    DB_APPEND_BAD_DATA = 0x10000,
};

/* Results above 0 and those that callers tell apart. */
enum DatabaseResult {
    DB_ALL_DATA = 2,          /* the last rows are in the stream */
    DB_ROWS_REJECTED = 1001,  /* the others are in the table */
    DB_NO_INPUT = 1002,       /* the card was empty */
    DB_NO_MORE_ROWS = 1066,
    DB_NO_MEMORY = -1001,
    DB_NO_STATEMENT = -1003,
    DB_CONNECT_FAILED = -1005,
    DB_PREPARE_FAILED = -1006,
    DB_DESCRIBE_FAILED = -1007,
    DB_EXECUTE_FAILED = -1009,
    DB_VALUE_TOO_LONG = -1011,
    DB_KEYS_DO_NOT_FIT = -1017,
    DB_FETCH_FAILED = -1029,
    DB_NO_RESULT = -1030,
    DB_LONG_VALUE_FAILED = -1031,
    DB_BAD_CALL = -1034,
    DB_NO_COLUMNS = -1037,
    DB_COMMIT_FAILED = -1058,
    DB_ROLLBACK_FAILED = -1059,
    DB_NOTHING_TO_SET = -1060,
    DB_COLUMNS_CHANGED = -1061,
    DB_NO_PRESENTATION = -1062,
    DB_NO_SETTINGS = -1065,
    DB_NO_RETURN_VALUE = -1084,
    DB_BAD_DATE = -1091,
    DB_UNSUPPORTED_TYPE = -1100,
    DB_NO_PARAMETERS = -1105,
    DB_NO_GLOBAL_TRANSACTION = -1106,
    DB_CANCELLED = -1109,
    DB_ROW_CUT_OFF = -2002,
    DB_BAD_DATA_NOT_WRITTEN = -10002,
};

typedef struct DBSETTINGS {
    const void* lpBlock; /* a weft::QueryBlock with the data behind it; null for a rule without a query file */
    uint32_t dwFlags;    /* DatabaseFlag */
    QPIOBJ* hTrace;      /* may be null */
    uint32_t dwTraceMode; /* 1 everything, 2 errors only */
    /* A query whose rows are fetched in several calls; the owner of the settings ends it. */
    void* lpOpenQuery;
    void (*FreeOpenQuery)(void* query);
} DBSETTINGS;

typedef struct DBCONN DBCONN; /* a connection, at property 400 of the connection object */

#ifdef __cplusplus
extern "C" {
#endif

WEFT_EXPORT int32_t GetDatabaseConnection(QPIOBJ* adapter, DBCONN** connection);
/* Ends the session; what was not committed is rolled back. */
WEFT_EXPORT int32_t DBS_FreeConnection(DBCONN* connection);
/* 0 or -13: the session is gone. */
WEFT_EXPORT int32_t DBS_TestConnection(DBCONN* connection);
WEFT_EXPORT int32_t DBS_CloseTransaction(QPIOBJ* adapter, DBCONN* connection, int32_t rollBack);

/* The adapter's input stream into a table; once for each row into a procedure. */
WEFT_EXPORT int32_t LoadData(QPIOBJ* adapter, DBCONN* connection);
WEFT_EXPORT int32_t LoadProcData(QPIOBJ* adapter, DBCONN* connection);
/* The rows of a query, or the results of a procedure, into the output stream. 0: there is more for the next call. */
WEFT_EXPORT int32_t ExecuteSQL(QPIOBJ* adapter, DBCONN* connection);

#ifdef __cplusplus
}
#endif
