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
    DB_SOURCE, /* the data source, for servers "server\database" */
    DB_SERVER, /* these two: where the library's client takes them apart */
    DB_DATABASE,
    DB_TYPE = 1007, /* integer, see the front end's table */
    DB_TABLE,       /* text */
    DB_PROCEDURE,
    DB_STATEMENT,
    DB_ROW_COUNT, /* integer: rows that a driver may fetch at once */
    DB_COMMIT_AFTER,
    DB_BAD_DATA_FILE, /* text */
    DB_TRACE_FILE,    /* texts that only the trace tells */
    DB_TRIGGER,
    DB_AUDIT_FILE,
    DB_AUDIT = 1021,         /* integer: 1 there is an audit file, 3 it is that of the run */
    DB_AUDIT_APPENDS = 1022, /* integer */
    DB_LOGIN_TIME = 1023,    /* integers: seconds for the server to let the session in, and for each answer; 0: any */
    DB_QUERY_TIME = 1024,
};

enum DatabaseFlag {
    DB_UPDATE = 0x1,
    DB_DELETE_FIRST = 0x8,
    DB_COMMIT_CARD = 0x10,       /* at the end of every call */
    DB_COMMIT_STATEMENTS = 0x20, /* after every DB_COMMIT_AFTER rows, and at the end of a query */
    DB_NO_INSERT = 0x40,
    DB_KEEP_BAD_DATA = 0x200,
    DB_APPEND_BAD_DATA = 0x10000,
    DB_APPEND_TRACE = 0x40000,
    DB_UNSEEN_RELEASE = 0x20000, /* rows without a release character have that of formats/query_blocks.h */
};

/* Results above 0 and those that callers tell apart. */
enum DatabaseResult {
    DB_ALL_DATA = 2,         /* the last rows are in the stream */
    DB_ROWS_REJECTED = 1001, /* the others are in the table */
    DB_NO_INPUT = 1002,      /* the card was empty */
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
    DB_NOT_CONVERTED = -1073,
    DB_NO_TRIGGER = -1067, /* the card's trigger text is missing or wrong */
    DB_NO_RETURN_VALUE = -1084,
    DB_BAD_DATE = -1091,
    DB_NO_SAVEPOINTS = -1052,
    DB_NO_OBJECT = -1097, /* the value of an object or list is none */
    DB_NO_FIXED_GROUPS = -1098,
    DB_UNSUPPORTED_TYPE = -1100,
    DB_TRIGGER_NOT_MADE = -1103,
    DB_NO_KEY_COLUMNS = -1104,
    DB_NO_PARAMETERS = -1105,
    DB_NO_GLOBAL_TRANSACTION = -1106,
    DB_NO_TRIGGERS = -1108, /* changes in such a database start no maps */
    DB_CANCELLED = -1109,
    DB_EVENT_NOT_REGISTERED = -1302,
    DB_ROW_CUT_OFF = -2002,
    DB_BAD_DATA_NOT_WRITTEN = -10002,
};

typedef struct DBSETTINGS {
    const void* lpBlock;  /* a weft::QueryBlock with the data behind it; null for a rule without a query file */
    uint32_t dwFlags;     /* DatabaseFlag */
    QPIOBJ* hTrace;       /* may be null */
    uint32_t dwTraceMode; /* 1 everything, 2 errors only */
    /* A query whose rows are fetched in several calls; the owner of the settings ends it. */
    void* lpOpenQuery;
    void (*FreeOpenQuery)(void* query);
    /* Of a run that changes in tables have started: what their messages say. The end of the transaction settles them
       with the database, and sets this to null. */
    const char* lpszChanges;
    uint64_t qwRows; /* of the card's earlier bursts */
} DBSETTINGS;

typedef struct DBCONN DBCONN; /* a connection, at property 400 of the connection object */

/* Lists for whoever designs maps. Each entry is one block with its texts, freed with BlockFree. */
typedef struct DBNAME {
    const char* lpszName;
    struct DBNAME* lpNext;
} DBNAME;

