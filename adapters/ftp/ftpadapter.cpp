// The FTP adapter: a card's data are files on an FTP server, or become one.
//
//     -url ftp://anna:geheim@example.com/in/*.csv             fetches them, and deletes them on the server
//     -url ftps://example.com/out/orders.xml -stage up.tmp    stores under another name first
//
// The resource manager makes a run with ParseFTPCmd, lets it use an open session or opens one with MakeFTPConn, and
// moves data with GetFTP and PutFTP. Callers without it use the last two alone.

#include <algorithm>
#include <cstdio>
#include <memory>
#include <string>

#include "adapters/ftp/ftp_session.h"
#include "adapters/ftp/mail.h"
#include "adapters/ftp/transfers.h"
#include "formats/adapter_config50.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/threads.h"
#include "platform/adapters.h"

using namespace weft;
using namespace weft::ftp;
using adapters::CloseMode;
using adapters::Direction;
using adapters::SetAdapterError;
using adapters::TraceLevel;

namespace {

constexpr uint16_t kOnlyWithContent = 4;

struct Result {
    int32_t code = 0;
    std::string text = "OK";
};

// --- Runs -----------------------------------------------------------------------------------------------------------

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

/// The server's last refusal, unless the user wants it ignored.
Result Refusal(const FtpRun& run, std::string_view otherwise) {
    constexpr size_t kLongest = 200;
    const links::Reply refusal = run.session->server ? run.session->server->Failure() : links::Reply{};
    if (refusal.code && std::ranges::find(run.settings.ignored, refusal.code) != run.settings.ignored.end()) return {};
    const std::string_view text = refusal.line.empty() ? otherwise : CutText(refusal.Text(), kLongest);
    return {refusal.code ? -refusal.code : -1, std::string(text)};
}

/// What the call says anew each time.
void TakeCall(FtpRun& run, EXITPARAM& call) {
    run.facts.call = &call;
    run.facts.rollsBack = call.bRollback != 0;
    if (IsFull(call)) run.facts.inBursts = call.bBurst != 0;
}

/// Uses the session of the connection that the call names.
void Join(FtpRun& run, const EXITPARAM& call) {
    auto* owner = static_cast<FtpRun*>(IsFull(call) ? call.lpContext : nullptr);
    if (owner && owner != &run) {
        run.session = owner->session;
        run.ownerTrace = owner->trace;
        run.isReused = true;
    }
    if (run.session->server) run.session->server->trace = run.trace;
}

/// Calls `attempt` until it succeeds or the card allows no more.
template <typename Attempt, typename IsFinal = bool (*)()>
bool TryOften(
    const FtpRun& run, Attempt attempt, IsFinal isFinal = [] { return false; }) {
    const uint32_t allowed = run.facts.retryCount;
    for (uint32_t number = 1;; ++number) {
        const bool isDone = attempt();
        run.trace->Print(TraceLevel::Normal, "Result = %d.", isDone);
        if (isDone) return true;
        if (isFinal() || number >= allowed) {
            if (allowed) run.trace->Print(TraceLevel::Normal, "Attempt #%d failed, no more retries allowed.", number);
            return false;
        }
        run.trace->Print(TraceLevel::Normal, "Attempt #%d failed, will retry after %d second delay.", number,
                         run.facts.retryInterval);
        Sleep(std::chrono::seconds(run.facts.retryInterval));
    }
}

Result NoMemory() {
    return {-5, "FTP: Insufficient memory to continue."};
}

/// The run that an earlier call prepared, or a new one. Null: `result` tells why.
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
    call.dwFromLen = uint32_t(run.helpText.size());
    call.lpDataFromApp = Block::CopyOf(run.helpText.data(), run.helpText.size()).Release();
    return End(run, CloseMode::Completed, {});
}

/// The call comes again when the outcome of the map is known.
void Defer(EXITPARAM& call, FtpRun& run, std::unique_ptr<FtpRun>& own) {
    run.trace->Write(TraceLevel::Normal, "Rollback specified; returning to map engine.");
    call.bCleanup = 1;
    Keep(call, &run);
    (void)own.release();
}

void TraceCleanup(const FtpRun& run, const EXITPARAM& call) {
    run.trace->Write(TraceLevel::Normal, "Cleanup call from prior Rollback; re-initializing instance storage.");
    run.trace->Print(TraceLevel::Normal, "Map return is %d.", call.nReturn);
}

/// Whoever prepared the run keeps the session for others.
void LeaveSession(FtpRun& run, bool hasFailed) {
    if (!run.isPrepared) run.session->Close(hasFailed);
}

