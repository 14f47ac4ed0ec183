#include <fnmatch.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <utility>

#include "adapters/ftp/audit.h"
#include "adapters/ftp/data_connection.h"
#include "adapters/ftp/mail.h"
#include "adapters/ftp/transfers.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/remarks.h"

namespace weft::ftp {
namespace {

using adapters::TraceLevel;
using Clock = std::chrono::steady_clock;

constexpr int32_t kBusy = 450;

/// What a command gives, from its beginning to the server's word that it was all.
template <class... Values>
bool Receive(FtpRun& run, DataConnection& data, const links::TransferForm& form, const links::DataSink& sink,
             std::string_view command, const Values&... values) {
    if (data.Begin(command, values...)) {
        if (links::ReceiveData(data.link, form, sink, *run.trace) && data.End()) return true;
        if (data.link.Error()) run.session->server->ExplainFailure(data.link.ErrorText());
        if (run.output.IsTooMuch()) run.session->server->ExplainFailure("The files have more than 2 GB together.");
    }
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

std::optional<std::string> ListText(FtpRun& run, std::string_view command) {
    constexpr size_t kMostBytes = 64 << 20;
    constexpr ptrdiff_t kMostNames = 1'000'000;
    std::string list;
    ptrdiff_t names = 0;
    const auto keep = [&](std::string_view piece) {
        list.append(piece);
        names += std::ranges::count(piece, '\n');
        return list.size() <= kMostBytes && names <= kMostNames;
    };
    if (List(run, command, "\n", keep)) return list;
    if (!keep({})) run.session->server->ExplainFailure("The server's list of files does not end.");
    return std::nullopt;
}

/// Blanks in front of a line do not count.
std::vector<std::string_view> LinesOf(std::string_view list) {
    std::vector<std::string_view> lines;
    while (!list.empty()) {
        std::string_view line = list.substr(0, list.find('\n'));
        list.remove_prefix(std::min(line.size() + 1, list.size()));
        line.remove_prefix(std::min(line.find_first_not_of(" \t\r"), line.size()));
        if (!line.empty()) lines.push_back(line);
    }
    return lines;
}

/// "type=dir;modify=20260131120000; in" is the folder "in". Empty for the folder itself and the one above.
std::string NameOfFacts(std::string_view line) {
    const size_t blank = std::min(line.find(' '), line.size());
    const std::string_view facts = line.substr(0, blank), name = line.substr(std::min(blank + 1, line.size()));
    const auto has = [facts](std::string_view fact) { return FindFolded(facts, fact) != facts.npos; };
    if (has("type=cdir;") || has("type=pdir;")) return {};
    return std::string(name) + (has("type=dir;") ? "/" : "");
}

/// Lists for people differ, but the name ends its line.
bool IsListedAsFolder(const std::vector<std::string_view>& list, const std::string& name) {
    return std::ranges::any_of(list, [end = " " + name](std::string_view line) {
        return line.ends_with(end) && (line.starts_with('d') || line.find(" <DIR> ") != line.npos);
    });
}

/// Tells a file from another one that takes its name, and from what it becomes: when it was changed, or else its size.
/// Empty when the server tells neither.
std::string VersionOf(FtpSession& session, const std::string& name) {
    const std::string time = session.TimeOf(name);
    if (!time.empty()) return time;
    const std::optional<uint64_t> size = session.SizeOf(name);
    return size ? std::to_string(*size) : std::string();
}

/// "20260131120000" in UTC, perhaps with a fraction, as seconds since 1970. Null: the server tells it in another way.
std::optional<int64_t> ReadTime(std::string_view text) {
    constexpr std::array<size_t, 6> kDigits = {4, 2, 2, 2, 2, 2};
    std::array<int, kDigits.size()> fields{};
    for (size_t i = 0; i < fields.size(); text.remove_prefix(kDigits[i++])) {
        if (text.size() < kDigits[i]) return std::nullopt;
        const char* const end = text.data() + kDigits[i];
        if (std::from_chars(text.data(), end, fields[i]).ptr != end) return std::nullopt;
    }
    const auto [year, month, day, hour, minute, second] = fields;
    using namespace std::chrono;
    const sys_seconds time =
        sys_days(std::chrono::year(year) / month / day) + hours(hour) + minutes(minute) + seconds(second);
    return time.time_since_epoch().count();
}

constexpr std::chrono::seconds kRest(3);

/// How long ago a file became this, by the server's clock: below 0 when that is some minutes ahead. Many servers tell
/// the time of their own zone, which is whole half hours off.
std::chrono::seconds AgeOf(std::string_view version) {
    using namespace std::chrono;
    using HalfHours = duration<int64_t, std::ratio<1800>>;
    constexpr seconds kAhead = 10min, kInaccuracy(2), kFurthestZone = 14h;
    constexpr seconds kNearestWest = 150min;  // hardly anybody lives between there and Greenwich
    const std::optional<int64_t> changed = ReadTime(version);
    if (!changed) return seconds::max();
    const seconds age(SecondsSince1970() - *changed);
    if (age > -kAhead && age < kNearestWest - kInaccuracy) return age;
    if (abs(age) > kFurthestZone) return seconds::max();
    return age - floor<HalfHours>(age + kInaccuracy);
}

/// Learns what a file is now, and since when it is known to be that.
void Look(FtpRun& run, RemoteFile& file) {
    std::string version = VersionOf(*run.session, file.name);
    if (version != file.version) file.since = Clock::now();
    file.version = std::move(version);
}

/// How long a file has to be watched before it may be taken.
Clock::duration TimeToRest(const RemoteFile& file) {
    const std::chrono::seconds age = AgeOf(file.version);
    if (age >= kRest) return {};
    return std::min<Clock::duration>(kRest - age, file.since + kRest - Clock::now());
}

/// Many servers give a file that is still on its way to them, and let it be deleted. They do not tell its end, but what
/// arrives has changed just now: a file that is to go must have rested. False when it does not rest in time.
bool HasRested(FtpRun& run, RemoteFile& file) {
    using std::chrono::milliseconds;
    constexpr std::string_view kNothingToTell;  // so it is with each file that has just come
    const Clock::time_point begin = Clock::now();
    if (TimeToRest(file) <= milliseconds(0)) return true;
    if (run.session->HasFolder(file.name).value_or(true)) return true;  // the server will refuse it
    // Others may seem new as well, all of them when its clock is ahead: one wait is for many.
    const size_t end = std::min<size_t>(run.files.size(), run.settings.quantity);
    for (size_t i = run.nextFile + 1; i < end && TimeToRest(file) > milliseconds(0); ++i)
        if (run.files[i].version.empty()) Look(run, run.files[i]);
    for (Clock::duration left; (left = TimeToRest(file)) > milliseconds(0); Look(run, file)) {
        const bool isLate = run.settings.limit && Clock::now() - begin >= *run.settings.limit;
        if (isLate || !WaitToRetry(std::chrono::ceil<milliseconds>(left), kNothingToTell)) {
            run.session->server->SetFailure({kBusy, "450 It is still being written."});
            return false;
        }
    }
    return true;
}

/// False when the server was to find all that fit a pattern. "report[1].csv" is none: it fits one name only.
bool NamesOneFile(std::string_view name) {
    constexpr std::string_view kPatterns = "*?[{";
    constexpr size_t kOneLetter = 3;  // with its brackets
    size_t at = name.find_first_of(kPatterns);
    while (at != name.npos && name[at] == '[' && name.find(']', at) == at + kOneLetter - 1)
        at = name.find_first_of(kPatterns, at + kOneLetter);
    return !name.empty() && at == name.npos;
}

/// Whether the URL means one file whose name a server would take for a pattern, or for options of its list.
bool NamesItself(const FtpRun& run) {
    constexpr std::string_view kOptions = "- \t";
    const std::string path = run.Target().path;
    const bool isListable = !run.fileName.empty() && kOptions.find(run.fileName[0]) == kOptions.npos;
    return !(isListable && NamesOneFile(run.fileName)) &&
           NamesOneFile(std::string_view(path).substr(path.rfind('/') + 1));
}

/// Nothing has come of it yet, but its sender may still be making that. One that a URL names may be a mere sign.
bool MayBeginLate(const FtpRun& run, const RemoteFile& file) {
    constexpr std::chrono::minutes kLongestSilence(5);
    return file.size == 0 && !NamesOneFile(run.fileName) && AgeOf(file.version) < kLongestSilence;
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

enum class Fetched { Whole, Refused, Broken };

Fetched FetchFile(FtpRun& run, const TransferType& type, RemoteFile& file) {
    const size_t number = run.nextFile + 1;
    ReportAdapterStatus(run, FormatTemplate("Getting file %d", number));
    run.trace->Print(TraceLevel::Normal, "Getting file #%d (%s)...", number, file.name);
    const Clock::time_point begin = Clock::now();
    if (run.TakesFiles() || run.IsRetrying()) Look(run, file);
    if (run.TakesFiles() && !HasRested(run, file)) return Fetched::Refused;
    DataConnection data(*run.session, run.settings);
    if (!data.Open()) return Fetched::Broken;
    if (run.brokenGet) {
        ++run.retries;
        Resume(run, type.form, file.version);
    } else {
        run.retries = 0;
        run.brokenGet = {run.output.Size()};
    }
    run.brokenGet->version = file.version;
    const auto keep = [&run](std::string_view piece) {
        run.output.Add(piece);
        return run.output.IsWhole();
    };
    if (!Receive(run, data, type.form, keep, "RETR %s", file.name)) {
        const bool isRefused = run.session->IsOpen() && run.session->server->Failure().code && run.output.IsWhole();
        return isRefused ? Fetched::Refused : Fetched::Broken;
    }
    file.isFetched = true;
    file.size = run.output.Size() - run.brokenGet->start;
    WriteAuditRow(run, file.name, file.size, std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - begin));
    run.brokenGet.reset();
    return Fetched::Whole;
}

/// Takes the next file, which the server has refused, out of the list. False when the attempt ends with it.
bool PassOver(FtpRun& run, bool isLastAttempt) {
    if (run.FetchesOne()) return false;
    links::Dialogue& server = *run.session->server;
    const links::Reply refusal = server.Failure();
    const std::string name = run.files[run.nextFile].name;
    const std::optional<bool> isFolder = run.session->HasFolder(name);  // lists of names have them, too
    server.SetFailure(refusal);
    if (!isFolder || !(*isFolder || isLastAttempt)) return false;

    run.trace->Print(*isFolder ? TraceLevel::Normal : TraceLevel::Error,
                     *isFolder ? "%s is a folder." : "%s was not read: %s", name, refusal.Text());
    if (!*isFolder && !run.Ignores(refusal.code)) run.unread.Add(name, refusal.code, refusal.Text());
    if (run.brokenGet) run.output.Cut(run.brokenGet->start);
    run.brokenGet.reset();
    run.files.erase(run.files.begin() + static_cast<ptrdiff_t>(run.nextFile));
    return true;
}

std::optional<std::string> TextBehind(const adapters::CollectedOutput& output, uint64_t start) {
    if (output.FilePath().empty()) return output.Memory().substr(start);
    std::string text(output.Size() - start, '\0');
    File file(output.FilePath(), FileMode::Read);
    if (!file.Seek(start) || file.Read(text.data(), text.size()) != text.size()) return std::nullopt;
    return text;
}

/// Puts what the next file, a mail, holds in its place. One that is refused stays on the server, and holds up no other:
/// it is taken out of the list.
void OpenMail(FtpRun& run) {
    RemoteFile& file = run.files[run.nextFile];
    const uint64_t start = run.output.Size() - file.size;
    const std::optional<std::string> text = TextBehind(run.output, start);
    MailResult mail{-1, "It cannot be read again."};
    if (text) mail = ConvertMail(MailWork::Decode, *text, *run.facts.call);
    run.output.Cut(start);
    if (mail.code == 0) {
        run.output.Add({mail.data.As<char>(), mail.size});
        file.size = mail.size;
        ++run.nextFile;
        return;
    }
    run.trace->Print(TraceLevel::Error, "S/MIME Error: %d %s", mail.code, mail.text);
    run.unread.Add(file.name, -mail.code, mail.text);
    run.files.erase(run.files.begin() + static_cast<ptrdiff_t>(run.nextFile));
}

/// The names of the files that the URL means, a line each. A server may refuse them when there are none, or when it
/// lists folders only: then the whole folder tells.
std::optional<std::string> FindNames(FtpRun& run) {
    const std::optional<std::string> names = ListText(run, "NLST");
    links::Dialogue& server = *run.session->server;
    const links::Reply refusal = server.Failure();
    const std::string pattern = run.fileName;
    const bool isOurs = !pattern.empty() && pattern.find('{') == pattern.npos;
    if (names || !refusal.code || !isOurs) return names;
    run.fileName.clear();
    const std::optional<std::string> all = ListText(run, "NLST");
    run.fileName = pattern;
    std::string fitting;
    for (const std::string_view line : LinesOf(all ? *all : std::string_view())) {
        const std::string name(line);
        if (fnmatch(pattern.c_str(), name.c_str(), FNM_PERIOD) == 0) fitting += name + "\n";
    }
    if (all && !(fitting.empty() && NamesOneFile(pattern))) return fitting;
    server.SetFailure(refusal);
    return std::nullopt;
}

/// The files of this call: a unit, and never more than the quantity over all calls.
size_t EndOfUnit(const FtpRun& run) {
    const size_t unit = run.facts.fetchUnit ? run.facts.fetchUnit : run.files.size();
    const size_t end = std::min<size_t>(run.settings.quantity, run.files.size());
    return std::min(end, run.unitStart + unit);
}

}  // namespace

bool FetchFiles(FtpRun& run, bool isLastAttempt) {
    if (!StartSession(run)) return false;
    WriteAuditHead(run, "Receiving from");
    const TransferType type = ReadTransferType(run.Target().type);
    if (type.listing) {
        run.output.Clear();
        const auto keep = [&run](std::string_view piece) {
            run.output.Add(piece);
            return run.output.IsWhole();
        };
        return List(run, *type.listing, {}, keep);
    }
    if (run.files.empty()) {
        if (run.FetchesOne() || NamesItself(run)) {
            run.files = {{run.fileName}};
        } else {
            const std::optional<std::string> names = FindNames(run);
            if (!names) return false;
            for (const std::string_view name : LinesOf(*names)) run.files.push_back({std::string(name)});
            run.isMissing =
                run.files.empty() && NamesOneFile(run.fileName) && !run.session->HasFolder(run.fileName).value_or(true);
        }
    }
    if (!run.session->server->Command("2", "TYPE %s", type.name)) return false;
    ReportAdapterStatus(run, "Getting files");
    while (run.nextFile < EndOfUnit(run)) {
        const Fetched fetched = FetchFile(run, type, run.files[run.nextFile]);
        if (fetched == Fetched::Whole && run.settings.isMail) {
            OpenMail(run);
        } else if (fetched == Fetched::Whole) {
            ++run.nextFile;
        }
        if (fetched == Fetched::Broken || (fetched == Fetched::Refused && !PassOver(run, isLastAttempt))) return false;
    }
    ReportAdapterStatus(run, "Get completed");
    return true;
}

bool ListFolder(FtpRun& run) {
    if (!StartSession(run)) return false;
    if (!run.fileName.empty() && !run.session->server->Command("2", "CWD %s", run.fileName)) return false;
    run.fileName.clear();
    std::vector<std::string> names;
    if (const std::optional<std::string> facts = ListText(run, "MLSD")) {
        for (const std::string_view line : LinesOf(*facts)) names.push_back(NameOfFacts(line));
    } else {
        const std::optional<std::string> plain = ListText(run, "NLST"), list = ListText(run, "LIST");
        if (!plain || !list) return false;
        const std::vector<std::string_view> lines = LinesOf(*list);
        for (const std::string_view line : LinesOf(*plain)) {
            const std::string name(line);
            names.push_back(name + (IsListedAsFolder(lines, name) ? "/" : ""));
        }
    }
    std::ranges::sort(names);
    for (const std::string& name : names)
        if (!name.empty()) run.output.Add(name + "\n");
    return true;
}

bool SettleFiles(FtpRun& run, RefusedFiles& left, size_t& gone) {
    const FtpSettings& settings = run.settings;
    links::Dialogue& server = *run.session->server;
    bool isFirst = true;
    server.Command("2", "TYPE %s", ReadTransferType(run.Target().type).name);  // sizes depend on it
    for (RemoteFile& file : run.files) {
        if (!file.isFetched || file.isDone) continue;
        if (MayBeginLate(run, file)) {
            run.trace->Print(TraceLevel::Normal, "%s was empty and new: it stays.", file.name);
            file.isDone = true;
            continue;
        }
        // What came after it was read would be lost.
        if (const std::string now = VersionOf(*run.session, file.name); !now.empty() && now != file.version) {
            left.Add(file.name, 0, "It has changed since it was read.");
            file.isDone = true;
            continue;
        }
        if (!settings.moves) {
            // The next run would read it again.
            const bool isGone = server.Command("2", "DELE %s", file.name);
            gone += isGone || !server.IsUsable();  // its answer may be all that was lost
            if (!server.IsUsable()) return false;
            if (!isGone && !run.Ignores(server.Failure().code))
                left.Add(file.name, server.Failure().code, server.Failure().Text());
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
        ++gone;
        file.isDone = true;
    }
    return true;
}

}  // namespace weft::ftp