enum DatabaseKind {
    DB_KIND_FIXED_TEXT,
    DB_KIND_WHOLE,
    DB_KIND_TEXT = 3,
    DB_KIND_FLOAT4,
    DB_KIND_FLOAT8,
    DB_KIND_BINARY = 7,
    DB_KIND_DECIMAL,
    DB_KIND_DATE = 12,
};

/* The parts of a group lie between its start and its end; of a list it is one, the element. */
enum DatabaseColumnFlag {
    DB_COLUMN_IN = 0x1,
    DB_COLUMN_OUT = 0x2,
    DB_COLUMN_IN_OUT = 0x4,
    DB_COLUMN_RETURN = 0x10,
    DB_COLUMN_GROUP_START = 0x1000,
    DB_COLUMN_GROUP_END = 0x2000,
    DB_COLUMN_LIST = 0x8000,
};

typedef struct DBCOLUMN {
    const char* lpszName;
    const char* lpszTypeName;          /* of groups */
    uint32_t dwWidth;                  /* characters in rows of fixed columns; of packed numbers bytes */
    uint32_t dwLongest;                /* what the database takes; 0: it does not tell */
    int32_t nKind;                     /* DatabaseKind */
    int32_t nType, nPrecision, nScale; /* as the database's client knows it */
    uint32_t dwFlags;                  /* DatabaseColumnFlag */
    int32_t nCharset;                  /* 9: UTF-16; 0: that of the card */
    uint8_t bNullable, bNotLoaded, bBinary, bPacked;
    uint8_t bNull; /* of the row that a library with DBS_FetchRow has got; the text lives until the next one */
    uint32_t dwLength;
    const char* lpValue;
    struct DBCOLUMN* lpNext;
} DBCOLUMN;

enum DatabaseSavepoint {
    DB_SAVEPOINT_SET,
    DB_SAVEPOINT_ROLL_BACK, /* to it; it stays */
    DB_SAVEPOINT_FORGET,    /* what was done since belongs to the work before it */
};

enum DatabaseListOption {
    DB_LIST_VIEWS = 0x20000,
    DB_LIST_SYNONYMS = 0x40000,
    DB_LIST_TABLES = 0x80000,
    DB_LIST_ALL_OWNERS = 0x10000, /* "owner.name" */
};
enum DatabaseDescribeOption {
    DB_DESCRIBE_NO_RESULT = 0x1, /* what a function returns only where it is asked for */
    DB_DESCRIBE_PACKED = 0x8,    /* exact numbers as packed ones */
    DB_DESCRIBE_DATES = 0x40,    /* dates as such, not as texts */
    /* Of OLE DB: texts of Unicode as such, whatever the variables KYX_HANDLE_NVARCHAR_AS_... say; or never. */
    DB_DESCRIBE_UNICODE = 0x400000,
    DB_DESCRIBE_NO_UNICODE = 0x800000,
};

