// Database query files (.qdq): the databases, queries and tables that the cards of maps name.
//
//     void* block;
//     int32_t size;
//     int status = RetrieveQueryInfo("shop.qdq", "orders", "shop", nullptr, tree, type, &size, &block, kLinuxRow);
//     if (status == 0) ...    // a QueryBlock (formats/query_blocks.h), to be freed with BlockFree
//
// Texts are UTF-8. Results are 0 or one of QueryFileStatus; there is no block then. `lineEndMode` is the row of the
// compiler's table of platforms, which decides what <NL> is. May be called from several threads.

#pragma once

#include <cstdint>

#include "host/export.h"

enum QueryFileStatus : int {
    kQueryFileMemory = -1001,
    kQueryFileRead = -1012,
    kQueryFileUnreachable = -1013,  ///< of BuildDBQueryList
    kQueryFileNoQuery = -1025,
    kQueryFileNoDatabase = -1026,
    kQueryFileInvalid = -1041,
    kQueryFileArgument = -1069,
    kQueryFileKey = -1081,    ///< a line is not the key that is due there
    kQueryFileNoRow = -1095,  ///< the type tree has no group of a row
    kQueryFileOpen = -10003,
};

/// Nodes of the lists below, each one block.
struct QueryEntry {
    char *lpszName, *lpszDatabase, *lpszStatement, *lpszTrigger;
    char* lpszTables;  ///< each with its zero, an empty one behind the last
    QueryEntry* lpNext;
};
struct DatabaseEntry {
    char szType[16];
    int32_t bQualified;
    uint16_t wPlatform;  ///< 1 Windows ... 11 Linux; 0 when the file does not tell
    char szSurround[4];
    char *lpszName, *lpszDesignSource, *lpszUser, *lpszPassword, *lpszRunSource, *lpszPlan, *lpszSubsystem;
    DatabaseEntry* lpNext;
};

extern "C" {

/// Why the calling thread's last question failed, or what its block has no room for; for people. Lives until its next
/// one.
WEFT_EXPORT const char* GetQueryFileFault();

/// How to reach a database: the texts of kDatabaseBlockMark. `tail` null: what stands behind a ":" in `database`.
WEFT_EXPORT int RetrieveDBInfo(const char* path, const char* database, const char* tail, int32_t* length, void** block);

/// A query with its rows as the type tree has them. `database` null: the first query of that name. `extra`: the card's
/// options; with them path and query may be null, and the block holds just these. `tree` 0: no columns.
WEFT_EXPORT int RetrieveQueryInfo(const char* path, const char* query, const char* database, const char* extra,
                                  uint32_t tree, uint16_t type, int32_t* size, void** block, uint32_t lineEndMode);

/// The same for a table. One that the file does not name has no keys.
WEFT_EXPORT int RetrieveDBTableInfo(const char* path, const char* database, const char* table, const char* extra,
                                    uint32_t tree, uint16_t type, int32_t* size, void** block, uint32_t lineEndMode);

/// All queries and databases of a file; a null list is not wanted. What was read before an error is in the lists. The
/// others are for lists that nobody reads yet: null.
WEFT_EXPORT int BuildDBQueryList(const char* path, QueryEntry** queries, DatabaseEntry** databases, void* keys,
                                 void* overrides, void* variables, void* typeTrees, int32_t swapSources);
WEFT_EXPORT void FreeDBQueryList(QueryEntry* first);
WEFT_EXPORT void FreeDBList(DatabaseEntry* first);
}
