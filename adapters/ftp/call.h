// A call of the adapter from its record to its result.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "adapters/ftp/ftp_run.h"
#include "adapters/ftp/ftp_session.h"
#include "formats/calls/exit_param.h"
#include "host/remarks.h"

namespace weft::ftp {

struct Result {
    int32_t code = 0;
    std::string text = "OK";
};
Result NoMemory();

// Each call of the old form begins a run of its own, `own`, unless the resource manager has prepared one.

Result Get(EXITPARAM& call, std::unique_ptr<FtpRun>& own);
Result Put(EXITPARAM& call, std::unique_ptr<FtpRun>& own);
/// Gives the names in a folder as data.
Result GetNames(EXITPARAM& call);
/// The outcome of the map is known: what was fetched is moved or deleted, or stays on the server.
Result CleanUpGet(EXITPARAM& call, FtpRun& run);
/// ... and what was held back is sent, or dropped.
Result CleanUpPut(EXITPARAM& call, FtpRun& run);

// ----------------------------------------------------------------------------------------------------- What they share

bool IsFull(const EXITPARAM& call);
FtpRun* RunOf(const EXITPARAM& call);
void Keep(EXITPARAM& call, FtpRun* run);
/// The run that an earlier call prepared, or a new one. Null: `result` tells why.
FtpRun* TakeRun(EXITPARAM& call, adapters::Direction direction, std::unique_ptr<FtpRun>& own, Result& result);
/// Uses the session of the connection that the call names.
void Join(FtpRun& run, const EXITPARAM& call);
/// Whoever prepared the run keeps the session for others.
void LeaveSession(FtpRun& run, bool hasFailed);
/// The call comes again when the outcome of the map is known.
void Defer(EXITPARAM& call, FtpRun& run, std::unique_ptr<FtpRun>& own);
void TraceCleanup(const FtpRun& run, const EXITPARAM& call);

Result GiveHelp(EXITPARAM& call, FtpRun& run);
/// Of the last failure, in the server's words if it said any.
std::string ReasonOf(const FtpRun& run, std::string_view otherwise);
/// What a server refused is told with its host and the path.
Result LastFailure(const FtpRun& run, std::string_view otherwise);
/// The same, unless the user wants it ignored.
Result Refusal(const FtpRun& run, std::string_view otherwise);
adapters::CloseMode ModeOfSuccess(const FtpRun& run);
Result End(FtpRun& run, adapters::CloseMode mode, Result result);

/// What the server, or the way to it, is to blame for; with its name.
std::string FailureOf(const FtpRun& run);

/// Calls `attempt` until it succeeds or the card allows no more.
template <class Attempt, class IsFinal = bool (*)()>
bool TryOften(
    const FtpRun& run, Attempt attempt, IsFinal isFinal = [] { return false; }) {
    const uint32_t allowed = run.facts.retryCount;
    for (uint32_t number = 1;; ++number) {
        const bool isDone = attempt();
        run.trace->Print(adapters::TraceLevel::Normal, "Result = %d.", isDone);
        if (isDone) return true;
        const bool isKeptOut = run.session->isKeptOut;
        if (run.session->isFull ? AwaitRoom(FailureOf(run)) : isKeptOut && MakeRoom()) {
            run.trace->Write(adapters::TraceLevel::Normal, "An idle session was closed for this one.");
            --number;
            continue;
        }
        if (isFinal() || number >= allowed) {
            if (allowed)
                run.trace->Print(adapters::TraceLevel::Normal, "Attempt #%d failed, no more retries allowed.", number);
            return false;
        }
        run.trace->Print(adapters::TraceLevel::Normal, "Attempt #%d failed, will retry after %d second delay.", number,
                         run.facts.retryInterval);
        if (!WaitForRetry(run, FailureOf(run), isKeptOut)) return false;
    }
}

}  // namespace weft::ftp
