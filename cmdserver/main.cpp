// lumo MAP [OPTION]...   runs compiled maps and ends with the last one's return code.

#include <cstdio>
#include <cstdlib>

#include "cmdserver/arguments.h"
#include "cmdserver/status_line.h"
#include "formats/run_codes.h"
#include "host/files.h"
#include "host/notices.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/product.h"
#include "host/settings.h"
#include "host/texts.h"
#include "maprun/maprun.h"

namespace weft::cmdserver {
namespace {

constexpr const char* kUsage = R"(usage: lumo [-prof=FILE] [-N=FILE] MAP [OPTION]... [MAP [OPTION]...]... [@FILE]

Runs compiled maps (.qmc) one after the other and ends with the return code of the last one.

)";
constexpr const char* kUsageEnd = R"(  @FILE            more maps and options from a file; the last argument
  -?, --help       this text                            --version

For example: lumo MakeInvoices.qmc -IF1 march.txt -AE
)";

void PrintUsage(std::FILE* to) {
    for (const char* part : {kUsage, MapOptionHelp(), kUsageEnd}) std::fputs(part, to);
}

/// Where people find the objects that made a run end so; empty for other codes.
std::string WhereToLook(int32_t code) {
    constexpr const char *kInput = "look for INVALID in the trace that -TI writes",
                         *kOutput = "look for \"invalid\" in the trace that -TO writes";
    constexpr struct {
        RunCode code;
        const char* place;
    } kPlaces[] = {
        {kMapInputInvalid, kInput},   {kMapInputNoConsumed, kInput},    {kMapInContainsErrWarn, kInput},
        {kMapOutputInvalid, kOutput}, {kMapOutputInErrorWarn, kOutput}, {kMapOutContainsErrWarn, kOutput},
    };
    for (const auto& row : kPlaces) {
        // Codes are compared by absolute value, so a negative return code finds the same row as
        // its positive twin.
        if (row.code == std::abs(code)) return row.place;
    }
    return {};
}

// Makes one ServeMaps call out of the arguments. It keeps a reference to them and hands out
// pointers into its own members, so both must stay in place until Run returns.
class Server {
  public:
    explicit Server(const Arguments& arguments) : arguments_(arguments) {}

    int32_t Run() {
        // Settings come first: they fill runs_ and settingsPath_ for the steps below. When they
        // fail, InitPAPI has not been called yet, so leaving without ExitPAPI is right.
        if (!ReadSettings()) return kMapBadCmdLine;
        ReadProfile();
        KeepFreedMemory();
        WatchInterrupts();

        MapServer server{};
        server.lpArguments = arguments_.maps.data();
        server.lpszSettings = settingsPath_.c_str();
        server.lpProfile = profile_ ? &profile_->settings : nullptr;
        // The count goes without its sign, which only decides about onRun below: 3 gives three
        // runs with Pause between them, -3 three runs without.
        server.nRuns = std::abs(runs_);
        server.user = this;
        server.onMap = [](void* user, const char* path, int32_t refreshPeriod) {
            Self(user).line_.Begin(path, refreshPeriod);
        };
        server.onStatus = [](void* user, const char* text, MAPSTATUS* status) {
            if (status) Self(user).line_.Show(text, *status);
            // The answer is 1 until an interrupt has been seen and 0 from then on, also for calls
            // without a status.
            return int32_t{!Interrupted()};
        };
        if (runs_ > 0) server.onRun = [](void*) { Pause(); };
        server.onReport = [](void* user, const MapReport* report) { Self(user).Tell(*report); };
        const int32_t code = ServeMaps(&server);
        ExitPAPI();
        return code;
    }

  private:
    static Server& Self(void* user) { return *static_cast<Server*>(user); }

    /// False when those that the command line names are not there.
    bool ReadSettings() {
        const std::string home = HomeFolder();
        const std::string& given = arguments_.settingsFile;
        std::string path = given.empty() ? JoinPath(home, "vrx.ini") : AbsolutePath(given, CurrentFolder());
        if (!given.empty() && !FileExists(path) && FileExists(JoinPath(ProgramFolder(), given)))
            path = JoinPath(ProgramFolder(), given);
        if (!given.empty()) settingsPath_ = path;
        const std::optional<IniFile> found = IniFile::Load(path);
        if (!found && !given.empty()) {
            Notify("lumo", "The settings in " + path + " cannot be read.");
            return false;
        }
        // Only a named file must exist. Without vrx.ini the settings are empty, so RunsOf and the
        // lookups below fall back on their defaults.
        const IniFile settings = found.value_or(IniFile());
        runs_ = RunsOf(settings);
        // Whoever has both programs names the file once.
        const std::string names =
            settings.Get("Execution", "ResourceCfgFile", settings.Get("Launcher", "ResourceCfgFile", ""));
        // A relative name counts from the home folder here. A failure is told but does not keep
        // the maps from running.
        if (InitPAPI(names.empty() ? nullptr : AbsolutePath(names, home).c_str()) != 0)
            Notify("lumo", "The resource names in " + names + " cannot be read.");
        return true;
    }

