#include <atomic>
#include <random>

#include "adapters/ftp/audit.h"
#include "adapters/ftp/data_connection.h"
#include "adapters/ftp/transfers.h"

namespace weft::ftp {
namespace {

using adapters::TraceLevel;
using Clock = std::chrono::steady_clock;

/// The name under which the data go up, before the file gets its own; empty when they have that from the start.
std::string StageOf(const FtpRun& run, bool appends) {
    const FtpSettings& settings = run.settings;
    if (!settings.stages) return {};
    if (appends) {
        run.trace->Write(TraceLevel::Normal, "-stage option not available in append mode.");
        return {};
    }
    if (!settings.stageName.empty())
        return settings.isInternational ? ToUtf8(ToUtf16(settings.stageName)) : settings.stageName;
    // Servers that are asked for a name of their own give the same one to all who ask at once.
    static std::atomic<uint32_t> count = 0;
    return FormatTemplate("weft-%08x-%d.tmp", std::random_device()(), ++count);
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

/// Whether the file has data, so that a mark of their character set would stand in its middle. Servers tell the size
/// when data travel as they are.
bool HasBegun(FtpRun& run) {
    return run.session->server->Command("2", "TYPE I") && run.session->SizeOf(run.fileName).value_or(0) != 0;
}

/// Sends the data over an open connection. `name`: what they are called on their way.
bool Send(FtpRun& run, DataConnection& data, const TransferType& type, bool appends, const std::string& name) {
    const uint64_t place = appends ? run.mark.size() : Resume(run, type.form);
    const bool isTaken = data.Begin(appends ? "APPE %s" : "STOR %s", name);
    const bool isSent = isTaken && SendFrom(run, place, data.link, type.form);
    // Before the server has taken the command, the file may still hold what others wrote.
    if (data.HasBegun()) run.brokenPut = {name, place + data.link.Offered()};
    return isSent && data.End();
}

}  // namespace

bool StoreData(FtpRun& run) {
    if (!StartSession(run)) return false;
    WriteAuditHead(run, "Sending to");
    const FtpUrl target = run.Target();
    const TransferType type = ReadTransferType(target.type);
    links::Dialogue& server = *run.session->server;
    if (!target.appends || (!run.mark.empty() && !HasBegun(run))) run.mark = {};
    if (type.listing || !server.Command("2", "TYPE %s", type.name)) return false;
    run.session->SendSiteCommand(run.settings.siteCommand);
    DataConnection data(*run.session, run.settings);
    if (!data.Open()) return false;
    ReportAdapterStatus(run, "Storing file");
    std::string stage = StageOf(run, target.appends);
    if (run.brokenPut && !target.appends && !stage.empty()) stage = run.brokenPut->name;
    const Clock::time_point begin = Clock::now();
    if (!Send(run, data, type, target.appends, stage.empty() ? run.fileName : stage)) {
        data.Abort();
        return false;
    }
    if (!stage.empty() && !Rename(run, stage)) return false;
    WriteAuditRow(run, run.fileName, run.data.size(),
                  std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - begin));
    ReportAdapterStatus(run, "Store completed");
    return true;
}

}  // namespace weft::ftp
