#include <algorithm>
#include <utility>

#include "adapters/ftp/call.h"
#include "adapters/ftp/ftp_session.h"
#include "adapters/ftp/mail.h"
#include "adapters/ftp/transfers.h"
#include "adapters/links/url_parts.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/remarks.h"

namespace weft::ftp {

using adapters::CloseMode;
using adapters::Direction;
using adapters::TraceLevel;

namespace {

/// Much data stay in their file, which goes with the run, unless nobody would keep that.
Result Give(EXITPARAM& call, FtpRun& run) {
    adapters::CollectedOutput& output = run.output;
    if (!output.IsWhole()) return {-1, "I/O error writing tempfile."};
    call.dwRecords = static_cast<uint32_t>(run.nextFile - run.unitStart);
    std::vector<SourcePart> parts;
    for (size_t i = run.unitStart; i < run.nextFile; ++i) parts.push_back({run.files[i].name, run.files[i].size});
    TellParts(std::move(parts));
    if (run.isPrepared && !output.FilePath().empty()) {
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
    const std::string& data = output.FilePath().empty() ? output.Memory() : content;
    call.dwFromLen = static_cast<uint32_t>(data.size());
    call.lpDataFromApp = Block::CopyOf(data.data(), data.size()).Release();
    output.Clear();
    return {};
}

/// "Not read: a.txt, b.txt and 3 more (Permission denied.)", as long as messages may be. Only a long reason goes on
/// behind that.
std::string Tell(std::string_view what, const RefusedFiles& files) {
    constexpr size_t kRoom = EXITPARAM_MESSAGE_SIZE - 1, kReason = 40, kLongReason = 100, kFirst = 40;
    const std::string reason = " (" + std::string(CutText(files.reason, kLongReason)) + ")";
    std::string text = std::string(what) + std::string(CutText(files.names[0], kFirst));
    for (size_t i = 1; i < files.names.size(); ++i) {
        const std::string name = ", " + files.names[i], more = FormatTemplate(" and %d more", files.names.size() - i);
        if (text.size() + name.size() + more.size() + std::min(reason.size(), kReason) > kRoom)
            return text + more + reason;
        text += name;
    }
    return text + reason;
}

std::string TellMissing(const FtpRun& run) {
    constexpr size_t kLongest = 70;
    std::string path = links::DecodeUrl(run.Target().path);
    if (path.starts_with('/')) path.erase(0, 1);
    return (path.size() > kLongest ? run.fileName : path) + " is not on the server.";
}

/// Gets the files of one unit. Those that cannot be had leave the others as the result, with a warning.
Result Fetch(FtpRun& run) {
    static constexpr std::string_view kNothingFound =
        "550 The FTP server success status code was overrridden because no matching file entries were found.";
    constexpr int32_t kNoFile = 550;
    run.unread = {};
    run.isMissing = false;
    uint32_t attempt = 0;
    const bool isWhole = TryOften(run, [&run, &attempt] {
        bool isDone = FetchFiles(run, ++attempt >= run.facts.retryCount);
        const bool isListing = ReadTransferType(run.Target().type).listing.has_value();  // of an empty folder, perhaps
        const bool isEmpty = run.files.empty() && run.unread.names.empty() && run.output.Size() == 0;
        if (isDone && !isListing && isEmpty && run.IsRetrying()) {
            run.session->server->SetFailure({kNoFile, std::string(kNothingFound)});
            isDone = false;
        }
        if (!isDone) LeaveSession(run, true);
        return isDone;
    });
    if (isWhole && run.isMissing && !run.Ignores(kNoFile)) return {1, TellMissing(run)};
    if (!isWhole) {
        const Result refusal = Refusal(run, "FTPRecv() failed.");
        if (run.brokenGet) run.output.Cut(run.brokenGet->start);
        run.brokenGet.reset();
        const size_t got = run.nextFile - run.unitStart;
        if (got == 0 || !run.output.IsWhole()) return refusal;
        run.trace->Print(TraceLevel::Error, "Only %d files were read: %s", got, refusal.text);
        if (refusal.code)
            for (size_t i = run.nextFile; i < std::min<size_t>(run.files.size(), run.settings.quantity); ++i)
                run.unread.Add(run.files[i].name, -refusal.code, ReasonOf(run, refusal.text));
    }
    if (run.unread.names.empty()) return {};
    return {run.nextFile == 0 ? -run.unread.code : 1, Tell("Not read: ", run.unread)};
}

/// Moves or deletes the fetched files. Once one is gone, nobody else has its data, and the map has to succeed: what
/// stays is only told then.
Result Settle(FtpRun& run) {
    if (!run.TakesFiles()) return {};
    RefusedFiles left;
    size_t gone = 0;
    const auto settle = [&] {
        return TryOften(run, [&] {
            const bool isDone = StartSession(run) && SettleFiles(run, left, gone);
            if (!isDone) LeaveSession(run, true);
            return isDone;
        });
    };
    const bool isSettled = settle() || (gone != 0 && settle());
    if (!isSettled) {
        const Result refusal = Refusal(run, "FTPRecv() failed.");
        if (gone == 0) return refusal;
        for (const RemoteFile& file : run.files)
            if (file.isFetched && !file.isDone) left.Add(file.name, refusal.code, ReasonOf(run, refusal.text));
    }
    // The next run will read them again.
    if (left.names.empty()) return {};
    const std::string text = Tell(run.settings.moves ? "Not moved: " : "Not deleted: ", left);
    if (gone == 0) return {1, text};
    TellRemark(text);
    return {};
}

/// The next call begins a new list.
void ForgetFiles(FtpRun& run) {
    run.files.clear();
    run.nextFile = 0;
    run.burst = 0;
}

}  // namespace

Result Get(EXITPARAM& call, std::unique_ptr<FtpRun>& own) {
    Result result;
    FtpRun* const found = TakeRun(call, Direction::Get, own, result);
    if (!found) return result;
    FtpRun& run = *found;
    if (run.wantsHelp) return GiveHelp(call, run);
    const auto fail = [&](const Result& failure) {
        run.output.Clear();
        ForgetFiles(run);
        LeaveSession(run, true);
        BlockFree(std::exchange(call.lpDataFromApp, nullptr));
        call.dwFromLen = 0;
        call.szFile[0] = '\0';
        call.bBurst = 0;
        return End(run, CloseMode::Terminated, failure);
    };
    if (run.settings.isMail && !HasMailLibrary(MailWork::Decode)) {
        run.trace->Write(TraceLevel::Error, "S/MIME Services not available.");
        return fail({-1, "S/MIME Services not available."});
    }

    run.output.Clear();
    run.unitStart = run.nextFile;
    result = Fetch(run);
    const bool hasData = run.nextFile > run.unitStart || run.output.Size() > 0;
    if (result.code < 0 || (result.code == 0 && !run.session->IsOpen())) return fail(result);
    if (hasData) {
        run.trace->Print(TraceLevel::Normal, "Read %d bytes from %s.", run.output.Size(), run.Target().path);
    } else {
        run.trace->Write(TraceLevel::Normal, "No data received.");
    }
    const Result given = Give(call, run);
    if (given.code) return fail(given);
    // Not before the data are safe here.
    const bool defers = run.facts.rollsBack && hasData;
    if (run.facts.rollsBack && !hasData) run.trace->Write(TraceLevel::Normal, "Rollback ignored; no data received.");
    if (!defers && !run.files.empty()) {
        const Result settled = Settle(run);
        if (settled.code < 0) return fail(settled);
        if (settled.code && result.code == 0) result = settled;
    }
    LeaveSession(run, false);
    const size_t unit = run.facts.fetchUnit;
    const bool isFull = unit && run.nextFile - run.unitStart == unit;
    if (!isFull || run.nextFile >= std::min<size_t>(run.files.size(), run.settings.quantity)) call.bBurst = 0;
    if (defers) {
        Defer(call, run, own);
    } else if (!call.bBurst) {
        ForgetFiles(run);
        End(run, ModeOfSuccess(run), result);
    }
    return result;
}

Result GetNames(EXITPARAM& call) {
    std::unique_ptr<FtpRun> own;
    Result result;
    FtpRun* const run = TakeRun(call, Direction::Get, own, result);
    if (!run) return result;
    run->settings.listOrder.clear();
    if (!ListFolder(*run)) result = Refusal(*run, "FTPRecv() failed.");
    if (result.code == 0) result = Give(call, *run);
    LeaveSession(*run, result.code != 0);
    return End(*run, result.code ? CloseMode::Terminated : CloseMode::Completed, result);
}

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

}  // namespace weft::ftp