// --- Get ------------------------------------------------------------------------------------------------------------

/// Each file is a message of its own.
Result Decode(const EXITPARAM& call, const FtpRun& run, std::string& data) {
    std::string decoded;
    size_t at = 0;
    for (size_t i = run.unitStart; i < run.nextFile; at += run.files[i++].size) {
        const MailResult mail =
            ConvertMail(MailWork::Decode, std::string_view(data).substr(at, run.files[i].size), call);
        if (mail.code) {
            run.trace->Print(TraceLevel::Error, "S/MIME Error: %d %s", mail.code, mail.text);
            return {mail.code, mail.text};
        }
        decoded.append(mail.data.As<char>(), mail.size);
    }
    data = std::move(decoded);
    return {};
}

/// Much data stay in their file, which goes with the run, unless nobody would keep that.
Result Give(EXITPARAM& call, FtpRun& run) {
    adapters::CollectedOutput& output = run.output;
    if (!output.IsWhole()) return {-1, "I/O error writing tempfile."};
    call.dwRecords = uint32_t(run.nextFile - run.unitStart);
    const bool isMail = run.settings.isMail && call.dwRecords > 0;
    if (run.isPrepared && !isMail && !output.FilePath().empty()) {
        CopyText(call.szFile, sizeof call.szFile, output.FilePath());
        return {};
    }
    if (output.Size() > UINT32_MAX) return NoMemory();
    std::string content;
    if (!output.FilePath().empty()) {
        std::optional<std::string> text = ReadTextFile(output.FilePath());
        if (!text) return {-1, "FTPRecv() failed."};
        content = std::move(*text);
    }
    if (isMail) {
        if (output.FilePath().empty()) content = output.Memory();
        const Result decoded = Decode(call, run, content);
        if (decoded.code) return decoded;
    }
    const std::string& data = isMail || !output.FilePath().empty() ? content : output.Memory();
    call.dwFromLen = uint32_t(data.size());
    call.lpDataFromApp = Block::CopyOf(data.data(), data.size()).Release();
    output.Clear();
    return {};
}

/// Gets the files of one unit. A later file that fails leaves those before it as the result, with a warning.
Result Fetch(FtpRun& run) {
    static constexpr std::string_view kNothingFound =
        "550 The FTP server success status code was overrridden because no matching file entries were found.";
    const bool isWhole = TryOften(run, [&run] {
        bool isDone = FetchFiles(run);
        if (isDone && run.files.empty() && run.output.Size() == 0 && run.IsRetrying()) {
            run.session->server->SetFailure({550, std::string(kNothingFound)});
            isDone = false;
        }
        if (!isDone) LeaveSession(run, true);
        return isDone;
    });
    if (isWhole) return {};
    const Result refusal = Refusal(run, "FTPRecv() failed.");
    if (run.brokenGet) run.output.Cut(run.brokenGet->start);
    run.brokenGet.reset();
    const size_t got = run.nextFile - run.unitStart;
    if (got == 0 || !run.output.IsWhole()) return refusal;
    run.trace->Print(TraceLevel::Error, "Only %d files were read: %s", got, refusal.text);
    return {1, refusal.text};
}

/// Moves or deletes the fetched files.
Result Settle(FtpRun& run) {
    if (run.keepsServer && !run.settings.moves) return {};
    std::string warning;
    const bool isSettled = TryOften(run, [&] {
        const bool isDone = StartSession(run) && SettleFiles(run, warning);
        if (!isDone) LeaveSession(run, true);
        return isDone;
    });
    if (!isSettled) return Refusal(run, "FTPRecv() failed.");
    return warning.empty() ? Result{} : Result{1, warning};
}

/// The next call begins a new list.
void ForgetFiles(FtpRun& run) {
    run.files.clear();
    run.nextFile = 0;
    run.burst = 0;
}

