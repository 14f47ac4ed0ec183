/* What oracleadapter offers to designers beside the exports of all database adapters. */

#pragma once

#include "adapters/db/database_adapter.h"

/* A queue of messages. Each entry is one block with its texts, freed with BlockFree. */
typedef struct DBQUEUE {
    const char *lpszName, *lpszPayload, *lpszObjectType;
    struct DBQUEUE* lpNext;
} DBQUEUE;

#ifdef __cplusplus
extern "C" {
#endif

/* `options`: DB_LIST_ALL_OWNERS. Null: there is none, or it failed. */
WEFT_EXPORT DBQUEUE* DBS_BuildQueueList(DBCONN* connection, uint32_t options);

/* What an object type consists of, or the one element of a list. `column`: whose type it is, may be null. Without a
   type it is one column "RawData". -1007: there is no such type, or it has no parts. */
WEFT_EXPORT int32_t DBS_DescribeType(DBCONN* connection, DBCOLUMN** members, const char* type, const char* column,
                                     char** message, uint32_t options);

/* Whether changes in all these tables can start a query's map: `tables` are names, each with its zero, an empty one
   behind the last. When the statement names them all, `found` gets a block with them, else `all` does. */
WEFT_EXPORT int32_t DBS_GetTriggerableTables(const char* sql, const char* tables, char** found, char** all);

#ifdef __cplusplus
}
#endif
