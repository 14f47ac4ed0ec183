/* What sybaseadapter offers beside the exports of all database adapters. */

#pragma once

#include "adapters/db/database_adapter.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The databases of the server that the user can use: an array of blocks, in a block. -1026: there is none. */
WEFT_EXPORT int32_t DBS_BuildDatabaseList(DBCONN* connection, char*** names, int32_t* count);

WEFT_EXPORT int32_t DBS_InitializeDBAdapter(void); /* 0: there is nothing to do */

/* For a program that has a context of the server's client by itself: with these for its messages (CS_CLIENTMSG_CB,
   CS_SERVERMSG_CB) they come into the trace of the connection that they are about. CS_SUCCEED. */
WEFT_EXPORT int32_t DBS_ClientLibMsgErr_CB(void* context, void* connection, void* message);
WEFT_EXPORT int32_t DBS_ServerMsgErr_CB(void* context, void* connection, void* message);

#ifdef __cplusplus
}
#endif