Result Get(EXITPARAM& call, std::unique_ptr<FtpRun>& own) {
    Result result;
    FtpRun* const found = TakeRun(call, Direction::Get, own, result);
    if (!found) return result;
    FtpRun& run = *found;
    if (run.wantsHelp) return GiveHelp(call, run);
    const auto Fail = [&](const Result& failure) {
        run.output.Clear();
        ForgetFiles(run);
        LeaveSession(run, true);
        BlockFree(std::exchange(call.lpDataFromApp, nullptr));
        call.dwFromLen = 0;
        call.szFile[0] = '\0';
        call.bBurst = 0;
        return End(run, CloseMode::Terminated, failure);
    };
    if (run.settings.isMail && !HasMailLibrary(MailWork::Decode)) return Fail({-1, "S/MIME Services not available."});

    run.output.Clear();
    run.unitStart = run.nextFile;
    result = Fetch(run);
    const bool hasData = run.nextFile > run.unitStart || run.output.Size() > 0;
    if (result.code < 0 || (result.code == 0 && !run.session->IsOpen())) return Fail(result);
    if (hasData) {
        run.trace->Print(TraceLevel::Normal, "Read %d bytes from %s.", run.output.Size(), run.Target().path);
    } else {
        run.trace->Write(TraceLevel::Normal, "No data received.");
    }
    const Result given = Give(call, run);
    if (given.code) return Fail(given);
    // Not before the data are safe here.
    const bool defers = run.facts.rollsBack && hasData;
    if (run.facts.rollsBack && !hasData) run.trace->Write(TraceLevel::Normal, "Rollback ignored; no data received.");
    if (!defers && !run.files.empty()) {
        const Result settled = Settle(run);
        if (settled.code < 0) return Fail(settled);
        if (settled.code) result = settled;
    }
    LeaveSession(run, false);
    const bool hasMore = run.nextFile < std::min<size_t>(run.files.size(), run.settings.quantity);
    if (!run.facts.fetchUnit || result.code || !hasMore) call.bBurst = 0;
    if (defers) {
        Defer(call, run, own);
    } else if (!call.bBurst) {
        ForgetFiles(run);
        End(run, ModeOfSuccess(run), result);
    }
    return result;
}

/// The outcome of the map is known: what was fetched is moved or deleted, or stays on the server.
Result CleanUpGet(EXITPARAM& call, FtpRun& run) {
    Result result;
    TraceCleanup(run, call);
    if (call.nReturn) {
        run.trace->Print(TraceLevel::Error,
                         run.settings.moves ? "Map execution failed with %d, files not moved."
                                            : "Map execution failed with %d, files not deleted.",
                         call.nReturn);
        for (RemoteFile& file : run.files) file.isDone = file.isDone || file.isFetched;
    } else {
        result = Settle(run);
        LeaveSession(run, false);
    }
    const bool hasFailed = call.nReturn || result.code < 0;
    if (call.bBurst) {
        run.trace->Print(TraceLevel::Normal, "Burst #%d Complete.", ++run.burst);
        return result;
    }
    ForgetFiles(run);
    return End(run, hasFailed ? CloseMode::Terminated : ModeOfSuccess(run), result);
}

// --- Put ------------------------------------------------------------------------------------------------------------

Result Store(FtpRun& run) {
    const bool appends = run.Target().appends;
    // What was appended in part would be there twice.
    const auto IsFinal = [&] {
        if (!appends) return false;
        const links::Reply refusal = run.session->server ? run.session->server->Failure() : links::Reply{};
        const std::vector<int32_t>& ignored = run.settings.ignored;
        const bool isAllowed = std::ranges::find(ignored, refusal.code) != ignored.end();
        if (isAllowed && !run.brokenPut) return false;
        run.trace->Write(TraceLevel::Normal, "Retries not available in append mode.");
        return true;
    };
    const bool isStored = TryOften(
        run,
        [&run] {
            const bool isDone = StoreData(run);
            LeaveSession(run, !isDone);
            return isDone;
        },
        IsFinal);
    run.brokenPut.reset();
    if (isStored) return End(run, ModeOfSuccess(run), {});
    Result refusal = Refusal(run, "FTPSend() failed.");
    if (appends && refusal.code == 0) {
        const links::Reply& reply = run.session->server->Failure();
        refusal = {-reply.code, std::string(reply.Text())};
    }
    return End(run, CloseMode::Terminated, refusal);
}

/// The data to be sent: the caller's, those of the command, or either as mail.
Result TakeData(EXITPARAM& call, FtpRun& run) {
    run.data = {static_cast<const char*>(call.lpDataToApp), call.lpDataToApp ? call.dwToLen : 0};
    run.dataFile = TextView(call.szFile, sizeof call.szFile);
    if (!run.echoData.empty() || run.settings.isMail) run.dataFile.clear();
    if (!run.echoData.empty()) run.data = run.echoData;
    if (run.settings.isMail) {
        if (!HasMailLibrary(MailWork::Encode)) return {-1, "S/MIME Services not available."};
        MailResult mail = ConvertMail(MailWork::Encode, run.data, call);
        if (mail.code) {
            run.trace->Print(TraceLevel::Error, "S/MIME Error: %d %s", mail.code, mail.text);
            return {mail.code, mail.text};
        }
        run.encoded = std::move(mail.data);
        run.data = {run.encoded.As<char>(), mail.size};
    }
    if (!run.keepsLocal) return {};
    File copy = File::CreateUnique(TemporaryFolder(), "weft-", ".tmp");
    run.workFile = copy.Path();
    if (!copy || !copy.Write(run.data) || !copy.Close()) return {-1, "I/O error writing tempfile."};
    run.trace->Print(TraceLevel::Normal, "Wrote %d bytes to %s.", run.data.size(), run.workFile);
    return {};
}

