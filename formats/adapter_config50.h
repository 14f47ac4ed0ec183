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
 * THE PARAMETER RECORD. Each adapter object has one, cleared when it is made and kept until it goes, so that an adapter
 * finds what it left there. In every call but those marked "null" these fields are set anew:
 *
 *     dwSize EXITPARAM_SIZE               lpszCmdLine     the adapter's command
 *     bRollback 1 when a failure of the   uRetryCount     total attempts
 *       map undoes the card's work        uRetryInterval  seconds
 *     wCleanupAction, wScope, uUnitSize   as the card says: 1 keep, 2 delete or do not create, 4 only with content,
 *                                         8 append; 1 map, 2 burst, 4 card; files of one call, 0 all
 *     bSource, bFromRule, wCardNum        which card, or rule, the call is for
 *     dwMapInstance, lpszMapDirectory     the run's number and the path of its map
 *     lpfnMS, lpMS                        a MessageCallback for status texts: lpfnMS(NULL, text, lpMS)
 *     wCommonTraceSwitch, ...             the map's common trace
 *     nReturn 0, szErrMsg empty
 *
 * lpv and lpAdaptParms hold the adapter's instance, which it makes in Parse, or else in Get or Put. The calls:
 *
 *     Initialise   null, when the plug-in is loaded. Of the file adapter also the start of its triggers: dwToLen
 *                  TriggerEntries (formats/triggers.h) at lpDataToApp, and at lpv a function void(EXITPARAM*) that
 * takes events: dwToLen TriggerEvents at lpv. Later calls add entries. Parse        The command is read; the instance
 * comes back in lpv and lpAdaptParms. QueryReuse   May the adapter use an open connection? lpAdaptParms is the instance
 * that opened it, lpv the one that asks; nReturn 1 yes, 0 no. The record is put back afterwards. The instance that
 * opened a connection lives as long as the connection. Connect      Opens the connection. Check        nReturn below 0
 * when the connection is dead. Get          Answers data in a block of BlockAlloc (lpDataFromApp, dwFromLen), or the
 * name of a file in szFile; dwRecords tells how many messages they were. bBurst comes in as the card is read; an
 * adapter clears it when it has no more. bCleanup set by the adapter asks for the cleanup call. Put          dwToLen
 * bytes at lpDataToApp. bCleanup as for Get. Get or Put   again with bCleanup 1 or 3, and in nReturn the outcome of the
 * map, 0 for success: the cleanup call, which completes or drops what the first call left open. lpv, lpAdaptParms and
 * the data of the first call are still there. 3 ends the work for good, 1 that of a burst. Disconnect   Closes the
 * connection. Without this entry: Connect with bCleanup 1, on the record that opened it. Free         The instance
 * goes. Pause, Continue   of triggers: null for all of them, or the record with the watch's number in dwToLen and
 *                  lpDataToApp null.
 *     Destroy      The record: triggers end, and no event comes once it returns. Null, when the plug-in goes.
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
