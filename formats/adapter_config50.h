/* Adapter plug-ins of the old form: entries found by name, each called with one parameter record.
 *
 * Such a plug-in exports two records: <adapter>_config, a QPI_ADAPTER_CONFIG (platform/adapters.h) without functions,
 * and <adapter>_config50, which names its entries:
 *
 *     int32_t BatchGetFile(EXITPARAM* call);
 *     ADAPTER_CONFIG50 batchadapter_config50 = {
 *         .size = ADAPTER_CONFIG50_LAYOUT, .lpszGet = "BatchGetFile", .lpszPut = "BatchPutFile"};
 *
 * Entries answer through nReturn (below 0 failure, above 0 success with a warning) and szErrMsg; what they return is
 * not looked at. Without lpszParse, the plug-in needs neither lpszQueryReuse nor lpszConnect.
 *
 * THE PARAMETER RECORD. Each adapter object has one, which begins cleared with each new unit of work, so that an
 * adapter finds in its later calls what it left there in the first one. Before every call but those marked "null" these
 * fields are set anew:
 *
 * - dwSize: EXITPARAM_SIZE
 * - lpszCmdLine: the adapter's command
 * - bRollback: 1 when a failure of the map is to undo the card's work
 * - uRetryCount, uRetryInterval: attempts, seconds
 * - wCleanupAction: 1 keep or create, 2 delete or do not create, 4 only with content, 8 append
 * - wScope: of the transaction, 1 map, 2 burst, 4 card
 * - uUnitSize: files or messages of one call, 0 for all
 * - bSource, bFromRule, wCardNum: what the call is for
 * - dwMapInstance, lpszMapDirectory: the run's number, the path of its map
 * - lpfnMS, lpMS: a MessageCallback for status texts, to be called as lpfnMS(NULL, text, lpMS)
 * - wCommonTraceSwitch and what follows it: the map's common trace
 * - nReturn 0, szErrMsg and szFile empty
 *
 * lpv and lpAdaptParms hold the adapter's instance, which it makes in Parse, or else in Get or Put. The calls:
 *
 * - Initialise: null, when the plug-in is loaded. Of the file adapter also the start of its triggers: dwToLen
 *   TriggerEntries (formats/triggers.h) at lpDataToApp, and at lpv a function void(EXITPARAM*) that takes events, as
 *   dwToLen TriggerEvents at its lpv. Later calls add entries.
 * - Parse: the command is read; the instance comes back in lpv and lpAdaptParms.
 * - QueryReuse: may the adapter use an open connection? lpAdaptParms is the instance that opened it, lpv the one that
 *   asks; nReturn 1 yes, 0 no. An instance lives as long as the connection that it opened.
 * - Connect: opens the connection. What it leaves in lpContext is there in all calls that use the connection.
 * - Check: nReturn below 0 when the connection is dead.
 * - Get: gives data in a block of BlockAlloc (lpDataFromApp, dwFromLen), or the name of a file in szFile; dwRecords
 *   tells how many messages they were. bBurst comes in when the card is read in bursts; the adapter clears it when it
 *   has no more. bCleanup, set by the adapter, asks for the cleanup call. lpDataToApp holds data of a rule's call.
 * - Put: dwToLen bytes at lpDataToApp. When they are much, szFile names a file that holds them, too, until other data
 *   are sent; it is faster to read. bCleanup as for Get.
 * - Get or Put again, with bCleanup 1 to complete the work and nReturn 0, or with bCleanup 3 to drop it and in nReturn
 *   the code of the map: the cleanup call. What the first call left, and the data that were sent, are still there.
 * - Disconnect: closes the connection. Without this entry: Connect with bCleanup 1, on the record that opened it.
 * - Free: the instance goes.
 * - Pause, Continue: of triggers. Null for all of them, or the record with a watch's number in dwToLen and lpDataToApp
 *   null.
 * - Destroy: with a record, triggers end, and no event comes once it returns. Null when the plug-in goes.
 *
 * Calls for one connection come from one thread.
 */
#pragma once

#include <stdint.h>

#include "formats/calls/exit_param.h"

enum { ADAPTER_CONFIG50_LAYOUT = 52 }; /* tells the form, not its bytes */

/* Names of entries; null or empty where there is none. */
typedef struct ADAPTER_CONFIG50 {
    uint32_t size; /* ADAPTER_CONFIG50_LAYOUT */
    const char* lpszInitialise;
    const char* lpszDestroy;
    const char* lpszGet;
    const char* lpszPut;
    const char* lpszPause;
    const char* lpszContinue;
    const char* lpszParse;
    const char* lpszQueryReuse;
    const char* lpszConnect;
    const char* lpszDisconnect;
    const char* lpszCheck;
    const char* lpszFree;
} ADAPTER_CONFIG50;

typedef int32_t (*OldAdapterEntry)(EXITPARAM* call);