Result Put(EXITPARAM& call, std::unique_ptr<FtpRun>& own) {
    if (IsFull(call) && call.dwToLen == 0 && (call.wCleanupAction & kOnlyWithContent))
        return {1, "No data provided, create on content specified: no data sent."};
    Result result;
    FtpRun* const found = TakeRun(call, Direction::Put, own, result);
    if (!found) return result;
    FtpRun& run = *found;
    if (run.wantsHelp) return GiveHelp(call, run);
    result = TakeData(call, run);
    if (result.code) return End(run, CloseMode::Terminated, result);
    if (!run.facts.rollsBack) return Store(run);
    Defer(call, run, own);
    return {};
}

Result CleanUpPut(EXITPARAM& call, FtpRun& run) {
    TraceCleanup(run, call);
    if (call.nReturn == 0) return Store(run);
    run.trace->Print(TraceLevel::Error, "Map execution failed with %d, data not sent.", call.nReturn);
    return End(run, CloseMode::Terminated, {});
}

// --- Calls ----------------------------------------------------------------------------------------------------------

Result Move(EXITPARAM& call, Direction direction) {
    std::unique_ptr<FtpRun> own;  // of this call alone
    if (!call.bCleanup) return direction == Direction::Get ? Get(call, own) : Put(call, own);
    FtpRun* const run = RunOf(call);
    if (!run) return {};
    if (!run->isPrepared) {
        own.reset(run);
        Keep(call, nullptr);
    }
    run->facts.call = &call;
    Join(*run, call);
    return direction == Direction::Get ? CleanUpGet(call, *run) : CleanUpPut(call, *run);
}

template <typename Work>
int32_t Serve(EXITPARAM* call, Work work) {
    if (!call) return 0;
    Result result = NoMemory();
    try {
        result = work(*call);
    } catch (const std::bad_alloc&) {
    }
    SetAdapterError(call, result.code, result.text);
    return call->nReturn;
}

Result Parse(EXITPARAM& call) {
    auto run = std::make_unique<FtpRun>(FactsOf(call, call.bSource ? Direction::Get : Direction::Put));
    run->session = std::make_shared<FtpSession>();
    run->isPrepared = true;
    Keep(call, nullptr);
    if (!run->ReadCommand()) {
        run->trace->Write(TraceLevel::Error, "FTP Setup failed.");
        return End(*run, CloseMode::Terminated, {-1, "FTP Setup failed."});
    }
    Keep(call, run.release());
    return {};
}

Result Connect(EXITPARAM& call) {
    FtpRun* const run = RunOf(call);
    if (!run) return {-1, "Memory error (internal)"};
    run->facts.call = &call;
    run->session = std::make_shared<FtpSession>();
    if (run->wantsHelp || TryOften(*run, [run] { return StartSession(*run); })) {
        if (IsFull(call)) call.lpContext = run;
        return {};
    }
    Result refusal = Refusal(*run, "InitFTPSession() failed.");
    if (refusal.code == 0) refusal = {-1, "InitFTPSession() failed."};
    return End(*run, CloseMode::Terminated, refusal);
}

void Disconnect(const EXITPARAM& call) {
    FtpRun* const run = RunOf(call);
    if (!run) return;
    run->facts.call = nullptr;
    if (run->session->server) run->session->server->trace = run->trace;
    run->session->Close(false);
    End(*run, CloseMode::Completed, {});
}

/// Whether the second run may use the session of the first.
bool CanShare(const EXITPARAM& call) {
    const bool isFull = IsFull(call);
    auto* const* pair = static_cast<FtpRun* const*>(call.lpv);
    const FtpRun* owner = isFull ? static_cast<FtpRun*>(call.lpAdaptParms) : pair[0];
    const FtpRun* other = isFull ? static_cast<FtpRun*>(call.lpv) : pair[1];
    if (!owner || !other || !owner->session->IsOpen() || owner->trace->LastClose() == CloseMode::Terminated)
        return false;
    const adapters::CallFacts &a = owner->facts, &b = other->facts;
    if (call.bCleanup && (a.inBursts || b.inBursts) &&
        (a.inBursts != b.inBursts || a.isSource != b.isSource || a.fromRule || b.fromRule))
        return false;
    return owner->settings.ReachesSameServer(other->settings) &&
           LeadToSameFolder(owner->settings.url, other->settings.url,
                            owner->session->system == SystemKind::Vms ? ']' : '/');
}

}  // namespace

