/*
 * Tells the program that hosts the engine how a run goes, and asks it for decisions. The host may
 * be null and each of its callbacks may be missing, so each is tested before use; where an answer
 * is needed, the engine's own way steps in, such as Pump or a plain removal. NameNewFiles belongs
 * before TellBegin, which passes the shadow names on, and TellEnd closes the run with its results.
 * Some notices go out only at depth 0, because card numbers mean those of the outermost map.
 */
#include "maprun/host_calls.h"

#include <algorithm>
#include <limits>

#include "formats/adapters.h"
#include "formats/run_codes.h"
#include "formats/triggers.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/notices.h"
#include "host/paths.h"
#include "host/texts.h"
#include "host/threads.h"
#include "maprun/next_attempt.h"
#include "maprun/run_names.h"
#include "maprun/settlement.h"

namespace weft::maprun {
namespace {

// Card numbers start at 1, which leaves 0 for "no card", as with the audit file in TellBegin.
uint16_t NumberOf(const MapRun& map, const RunCard* card) {
    return static_cast<uint16_t>(card ? map.IndexOf(*card) + 1 : 0);
}

bool IsWritten(const MapRun& map, const RunCard& card) {
    if (!card.IsFile()) return false;
    return !card.input || map.InfoOf(card).byFlag & CARD_ALSO_WRITTEN;
}

}  // namespace

void NameNewFiles(const RunCall& call, MapRun& map) {
    for (RunCard& card : map.cards) {
        const std::optional<FileInfo> target = IsWritten(map, card) ? GetFileInfo(Exactly(card.text)) : std::nullopt;
        // A device or folder cannot be replaced by a new file, so it gets no shadow name. A target
        // that does not exist yet does get one.
        if (!IsWritten(map, card) || (target && (target->isDevice || target->isFolder))) continue;
        ChooseShadowName(call, map, card);
    }
}

// The callback's answer is cut to 16 bits; 0 is also the answer when nobody listens. The lists and
// names passed point into the map and into local vectors, so they hold only until the callback
// returns.
uint16_t TellBegin(const RunCall& call, MapRun& map) {
    if (!call.host || !call.host->begins) return 0;
    std::vector<HostFile> files;
    if (map.options.bAuditOn && !map.AuditInMemory()) {
        // With a temporary audit the host learns both names: where the audit ends up and where it
        // is written meanwhile. Without one both are the same.
        const std::string& fresh = map.temporaryAudit.empty() ? map.auditFile : map.temporaryAudit;
        files.push_back({map.auditFile.c_str(), fresh.c_str(), 0, 0, map.options.bAppendLog != 0});
    }
    for (const RunCard& card : map.cards) {
        if (!card.IsFile()) continue;
        // Null tells the host that the card has no shadow name.
        const char* fresh = card.shadowName.empty() ? nullptr : card.shadowName.c_str();
        files.push_back({card.text.c_str(), fresh, NumberOf(map, &card), card.input, card.appends});
    }
    RunStart run{};
    run.nInstance = call.host->nInstance;
    run.nDepth = call.depth;
    run.lpszMap = map.path.c_str();
    run.lpszWorkPrefix = map.WorksInMemory() ? nullptr : map.workFiles.c_str();
    run.lpCards = map.cardInfo.data();
    run.nCards = static_cast<int32_t>(map.cardInfo.size());
    run.lpFiles = files.data();
    run.nFiles = static_cast<int32_t>(files.size());
    return static_cast<uint16_t>(call.host->begins(call.host->user, &run));
}

void TellEnd(const RunCall& call, const MapRun& map, int32_t code, bool succeeded) {
    if (!call.host || !call.host->ends) return;
    std::vector<RunEndCard> cards;
    for (const RunCard& card : map.cards) {
        // The host's field has 32 bits. A card of 5,000,000,000 bytes is told as 4,294,967,295
        // instead of wrapping round to a small number.
        const uint64_t bytes = std::min<uint64_t>(card.reportedBytes, std::numeric_limits<uint32_t>::max());
        const auto time = static_cast<uint32_t>(card.time / kNanosecondsPerSecond);
        const int64_t modified = card.source ? card.source->modified : 0;
        // A backup is named only when it holds this run's copy alone: one that failed or was
        // appended to an older backup gives an empty name.
        const bool isKept = card.isBackedUp && !card.backupFailed && !card.appendsBackup;
        cards.push_back({static_cast<uint32_t>(bytes), time, card.adapterReturn, modified,
                         isKept ? card.backupFile.c_str() : "", card.isWritten, card.wrongRecords});
    }
    const std::string reason = map.Reason(code);
    // Another attempt is offered only after a failure that cannot have stored anything, and not
    // when the user stopped the run; otherwise the host gets 0 attempts.
    const bool mayRetry = !succeeded && !map.sent.MayBeStored() && code != kMapUserAborted;
    const CardOption::Retry next = NextAttempt(map);
    // The field made from IsVoid has three values: 0 for a run that is not void, 1 for a void one,
    // 2 for a void one that may have stored something. The reason and the cards are borrowed from
    // locals and end with this function.
    const RunEnd run{call.host->nInstance,
                     call.depth,
                     code,
                     succeeded,
                     reason.c_str(),
                     cards.data(),
                     static_cast<int32_t>(cards.size()),
                     mayRetry ? next.attempts : 0,
                     next.interval,
                     map.IsVoid() ? 1 + map.sent.MayBeStored() : 0,
                     mayRetry && map.remarks.conflicts != 0};
    call.host->ends(call.host->user, &run);
}

bool MayWait(const RunCall& call) {
    return call.host && call.host->goesOn ? call.host->goesOn(call.host->user) != 0 : Pump() != 0;
}

// The functions given back hold references to the call and the map, so both have to outlive the
// waiting.
Remarks::Waits WaitsOf(const RunCall& call, const MapRun& map) {
    // Who tries again knows that it does no harm; so may the next start, unless others have got something.
    const auto tellSending = [&call, &map](uint16_t action) {
        // Sending is marked as put off or resumed only while nothing can have been stored, in
        // whole or in part; otherwise the earlier mark stays.
        const bool isSure = !map.sent.MayBeStored() && map.remarks.stored == Remarks::Stored::Nothing;
        if (map.sent.isUnderWay && isSure) TellSending(call, map, action);
    };
    const auto begins = [&call, &map, tellSending](std::chrono::milliseconds time, std::string_view why) {
        // Rounding up keeps a short wait from looking like none: 1200 ms become 2 seconds and 1 ms
        // becomes 1. Zero stays zero and does not mark the sending as put off.
        const auto seconds = static_cast<int32_t>(std::chrono::ceil<std::chrono::seconds>(time).count());
        if (seconds != 0) tellSending(JOURNAL_SENDS_LATER);
        const std::string reason = GetAdptMaskedCmd(why);
        if (call.host && call.host->waits) return call.host->waits(call.host->user, seconds, reason.c_str());
        // The notice stands in for a host only when there is none at all; a host without this
        // callback gets no notice either.
        if (seconds == 0 && !call.host) Notify(map.path, reason);
    };
    const auto end = [&call, tellSending] {
        // Takes back the mark of a sending put off before the host hears that the wait is over.
        tellSending(JOURNAL_SENDS);
        if (call.host && call.host->waited) call.host->waited(call.host->user);
    };
    const auto storesPart = [&call] {
        if (call.host && call.host->sends) call.host->sends(call.host->user, JOURNAL_SENDS);
    };
    return {begins, [&call] { return MayWait(call); }, end, storesPart};
}

void TellPlacing(const RunCall& call, const MapRun& map, const RunCard* card, bool isDone) {
    // Card numbers are those of the outer map: a map that it calls would mark its outputs.
    if (!call.host || !call.host->placing || call.depth != 0) return;
    call.host->placing(call.host->user, call.host->nInstance, NumberOf(map, card),
                       isDone ? JOURNAL_WRITTEN : JOURNAL_BEING_PLACED);
}

void TellPlaced(const RunCall& call, const std::string& path) {
    if (call.host && call.host->placed) call.host->placed(call.host->user, path.c_str());
}

void TellRejecting(const RunCall& call) {
    if (call.host && call.host->rejects) call.host->rejects(call.host->user);
}

void TellOpened(const RunCall& call, const MapRun& map, const RunCard& source) {
    if (call.host && call.host->opens && call.depth == 0 && source.source)
        call.host->opens(call.host->user, NumberOf(map, &source), &*source.source);
}

// With a callback the host does the removing, and gets the state of the source along with the
// path. Its number becomes a system error code, where 0 means success.
std::error_code RemoveSource(const RunCall& call, SourceFile& source) {
    if (!call.host || !call.host->remove) return source.Remove();
    return source.Remove([&](const std::string& path) {
        return std::error_code(call.host->remove(call.host->user, path.c_str(), &source.State()),
                               std::system_category());
    });
}

SourceFile::TakesName NamesTakenBy(const RunCall& call, const MapRun& map, const RunCard& source) {
    if (!call.host || !call.host->takes || call.depth != 0) return {};
    // The card number is worked out now and kept by value, but the call is held by reference: it
    // must live as long as this function is used, while the map and the card need not.
    return [&call, number = NumberOf(map, &source)](const std::string& path) {
        return call.host->takes(call.host->user, number, path.c_str()) != 0;
    };
}

// The host hears only of the outermost run, but a map's note is kept at any depth. An action that
// is neither sending nor sent, such as JOURNAL_SENDS_LATER, sets the note back to Begun.
void TellSending(const RunCall& call, const MapRun& map, uint16_t action) {
    if (call.host && call.host->sends && call.depth == 0) call.host->sends(call.host->user, action);
    if (!map.note) return;
    map.note->Tell(action == JOURNAL_SENDS      ? RunNote::State::Sending
                   : action == JOURNAL_HAS_SENT ? RunNote::State::Done
                                                : RunNote::State::Begun);
}

void TellPhase(const RunCall& call, const MapRun& map, int32_t phase, const RunCard* card, const char* name) {
    if (call.host && call.host->at) call.host->at(call.host->user, phase, NumberOf(map, card), name);
}

void TellCall(const RunCall& call, int32_t callType, const std::string& callee) {
    if (call.host && call.host->calls) call.host->calls(call.host->user, callType, callee.c_str());
}

void TellTrace(const RunCall& call, int32_t number, const std::string& text) {
    if (call.host && call.host->trace) call.host->trace(number, text.c_str(), call.host->nInstance, "mexit", 0);
}

void WriteTraceBanner(const RunCall& call, const MapRun& map, bool begins) {
    constexpr int32_t kCommonFile = 3, kAppends = 2;
    if (!call.host || call.host->nAdapterTrace != kCommonFile || !call.host->lpszAdapterTrace) return;
    // Only the start of the outermost run may empty the file, and only if the host did not ask to
    // append. Nested runs and endings append, or they would wipe what the outer run has traced.
    const bool isAnew = begins && call.depth == 0 && call.host->nAdapterTraceAction != kAppends;
    const std::string line(8, call.depth == 0 ? '*' : '-');
    File trace(call.host->lpszAdapterTrace, isAnew ? FileMode::Create : FileMode::Append);
    trace.Write(FormatTemplate(
        "%s%s Korvane Skyloom Weftmaker Map Adapter Trace File (%s-%s)%s%s\n%s\nInstance: %d  Map: "
        "%s\n\n",
        begins ? "" : "\n", line, call.depth == 0 ? "EXE" : "RUN", begins ? "START" : "END", begins ? " " : "", line,
        CalendarText(LocalTime(NanosecondsSince1970())), call.host->nInstance, map.path));
}

void TellExitFailed(const RunCall& call, int32_t kind, int32_t code, const char* name) {
    if (call.host && call.host->exitFailed) call.host->exitFailed(call.host->user, kind, code, name);
}

}  // namespace weft::maprun
