#include <algorithm>

#include "adapters/ftp/call.h"
#include "adapters/ftp/ftp_session.h"
#include "adapters/ftp/mail.h"
#include "adapters/ftp/transfers.h"
#include "formats/charsets.h"
#include "host/files.h"

namespace weft::ftp {

using adapters::CloseMode;
using adapters::Direction;
using adapters::TraceLevel;

namespace {

Result Store(FtpRun& run) {
    const bool appends = run.Target().appends;
    // What was appended in part would be there twice.
    const auto isFinal = [&] {
        if (!appends) return false;
        const links::Reply refusal = run.session->server ? run.session->server->Failure() : links::Reply{};
        if (run.Ignores(refusal.code) && !run.brokenPut) return false;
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
        isFinal);
    run.brokenPut.reset();
    if (isStored) return End(run, ModeOfSuccess(run), {});
    constexpr std::string_view kOtherwise = "FTPSend() failed.";
    return End(run, CloseMode::Terminated, appends ? LastFailure(run, kOtherwise) : Refusal(run, kOtherwise));
}

/// The data to be sent: the caller's, those of the command, or either as mail.
Result TakeData(EXITPARAM& call, FtpRun& run) {
    const auto fail = [&run](const char* text) {
        run.trace->Write(TraceLevel::Error, text);
        return Result{-1, text};
    };
    run.data = {static_cast<const char*>(call.lpDataToApp), call.lpDataToApp ? call.dwToLen : 0};
    run.mark = MarkOfFiles(IsFull(call) ? static_cast<CharsetCode>(call.wCharset) : kCharsetNative);
    if (!run.data.starts_with(run.mark)) run.mark = {};
    run.dataFile = TextView(call.szFile, sizeof call.szFile);
    const std::optional<FileInfo> file = GetFileInfoExactly(run.dataFile);
    if (!file || file->size != run.data.size() || !run.echoData.empty() || run.settings.isMail) run.dataFile.clear();
    if (!run.echoData.empty()) run.data = run.echoData;
    if (!run.echoData.empty() || run.settings.isMail) run.mark = {};
    if (run.settings.isMail) {
        if (!HasMailLibrary(MailWork::Encode)) return fail("S/MIME Services not available.");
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
    if (!copy || !copy.Write(run.data) || !copy.Close()) return fail("I/O error writing tempfile.");
    run.trace->Print(TraceLevel::Normal, "Wrote %d bytes to %s.", run.data.size(), run.workFile);
    return {};
}

}  // namespace

Result Put(EXITPARAM& call, std::unique_ptr<FtpRun>& own) {
    if (IsFull(call) && call.dwToLen == 0 && (call.wCleanupAction & OnSuccess::WithContent))
        return {1, "No data provided, create on content specified: no data sent."};
    Result result;
    FtpRun* const found = TakeRun(call, Direction::Put, own, result);
    if (!found) return result;
    FtpRun& run = *found;
    if (run.wantsHelp) return GiveHelp(call, run);
    result = TakeData(call, run);
    if (result.code) return End(run, CloseMode::Terminated, result);
    if (!run.facts.rollsBack) return Store(run);
    if (run.dataFile.empty() && !run.encoded) {  // the caller's memory may have other data by then
        run.encoded = Block::CopyOf(run.data.data(), run.data.size());
        run.data = {run.encoded.As<char>(), run.data.size()};
    }
    Defer(call, run, own);
    return {};
}

Result CleanUpPut(EXITPARAM& call, FtpRun& run) {
    TraceCleanup(run, call);
    if (call.nReturn == 0) return Store(run);
    run.trace->Print(TraceLevel::Error, "Map execution failed with %d, data not sent.", call.nReturn);
    return End(run, CloseMode::Terminated, {});
}

}  // namespace weft::ftp