extern "C" {

WEFT_EXPORT QPI_ADAPTER_CONFIG ftpadapter_config = {.size = QPI_ADAPTER_CONFIG_LAYOUT,
                                                    .CommandMask = "-url %",
                                                    .TransMode = 27,
                                                    .BurstType = 28,
                                                    .Retries = 1,
                                                    .SourceManage = 1,
                                                    .SourceWarnings = 1,
                                                    .SourceScopes = 7,
                                                    .SourceOnSuccess = 3,
                                                    .SourceOnFailure = 3,
                                                    .DefSourceScope = 1,
                                                    .DefSourceOnSuccess = 2,
                                                    .DefSourceOnFailure = 1,
                                                    .TargetManage = 1,
                                                    .TargetWarnings = 1,
                                                    .TargetScopes = 7,
                                                    .TargetOnSuccess = 5,
                                                    .TargetOnFailure = 3,
                                                    .DefTargetScope = 1,
                                                    .DefTargetOnSuccess = 1,
                                                    .DefTargetOnFailure = 1};

WEFT_EXPORT ADAPTER_CONFIG50 ftpadapter_config50 = {.size = ADAPTER_CONFIG50_LAYOUT,
                                                    .lpszGet = "GetFTP",
                                                    .lpszPut = "PutFTP",
                                                    .lpszParse = "ParseFTPCmd",
                                                    .lpszQueryReuse = "CompareFTPConn",
                                                    .lpszConnect = "MakeFTPConn",
                                                    .lpszCheck = "CheckFTPConn"};

WEFT_EXPORT int32_t GetFTP(EXITPARAM* call) {
    return Serve(call, [](EXITPARAM& record) { return Move(record, Direction::Get); });
}

WEFT_EXPORT int32_t PutFTP(EXITPARAM* call) {
    return Serve(call, [](EXITPARAM& record) { return Move(record, Direction::Put); });
}

WEFT_EXPORT int32_t ParseFTPCmd(EXITPARAM* call) {
    return Serve(call, Parse);
}

WEFT_EXPORT int32_t CompareFTPConn(EXITPARAM* call) {
    if (call && (IsFull(*call) || call->dwSize == EXITPARAM_BASE_SIZE)) call->nReturn = CanShare(*call);
    return 0;
}

WEFT_EXPORT int32_t MakeFTPConn(EXITPARAM* call) {
    if (!call || !call->bCleanup) return Serve(call, Connect);
    Disconnect(*call);
    return 0;
}

WEFT_EXPORT int32_t CheckFTPConn(EXITPARAM* call) {
    return Serve(call, [](EXITPARAM& record) -> Result {
        FtpRun* const run = RunOf(record);
        if (!run) return {-1, "Connection Test failed."};
        Join(*run, record);
        if (run->session->IsOpen() && run->session->server->Command("2", "NOOP")) return {};
        return {-1, "Connection Test failed."};
    });
}

/// The run goes, and with it what it fetched.
WEFT_EXPORT int32_t RMgr_Free(EXITPARAM* call) {
    if (!call) return 0;
    const std::unique_ptr<FtpRun> run(RunOf(*call));
    Keep(*call, nullptr);
    return 0;
}

WEFT_EXPORT int32_t FTPGet(EXITPARAM* call) {
    return GetFTP(call);
}
WEFT_EXPORT int32_t FTPPut(EXITPARAM* call) {
    return PutFTP(call);
}
WEFT_EXPORT int32_t RMgr_Parse(EXITPARAM* call) {
    return ParseFTPCmd(call);
}
WEFT_EXPORT int32_t RMgr_QueryReuse(EXITPARAM* call) {
    return CompareFTPConn(call);
}
WEFT_EXPORT int32_t RMgr_Connect(EXITPARAM* call) {
    return MakeFTPConn(call);
}
WEFT_EXPORT int32_t RMgr_NoOp(EXITPARAM* call) {
    return CheckFTPConn(call);
}

/// Prints the options.
WEFT_EXPORT void QuickHelp() {
    std::string command = "-help";
    EXITPARAM call{.dwSize = EXITPARAM_SIZE, .lpszCmdLine = command.data()};
    GetFTP(&call);
    const Block text = Block::Adopt(call.lpDataFromApp);
    std::fwrite(text.Data(), 1, call.dwFromLen, stdout);
}
}
