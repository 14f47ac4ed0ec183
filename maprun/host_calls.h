// What a run tells the host that watches over it, if there is one (run_host.h).

#pragma once

#include "maprun/run_records.h"

namespace weft::maprun {

/// Names the new files that the run will write, so that the host knows them before the first one is opened.
void NameNewFiles(const RunCall& call, MapRun& map);

/// The run code with which the host refuses the run, or 0.
uint16_t TellBegin(const RunCall& call, MapRun& map);
void TellEnd(const RunCall& call, const MapRun& map, int32_t code, bool succeeded);

/// Whether waiting for a file that is in use may go on.
bool MayWait(const RunCall& call);
/// For WaitToRetry, on whatever thread works for the run.
Remarks::Waits WaitsOf(const RunCall& call, const MapRun& map);

/// Around the step in which a new file takes its place; card 0 is the audit log.
void TellPlacing(const RunCall& call, const MapRun& map, const RunCard* card, bool isDone);

/// A file of a card or a rule has its place.
void TellPlaced(const RunCall& call, const std::string& path);

/// Before files are settled of which some are not wanted.
void TellRejecting(const RunCall& call);

void TellOpened(const RunCall& call, const MapRun& map, const RunCard& source);
/// Removes a source that was taken and is done with.
std::error_code RemoveSource(const RunCall& call, SourceFile& source);
/// By which of its new names a source may still go.
SourceFile::TakesName NamesTakenBy(const RunCall& call, const MapRun& map, const RunCard& source);
/// Around the step in which databases and servers get data; the action is JOURNAL_SENDS and the like.
void TellSending(const RunCall& call, const MapRun& map, uint16_t action);

/// `phase` is one of HOST_AT_...
void TellPhase(const RunCall& call, const MapRun& map, int32_t phase, const RunCard* card, const char* name = "");

/// `callType` is one of EXIT_CALL_..., or 0 when the call is back.
void TellCall(const RunCall& call, int32_t callType, const std::string& callee = {});

/// Numbers of trace lines.
inline constexpr int32_t kTraceAdapterBegins = 114, kTraceAdapterEnds = 115, kTraceFileStaysInUse = 3109,
                         kTraceNoMap = 4125, kTraceBadCards = 4126;
void TellTrace(const RunCall& call, int32_t number, const std::string& text);

/// A line in the adapters' common trace file, where there is one, tells whose lines follow.
void WriteTraceBanner(const RunCall& call, const MapRun& map, bool begins);

/// A call of a rule has failed; `kind` is one of HOST_EXIT_...
void TellExitFailed(const RunCall& call, int32_t kind, int32_t code, const char* name);

}  // namespace weft::maprun
