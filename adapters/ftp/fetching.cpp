#include <algorithm>

#include "adapters/ftp/audit.h"
#include "adapters/ftp/data_connection.h"
#include "adapters/ftp/transfers.h"

namespace weft::ftp {
namespace {

using adapters::TraceLevel;
using Clock = std::chrono::steady_clock;

/// What a command gives, from its beginning to the server's word that it was all.
template <typename... Values>
bool Receive(FtpRun& run, DataConnection& data, const links::TransferForm& form, const links::DataSink& sink,
             std::string_view command, const Values&... values) {
    if (data.Begin(command, values...) && links::ReceiveData(data.link, form, sink, *run.trace) && data.End())
        return true;
    data.Abort();
    return false;
}

bool List(FtpRun& run, std::string_view command, const std::string& terminator, const links::DataSink& sink) {
    ReportAdapterStatus(run, "Getting file list");
    if (!run.session->server->Command("2", "TYPE A")) return false;
    std::string text(command);
    if (!run.settings.listOrder.empty()) text.append(" -").append(run.settings.listOrder);
    if (!run.fileName.empty()) text.append(" ").append(run.fileName);
    DataConnection data(*run.session, run.settings);
    return data.Open() && Receive(run, data, {.isText = true, .terminator = terminator}, sink, "%s", text);
}

/// A name a line; blanks in front of it do not count.
std::vector<RemoteFile> NamesIn(std::string_view list) {
    std::vector<RemoteFile> files;
    while (!list.empty()) {
        std::string_view line = list.substr(0, list.find('\n'));
        list.remove_prefix(std::min(line.size() + 1, list.size()));
        line.remove_prefix(std::min(line.find_first_not_of(" \t\r"), line.size()));
        if (!line.empty()) files.push_back({std::string(line)});
    }
    return files;
}

/// Tells a file from another one that takes its name: when it was changed, or else its size.
std::string VersionOf(FtpSession& session, const std::string& name) {
    const std::string time = session.TimeOf(name);
    return time.empty() ? std::to_string(session.SizeOf(name).value_or(0)) : time;
}

/// Why a broken file cannot go on where it ended; empty when it can.
std::string_view ResumeFault(FtpRun& run, const links::TransferForm& form, const std::string& version) {
    if (form.isText) return "Cannot compare file - length option used.";
    if (version != run.brokenGet->version) return "Source file has changed";
    if (!run.session->server->Command("3", "REST %d", run.output.Size() - run.brokenGet->start))
        return "Server rejected REST command";
    return {};
}

/// Drops what came of a broken file, unless the server sends the rest of it.
void Resume(FtpRun& run, const links::TransferForm& form, const std::string& version) {
    const uint64_t saved = run.output.Size() - run.brokenGet->start;
    if (saved == 0) return;
    const std::string_view fault = ResumeFault(run, form, version);
    if (fault.empty()) {
        run.trace->Print(TraceLevel::Normal, "Restart successful; %d bytes saved.", saved);
    } else {
        run.trace->Print(TraceLevel::Normal, "Restart failed. %s. Refetching entire file.", fault);
        run.output.Cut(run.brokenGet->start);
    }
}

bool FetchFile(FtpRun& run, const TransferType& type, RemoteFile& file) {
    const size_t number = run.nextFile + 1;
    ReportAdapterStatus(run, FormatTemplate("Getting file %d", number));
    run.trace->Print(TraceLevel::Normal, "Getting file #%d (%s)...", number, file.name);
    const Clock::time_point begin = Clock::now();
    const std::string version = run.IsRetrying() ? VersionOf(*run.session, file.name) : std::string();
    DataConnection data(*run.session, run.settings);
    if (!data.Open()) return false;
    if (run.brokenGet) {
        ++run.retries;
        Resume(run, type.form, version);
    } else {
        run.retries = 0;
        run.brokenGet = {run.output.Size()};
    }
    run.brokenGet->version = version;
    const auto Keep = [&run](std::string_view piece) {
        run.output.Add(piece);
        return run.output.IsWhole();
    };
    if (!Receive(run, data, type.form, Keep, "RETR %s", file.name)) return false;
    file.isFetched = true;
    file.size = run.output.Size() - run.brokenGet->start;
    WriteAuditRow(run, file.name, file.size, std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - begin));
    run.brokenGet.reset();
    return true;
}

/// The files of this call: a unit, and never more than the quantity over all calls.
size_t EndOfUnit(const FtpRun& run) {
    const size_t unit = run.facts.fetchUnit ? run.facts.fetchUnit : run.files.size();
    const size_t end = std::min<size_t>(run.settings.quantity, run.files.size());
    return std::min(end, run.unitStart + unit);
}

}  // namespace

bool FetchFiles(FtpRun& run) {
    if (!StartSession(run)) return false;
    WriteAuditHead(run, "Receiving from");
    const TransferType type = ReadTransferType(run.Target().type);
    if (type.listing) {
        run.output.Clear();
        const auto Keep = [&run](std::string_view piece) {
            run.output.Add(piece);
            return run.output.IsWhole();
        };
        return List(run, *type.listing, {}, Keep);
    }
    if (run.files.empty()) {
        if (run.FetchesOne()) {
            run.files = {{run.fileName}};
        } else {
            std::string list;
            const auto Keep = [&list](std::string_view piece) {
                list.append(piece);
                return true;
            };
            if (!List(run, "NLST", "\n", Keep)) return false;
            run.files = NamesIn(list);
        }
    }
    if (!run.session->server->Command("2", "TYPE %s", type.name)) return false;
    ReportAdapterStatus(run, "Getting files");
    for (const size_t end = EndOfUnit(run); run.nextFile < end; ++run.nextFile)
        if (!FetchFile(run, type, run.files[run.nextFile])) return false;
    ReportAdapterStatus(run, "Get completed");
    return true;
}

bool SettleFiles(FtpRun& run, std::string& warning) {
    const FtpSettings& settings = run.settings;
    links::Dialogue& server = *run.session->server;
    bool isFirst = true;
    for (RemoteFile& file : run.files) {
        if (!file.isFetched || file.isDone) continue;
        if (!settings.moves) {
            // The next run would read it again.
            if (!server.Command("2", "DELE %s", file.name) && warning.empty()) warning = server.Failure().Text();
            file.isDone = true;
            continue;
        }
        if (std::exchange(isFirst, false) && settings.makesFolders && !run.session->MakeMoveFolder(settings.moveTarget))
            return false;
        std::string target = settings.moveTarget;
        if (target.ends_with(run.session->Separator()) || target.ends_with('/')) target += file.name;
        const bool isNamed = server.Command("3", "RNFR %s", file.name);
        if (!isNamed || !server.Command("2", "RNTO %s", target)) {
            run.trace->Write(TraceLevel::Error, isNamed ? "Error encountered when renaming to a file (ERROR)."
                                                        : "Error encountered when renaming from a file (ERROR).");
            return false;
        }
        file.isDone = true;
    }
    return true;
}

}  // namespace weft::ftp
