/* The file adapter: tells when files arrive in folders, and keeps journals of the runs that take them.
 *
 * The resource manager starts and ends the watching by the names in fileadapter_config50; the Launcher calls the other
 * entries by name. Their records are those of formats/triggers.h. A file is told once, when it is whole, and again when
 * it was written anew, whatever names it gets. What is written within the settle time is told when it has rested as
 * long, and not at all when the run has read it.
 */
#pragma once

#include "formats/calls/exit_param.h"
#include "host/export.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Watches dwToLen TriggerEntries at lpDataToApp, beside those of earlier calls, and calls void(EXITPARAM*) at lpv with
 * dwToLen TriggerEvents at lpv. The first call also settles the runs that a crash left open.
 * 0; -3 the journal folder cannot be used, -10 watches of one folder have different marks, -11 another record. */
WEFT_EXPORT int32_t InitFileTriggers(EXITPARAM* call);
/* All watches for null, or for a count in dwToLen with any lpDataToApp; else the watch in dwToLen. -12: no such one. */
WEFT_EXPORT int32_t PauseFileTriggers(EXITPARAM* call);
WEFT_EXPORT int32_t ContinueFileTriggers(EXITPARAM* call);
/* Stop ends the watching soon; Destroy returns when it has ended, and no event comes any more. */
WEFT_EXPORT int32_t StopFileTriggers(EXITPARAM* call);
WEFT_EXPORT int32_t DestroyFileTriggers(EXITPARAM* call);

/* FileAdapterExtras at lpv; before InitFileTriggers. */
WEFT_EXPORT int32_t SetFileAdapterExtras(EXITPARAM* call);
/* The folder of the journals is lpszMapDirectory; before InitFileTriggers. */
WEFT_EXPORT int32_t SetJournalDir(EXITPARAM* call);
/* The run dwMapInstance with its JournalRecord at lpDataToApp: JOURNAL_... at wScope has happened to it, or to its
 * output or input wCardNum. -4: the journal cannot be written. */
WEFT_EXPORT int32_t JournalFileTrigger(EXITPARAM* call);
/* Removes the file lpszCmdLine, if it is still as the FileState at lpDataToApp; the next one of its name is a new one.
 * -1: it cannot be removed, and nReturn tells why. */
WEFT_EXPORT int32_t FileDelete(EXITPARAM* call);

/* A run of the watch dwToLen reads the file lpszCmdLine, or has put it in its place: FILE_... at wScope. For
 * FILE_RUN_OPENS its FileState is at lpDataToApp: 1 when that file was told for a later run, which will find nothing.
 */
WEFT_EXPORT int32_t NoteFileRun(EXITPARAM* call);

#ifdef __cplusplus
}
#endif
