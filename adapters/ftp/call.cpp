/*
 * Ties a call's record to the run behind it, and turns what the server said last into a result.
 * TakeRun comes first: it finds the prepared run or makes one, and that run carries the session
 * and trace that the other functions use. At the end the run's log is closed, or the run is kept
 * in the record for a later call.
 */
#include "adapters/ftp/call.h"

#include <algorithm>

#include "adapters/ftp/ftp_session.h"
#include "adapters/links/url_parts.h"
#include "host/blocks.h"

namespace weft::ftp {

using adapters::CloseMode;
using adapters::Direction;
using adapters::TraceLevel;

// lpAdaptParms, lpContext and bBurst are read only from a record of exactly this size.
bool IsFull(const EXITPARAM& call) {
    return call.dwSize == EXITPARAM_SIZE;
}

FtpRun* RunOf(const EXITPARAM& call) {
    return static_cast<FtpRun*>(IsFull(call) && call.lpAdaptParms ? call.lpAdaptParms : call.lpv);
}

void Keep(EXITPARAM& call, FtpRun* run) {
    call.lpv = run;
    if (IsFull(call)) call.lpAdaptParms = run;
}

Result End(FtpRun& run, CloseMode mode, Result result) {
    run.trace->NoteClose(mode);
    CloseAdapterLog(run, mode);
    return result;
}

std::string ReasonOf(const FtpRun& run, std::string_view otherwise) {
    constexpr size_t kLongest = 200;
    const links::Reply refusal = run.session->server ? run.session->server->Failure() : links::Reply{};
    return std::string(refusal.line.empty() ? otherwise : CutText(refusal.Text(), kLongest));
}

// A reply code turns negative: 550 gives -550, with host and path in front of the reason. Without
// a code it is -1 and the reason alone.
Result LastFailure(const FtpRun& run, std::string_view otherwise) {
    const int32_t code = run.session->server ? run.session->server->Failure().code : 0;
    if (code == 0) return {-1, ReasonOf(run, otherwise)};
    const FtpUrl target = run.Target();
    return {-code, links::HostInUrl(target.host) + links::DecodeUrl(target.path) + ": " + ReasonOf(run, otherwise)};
}

// A failure without a code cannot be ignored.
Result Refusal(const FtpRun& run, std::string_view otherwise) {
    const int32_t code = run.session->server ? run.session->server->Failure().code : 0;
    return code != 0 && run.Ignores(code) ? Result{} : LastFailure(run, otherwise);
}

std::string FailureOf(const FtpRun& run) {
    return run.Target().host + ": " + ReasonOf(run, "no answer");
}

/// What the call says anew each time.
static void TakeCall(FtpRun& run, EXITPARAM& call) {
    run.facts.call = &call;
    run.facts.rollsBack = call.bRollback != 0;
    if (IsFull(call)) run.facts.inBursts = call.bBurst != 0;
}

void Join(FtpRun& run, const EXITPARAM& call) {
    auto* owner = static_cast<FtpRun*>(IsFull(call) ? call.lpContext : nullptr);
    run.isReused = owner && owner != &run;
    run.ownerTrace = run.isReused ? owner->trace : nullptr;
    if (run.isReused) run.session = owner->session;
    // A shared session's server may still hold the trace of another run; from here on its messages
    // go to this one's.
    if (run.session->server) run.session->server->trace = run.trace;
}

Result NoMemory() {
    return {-5, "FTP: Insufficient memory to continue."};
}

// A prepared run leaves `own` untouched. A new one belongs to `own`, and the returned pointer is
// good only as long as that holds it.
FtpRun* TakeRun(EXITPARAM& call, Direction direction, std::unique_ptr<FtpRun>& own, Result& result) {
    if (FtpRun* prepared = RunOf(call)) {
        TakeCall(*prepared, call);
        Join(*prepared, call);
        return prepared;
    }
    own = std::make_unique<FtpRun>(FactsOf(call, direction));
    own->session = std::make_shared<FtpSession>();
    if (own->ReadCommand()) return own.get();
    own->trace->Write(TraceLevel::Error, "FTP Setup failed.");
    result = End(*own, CloseMode::Terminated, {-1, "FTP Setup failed."});
    return nullptr;
}

CloseMode ModeOfSuccess(const FtpRun& run) {
    return run.isPrepared && !run.isReused ? CloseMode::Deferred : CloseMode::Completed;
}

Result GiveHelp(EXITPARAM& call, FtpRun& run) {
    call.dwFromLen = static_cast<uint32_t>(run.helpText.size());
    // The copy leaves its Block here, so it has to be freed through the record.
    call.lpDataFromApp = Block::CopyOf(run.helpText.data(), run.helpText.size()).Release();
    return End(run, CloseMode::Completed, {});
}

void Defer(EXITPARAM& call, FtpRun& run, std::unique_ptr<FtpRun>& own) {
    run.trace->Write(TraceLevel::Normal, "Rollback specified; returning to map engine.");
    call.bCleanup = 1;
    // The record has to hold the run before `own` lets go of it, or the cleanup call could not
    // find it.
    Keep(call, &run);
    (void)own.release();
}

void TraceCleanup(const FtpRun& run, const EXITPARAM& call) {
    run.trace->Write(TraceLevel::Normal, "Cleanup call from prior Rollback; re-initializing instance storage.");
    run.trace->Print(TraceLevel::Normal, "Map return is %d.", call.nReturn);
}

void LeaveSession(FtpRun& run, bool hasFailed) {
    if (!run.isPrepared) run.session->Close(hasFailed);
}

}  // namespace weft::ftp
