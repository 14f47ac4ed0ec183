#include <algorithm>

#include "adapters/ftp/audit.h"
#include "adapters/ftp/data_connection.h"
#include "adapters/ftp/transfers.h"

namespace weft::ftp {
namespace {

using adapters::TraceLevel;
using Clock = std::chrono::steady_clock;

/// Under which name the data go up, before the file gets its own.
struct Stage {
    enum { None, Named, ChosenByServer } kind = None;
    std::string name;
};

Stage StageOf(const FtpRun& run, bool appends) {
    const FtpSettings& settings = run.settings;
    if (!settings.stages) return {};
    if (appends) {
        run.trace->Write(TraceLevel::Normal, "-stage option not available in append mode.");
        return {};
    }
    if (!settings.stageName.empty())
        return {Stage::Named, settings.isInternational ? ToUtf8(ToUtf16(settings.stageName)) : settings.stageName};
    if (run.session->system != SystemKind::WindowsNt) return {Stage::ChosenByServer};
    run.trace->Write(TraceLevel::Normal,
                     "Microsoft FTP Server detected.  Using '-stage UPLOAD.TMP'.  Specify -sys WIN32 to override.");
    return {Stage::Named, "UPLOAD.TMP"};
}

/// The name in "FILE: a.tmp", as the server chose it; empty when it tells none.
std::string ChosenName(std::string_view text, char separator) {
    constexpr std::string_view kMark = "FILE: ";
    if (FindFolded(text, kMark) != 0) return {};
    text.remove_prefix(kMark.size());
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    text = text.substr(0, text.find(' '));
    text.remove_prefix(std::max(text.rfind(separator) + 1, text.rfind('/') + 1));
    return std::string(text);
}

/// Where the rest of a broken file begins; 0: at the start, with all data.
uint64_t Resume(FtpRun& run, const links::TransferForm& form) {
    if (!run.brokenPut) return 0;
    ++run.retries;
    std::string_view fault;
    const uint64_t size = form.isText ? 0 : run.session->SizeOf(run.brokenPut->name).value_or(0);
    if (form.isText) {
        fault = "Could not position workfile";
    } else if (size == 0) {
        fault = "SIZE command invalid or unavailable";
    } else if (size > run.brokenPut->offered) {
        fault = "Source file has changed";
    } else if (!run.session->server->Command("3", "REST %d", size)) {
        fault = "Server rejected REST command";
    }
    if (fault.empty()) {
        run.trace->Print(TraceLevel::Normal, "Restart successful; %d bytes saved.", size);
        return size;
    }
    run.trace->Print(TraceLevel::Normal, "Restart failed. %s. Resending entire file.", fault);
    return 0;
}

/// A staged file gets its own name, in the place of an older one.
bool Rename(FtpRun& run, const std::string& from) {
    links::Dialogue& server = *run.session->server;
    if (!server.Command("3", "RNFR %s", from)) return false;
    if (server.Command("2", "RNTO %s", run.fileName)) return true;
    // Some servers replace a file only when it is gone.
    return server.Command("2", "DELE %s", run.fileName) && server.Command("3", "RNFR %s", from) &&
           server.Command("2", "RNTO %s", run.fileName);
}

bool SendFrom(const FtpRun& run, uint64_t place, links::Link& link, const links::TransferForm& form) {
    File file;
    if (!run.dataFile.empty() && !form.isText) file = File(run.dataFile, FileMode::Read);
    if (file && file.Seek(place)) return links::SendFile(link, file, *run.trace);
    return links::SendData(link, run.data.substr(place), form, *run.trace);
}

/// Sends the data over an open connection.
bool Send(FtpRun& run, DataConnection& data, const TransferType& type, bool appends, Stage& stage) {
    const uint64_t place = Resume(run, type.form);
    bool isTaken = false, isNameless = false;
    if (appends) {
        isTaken = data.Begin("APPE %s", run.fileName);
    } else if (stage.kind == Stage::ChosenByServer && !run.brokenPut) {
        isTaken = data.Begin("STOU");
        stage.name = data.HasBegun() ? ChosenName(run.session->server->Last().Text(), run.session->Separator()) : "";
        isNameless = data.HasBegun() && stage.name.empty();
        if (isNameless) {
            adapters::TraceErrorAndRecord(*run.trace, 2,
                                          "Could_not_interpret_STOU_response!__Target_file_will_not_be_renamed.");
            stage.kind = Stage::None;
        }
    } else {
        if (run.brokenPut) stage.name = run.brokenPut->name;
        isTaken = data.Begin("STOR %s", stage.kind == Stage::None ? run.fileName : stage.name);
    }
    const bool isSent = isTaken && SendFrom(run, place, data.link, type.form);
    // Before the server has taken the command, the file may still hold what others wrote.
    if (data.HasBegun() && !isNameless)
        run.brokenPut = {stage.kind == Stage::None ? run.fileName : stage.name, place + data.link.Offered()};
    return isSent && data.End();
}

}  // namespace

bool StoreData(FtpRun& run) {
    if (!StartSession(run)) return false;
    WriteAuditHead(run, "Sending to");
    const FtpUrl target = run.Target();
    const TransferType type = ReadTransferType(target.type);
    links::Dialogue& server = *run.session->server;
    if (type.listing || !server.Command("2", "TYPE %s", type.name)) return false;
    run.session->SendSiteCommand(run.settings.siteCommand);
    DataConnection data(*run.session, run.settings);
    if (!data.Open()) return false;
    ReportAdapterStatus(run, "Storing file");
    Stage stage = StageOf(run, target.appends);
    const Clock::time_point begin = Clock::now();
    if (!Send(run, data, type, target.appends, stage)) {
        data.Abort();
        return false;
    }
    if (stage.kind != Stage::None && !Rename(run, stage.name)) return false;
    WriteAuditRow(run, run.fileName, run.data.size(),
                  std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - begin));
    ReportAdapterStatus(run, "Store completed");
    return true;
}

}  // namespace weft::ftp
