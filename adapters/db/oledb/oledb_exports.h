/* What oledbadapter offers beside the exports of all database adapters. */

#pragma once

#include "adapters/db/database_adapter.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Global transactions, for whoever coordinates several adapters. A thread connects, starts, opens sessions with
   QPI_ADAPT_GLOBAL_TX set and the map's QPI_MAP_GTX_MANAGER 2, and ends. 0, or below 0: -11 and -12 the commit or roll
   back failed and may be tried again, -20 a wrong argument or order. */

/* `configuration`: ",FILE" traces into the file; may be null. */
WEFT_EXPORT int32_t oledbadapterInitTXLib(const char* configuration, void** context);
WEFT_EXPORT int32_t oledbadapterConnectToTM(void* context);
WEFT_EXPORT int32_t oledbadapterDisconnectFromTM(void* context);
WEFT_EXPORT int32_t oledbadapterStartGlobalTX(QPIOBJ* map, void* context);
/* `action`: 0 commits, 1 rolls back. */
WEFT_EXPORT int32_t oledbadapterEndGlobalTX(QPIOBJ* map, void* context, int32_t action);
/* Why the thread's last end failed, as the database says it. */
WEFT_EXPORT const char* oledbadapterGetGlobalError(void);

/* The databases of a server: an array of blocks, in a block. 0 or -1075. */
WEFT_EXPORT int32_t DBS_BuildDatabaseList(DBCONN* connection, char*** names, int32_t* count);

WEFT_EXPORT int32_t DBS_InitializeDBAdapter(void); /* 0: there is nothing to do */

/* ---- A statement, step by step: execute, describe, bind, fetch until DB_NO_MORE_ROWS. The null pointers have no use.
   0 or below 0: `message`, which may be null, gets a block with the reason. */

WEFT_EXPORT int32_t DBS_ExecuteStmtDirect(DBCONN* connection, void* null, const char* sql, char** message,
                                          void* noBinds);
/* `columns`: a list as of DBS_DescribeQuery; null when the statement gives no rows. */
WEFT_EXPORT int32_t DBS_DescribeQueryStmt(DBCONN* connection, DBCOLUMN** columns, uint16_t* count, char** message,
                                          uint32_t options);
/* Only the first `count` columns get values. `areAllBound` is 1 when the result has so many. */
WEFT_EXPORT int32_t DBS_BindQuery(DBCONN* connection, void* null, DBCOLUMN* columns, uint16_t count,
                                  int32_t* areAllBound);
WEFT_EXPORT int32_t DBS_FetchRow(DBCONN* connection, void* null, DBCOLUMN* columns);
/* 0: values are texts already. */
WEFT_EXPORT int32_t DBS_ConvertData(DBCONN* connection, void* null, DBCOLUMN* column);

/* Whether changes in all these tables can start a query's map: the statement names them, and their rows have a key.
   `tables` are names, each with its zero, an empty one behind the last. `found` gets a block with them, else `others`
   does. 0 or a DatabaseResult, -1092 without a statement or names. */
WEFT_EXPORT int32_t DBS_GetTriggerableTables(DBCONN* connection, const char* sql, const char* tables, char** found,
                                             char** others);

#ifdef __cplusplus
}
#endif