    void ReadProfile() {
        const std::string& file = arguments_.profileFile;
        if (file.empty()) return;
        profile_ = Profile::Load(file);
        if (!profile_) return Notify("lumo", "Nothing is profiled: " + file + " cannot be read or lacks a setting.");
        // Set only now that the profile lies in profile_: moving a Profile can move the characters
        // of a short string, and a pointer taken earlier would then dangle.
        profile_->settings.lpszFile = profile_->file.c_str();
    }

    static void Pause() {
        if (!IsTerminal(StandardStream::Input) || !IsTerminal(StandardStream::Error)) return;
        std::fputs("In between RunQuilMap calls: press Enter. ", stderr);
        // Reads to the line's end, so that extra characters do not answer the next question. End
        // of input counts as an answer too.
        for (int c = std::getchar(); c != '\n' && c != EOF;) c = std::getchar();
    }

    void Tell(const MapReport& report) {
        // Elapsed times count ten-thousandths of a second: 12050 is shown as 1.2050, with padding
        // that keeps zeros right behind the point.
        constexpr int64_t kUnitsPerSecond = 10'000;
        // The status line has no line end, so it must go before anything else is printed on the
        // terminal.
        line_.Clear();
        if (report.nReturn == kMapCompleted) {
            if (report.bShowElapsed)
                std::fprintf(stderr, "%s: done in %lld.%04lld s\n", report.lpszMap,
                             static_cast<long long>(report.nElapsed / kUnitsPerSecond),
                             static_cast<long long>(report.nElapsed % kUnitsPerSecond));
            const std::string reason = report.lpszReason;
            // A reason that starts with a line break brings its own lines, so no blank is left at
            // the end of the first one.
            const char* const but = reason.starts_with('\n') ? ": done, but:" : ": done, but ";
            if (!reason.empty()) Notify("lumo", report.lpszMap + (but + reason));
            return;
        }
        std::string text = report.lpszMap ? std::string(report.lpszMap) + ": " : "";
        text += report.lpszMessage;
        // The code in parentheses follows, so a closing full stop is dropped: "Not found." with
        // code 12 becomes "Not found (12)".
        if (text.ends_with('.') && !text.ends_with(" .")) text.pop_back();
        text += " (" + std::to_string(report.nReturn) + ")";
        const std::string reason = *report.lpszReason ? report.lpszReason : WhereToLook(report.nReturn);
        const bool hasLines = reason.starts_with('\n');
        if (!reason.empty()) text += (hasLines ? ":" : ": ") + reason;
        Notify("lumo", text);
    }

    const Arguments& arguments_;
    std::optional<Profile> profile_;
    int32_t runs_ = 0;
    std::string settingsPath_;  ///< as the command line names it
    StatusLine line_;
};

int Main(const std::vector<std::string>& given) {
    const Arguments arguments(given);
    if (arguments.wantsVersion) {
        std::printf("%s %s\n", kProductName, kProductVersion);
        return 0;
    }
    if (arguments.wantsHelp) {
        PrintUsage(stdout);
        return 0;
    }
    if (given.empty()) {
        PrintUsage(stderr);
        return kMapBadCmdLine;
    }
    // Keeps the low eight bits, which is what a POSIX parent process sees of an exit status: -1
    // becomes 255.
    constexpr int kStatusBits = 0xFF;
    return Server(arguments).Run() & kStatusBits;
}

}  // namespace
}  // namespace weft::cmdserver

int main(int count, char** arguments) {
    weft::HoldMissingStreams();
    try {
        // The copy comes before HidePasswords, or the maps would get "***" for their passwords. It
        // also has to outlive Main, as Arguments::maps points into it.
        const std::vector<std::string> given(arguments + 1, arguments + count);
        weft::cmdserver::HidePasswords(arguments);
        return weft::cmdserver::Main(given);
    } catch (const std::bad_alloc&) {
        // A fixed text goes straight to the stream, since composing a message could need the
        // memory that has just run out.
        std::fputs("lumo: There is not enough memory (50)\n", stderr);
        return weft::kMapRunNoMemory;
    }
}
