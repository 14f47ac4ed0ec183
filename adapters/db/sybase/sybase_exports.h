/* What sybaseadapter offers beside the exports of all database adapters. */

#pragma once

#include "adapters/db/database_adapter.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The databases of the server that the user can use: an array of blocks, in a block. -1026: there is none. */
WEFT_EXPORT int32_t DBS_BuildDatabaseList(DBCONN* connection, char*** names, int32_t* count);

#ifdef __cplusplus
}
#endif