#ifdef __cplusplus
extern "C" {
#endif

/* `list`: the caller's open connections, null at first. One for the same database and user is handed out again, and
   `isReused` tells so; a new one joins the list. Each of the last two may be null, `list` also: then it is always new.
   `message`, if it is not null, gets a block with the reason of a failure. */
WEFT_EXPORT int32_t GetDatabaseConnection(DBCONN** list, QPIOBJ* adapter, DBCONN** connection, char** message,
                                          int32_t* isReused);
/* Opens the session of a connection that a transaction's end has disconnected. */
WEFT_EXPORT int32_t DBS_ConnectToDatabase(QPIOBJ* adapter, DBCONN* connection, char** message);
/* Ends the session; what was not committed is rolled back, but with Sybase committed. It leaves the list that it
   joined. */
WEFT_EXPORT int32_t DBS_FreeConnection(DBCONN* connection);
/* 0 or -13: the session is gone. */
WEFT_EXPORT int32_t DBS_TestConnection(DBCONN* connection);
/* `adapter`: whose trace tells it; may be null. `disconnects`: the session ends, too. */
WEFT_EXPORT int32_t DBS_CloseTransaction(QPIOBJ* adapter, DBCONN* connection, int32_t rollBack, int32_t disconnects);
/* Does something with a point in the transaction that has a number from 1. 0 only asks whether the database can. */
WEFT_EXPORT int32_t DBS_Savepoint(DBCONN* connection, int32_t number, int32_t action);
/* These two do nothing. */
WEFT_EXPORT void Query(void);
WEFT_EXPORT int32_t SetDBTraceLevel(int32_t level);

/* ---- For whoever designs maps. A null list: there is nothing, or it failed; then `message`, which may be null, gets a
   block with the reason. No statement is run to describe it. */

WEFT_EXPORT int32_t DBS_BuildDSourceList(DBNAME** names, int32_t* count);
WEFT_EXPORT DBNAME* DBS_BuildTableList(DBCONN* connection, const char* schema, uint32_t options);
WEFT_EXPORT DBNAME* DBS_BuildProcedureList(DBCONN* connection, const char* schema, uint32_t options);
WEFT_EXPORT DBCOLUMN* DBS_DescribeQuery(DBCONN* connection, const char* sql, char** message, uint32_t options);
/* `surround`: what stands around names that need it; null or empty: what the database takes. */
WEFT_EXPORT DBCOLUMN* DBS_DescribeTable(DBCONN* connection, const char* table, const char* surround, char** message,
                                        uint32_t options);
/* `passing`: the DatabaseColumnFlags of the parameters that are wanted. */
WEFT_EXPORT DBCOLUMN* DBS_DescribeProcedure(DBCONN* connection, const char* procedure, char** message, uint32_t passing,
                                            uint32_t options, int32_t* returnsValue);
/* The parameters that "CALL name(?, 'literal')" exchanges with a card. */
WEFT_EXPORT DBCOLUMN* DescribeProcCall(DBCONN* connection, const char* call, uint32_t options);
/* The tables that a statement reads, each with its zero, an empty one behind the last; those of `owner` by name alone.
 */
WEFT_EXPORT int32_t DBS_GetTablesForStmt(DBCONN* connection, const char* owner, const char* sql, char** names);

/* ---- For the runs of maps. */

/* `isOpen`, which may be null, gets 1 when the call has begun a transaction that the caller is to end. */

/* The adapter's input stream into a table; once for each row into a procedure. */
WEFT_EXPORT int32_t LoadData(QPIOBJ* adapter, DBCONN* connection, int32_t* isOpen);
WEFT_EXPORT int32_t LoadProcData(QPIOBJ* adapter, DBCONN* connection, int32_t* isOpen);
/* The rows of a query, or the results of a procedure, into the output stream. 0: there is more for the next call. */
WEFT_EXPORT int32_t ExecuteSQL(QPIOBJ* adapter, DBCONN* connection, int32_t* isOpen);

/* ---- Changes in tables that start maps. Not all libraries have these. */

typedef struct DBTRIGGER {
    QPIOBJ* hAdapter;        /* of the card that waits: its messages tell what changed */
    const char* lpszTrigger; /* adapters/db/triggers/trigger_text.h */
    uint16_t wWatch, wCard;
    int32_t nSeconds; /* the longest wait */
    void* lpWatch;    /* the library's own; null at first */
} DBTRIGGER;

/* 1 makes the triggers in the database. 0 ends all waiting and takes away what no other server needs. */
WEFT_EXPORT int32_t DBS_BuildTrigger(DBTRIGGER* trigger, int32_t build);
/* 0 with a message in the adapter's collection, or 1: nothing came. */
WEFT_EXPORT int32_t DBS_WaitForTrigger(DBTRIGGER* trigger);
/* Ends a wait; from another thread. */
WEFT_EXPORT void DBS_InterruptTrigger(DBTRIGGER* trigger);

#ifdef __cplusplus
}
#endif
