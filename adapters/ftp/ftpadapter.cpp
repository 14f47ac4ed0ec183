// The FTP adapter: a card's data are files on an FTP server, or become one.
//
//     -url ftp://anna:geheim@example.com/in/*.csv             fetches them, and deletes them on the server
//     -url ftps://example.com/out/orders.xml -stage up.tmp    stores under another name first
//
// The resource manager makes a run with ParseFTPCmd, lets it use an open session or opens one with MakeFTPConn, and
// moves data with GetFTP and PutFTP. Callers without it use the last two alone.

#include <cstdio>
#include <exception>
#include <memory>
#include <string>

#include "adapters/ftp/call.h"
#include "adapters/ftp/ftp_session.h"
#include "adapters/ftp/transfers.h"
#include "formats/adapter_config50.h"
#include "host/blocks.h"
#include "platform/adapters.h"

using namespace weft;
using namespace weft::ftp;
using adapters::CloseMode;
using adapters::Direction;
using adapters::SetAdapterError;
using adapters::TraceLevel;

namespace {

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

template <class Work>
int32_t Serve(EXITPARAM* call, Work work) {
    if (!call) return 0;
    Result result = NoMemory();
    try {
        result = work(*call);
    } catch (const std::bad_alloc&) {
    } catch (const std::exception& failure) {
        result = {-1, failure.what()};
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

/// Whether the second run may use the session of the first: 1, or -1 when that only leads to the same server.
int Compare(const EXITPARAM& call) {
    const bool isFull = IsFull(call);
    auto* const* pair = static_cast<FtpRun* const*>(call.lpv);
    const FtpRun* owner = isFull ? static_cast<FtpRun*>(call.lpAdaptParms) : pair[0];
    const FtpRun* other = isFull ? static_cast<FtpRun*>(call.lpv) : pair[1];
    if (!owner || !other || !owner->session->IsOpen()) return 0;
    const FtpUrl from = owner->Target(), to = other->Target();
    const int otherwise = EqualFolded(from.host, to.host) && from.port == to.port ? -1 : 0;
    if (owner->trace->LastClose() == CloseMode::Terminated) return otherwise;
    const adapters::CallFacts &a = owner->facts, &b = other->facts;
    if (call.bCleanup && (a.inBursts || b.inBursts) &&
        (a.inBursts != b.inBursts || a.isSource != b.isSource || a.fromRule || b.fromRule))
        return otherwise;
    const char separator = owner->session->system == SystemKind::Vms ? ']' : '/';
    const bool isSame = owner->settings.ReachesSameServer(other->settings) &&
                        LeadToSameFolder(owner->settings.url, other->settings.url, separator);
    return isSame ? 1 : otherwise;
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
    if (call && (IsFull(*call) || call->dwSize == EXITPARAM_BASE_SIZE)) call->nReturn = Compare(*call);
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

/// The names in the folder of the command's URL, a line each; those of folders end with "/". For who lets a person
/// choose.
WEFT_EXPORT int32_t ListFTPFolder(EXITPARAM* call) {
    return Serve(call, GetNames);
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
