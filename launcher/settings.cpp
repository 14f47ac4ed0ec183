#include "launcher/settings.h"

#include <algorithm>
#include <charconv>

#include "host/paths.h"
#include "host/process.h"
#include "host/settings.h"
#include "host/texts.h"

namespace weft::launcher {

const char* const kUsage = R"(usage: launcherapp [-N=FILE] [OPTION]... [SYSTEM.qsl]...

Runs maps by itself: when files or messages arrive, or when their time has come. Without a system file it takes
all of the folder "systems". An interrupt, or a request to end, lets running maps finish and stops it.

  -N=FILE        settings, else vrx.ini where the system is installed
  -SA,B,C        ports for status, monitor and control; 0 for any free one
  -M9            so many maps at once
  -T9            seconds that a file lies before it is deleted with its run, and that one rests which is
                 written again
  -L[CSEWH][=FILE]  summary log: configuration, start, errors, warnings, exit; FILE counts
                 from where the system is installed, all other files from the current folder
  -D=FILE        trace
  -C=FILE        names that paths and commands may use
  -G             shares its table of files in use with other processes
  --help         this text           --version

launcher.md in the folder examples tells how a system file is made.
)";

namespace {

constexpr int64_t kMostMilliseconds = 10'000;

/// Unquoted, with '' for a quote inside.
std::string Unquoted(std::string_view text) {
    if (!text.starts_with('\'')) return std::string(text);
    std::string result;
    for (size_t i = 1; i < text.size(); ++i) {
        if (text[i] == '\'' && text.substr(i + 1, 1) != "'") break;
        if (text[i] == '\'') ++i;
        result += text[i];
    }
    return result;
}

/// "-N=FILE", "-NFILE".
std::string_view WithoutEquals(std::string_view value) {
    return value.starts_with('=') ? value.substr(1) : value;
}

std::string PathHere(std::string_view value) {
    const std::string path = Unquoted(WithoutEquals(value));
    return path.empty() ? path : AbsolutePath(path, CurrentFolder());
}

/// The digits at the beginning, at most so many; null without any.
std::optional<uint32_t> NumberOf(std::string_view text, size_t digits) {
    uint32_t number = 0;
    text = text.substr(0, digits);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc()) return std::nullopt;
    return number;
}

}  // namespace

Settings::Settings(const std::vector<std::string>& arguments) {
    file = JoinPath(HomeFolder(), "vrx.ini");
    for (const std::string& word : arguments)
        if (word.starts_with("-N=") || word.starts_with("-n=")) file = PathHere(std::string_view(word).substr(2));
    ReadFile();
    for (const std::string& word : arguments) ReadWord(word);
    mostRuns = std::max(mostRuns, uint32_t{1});
    if (mostRunsOfWatch == 0) {
        mostRunsOfWatch = mostRuns;
        growsWithWatches = false;
    }
}

void Settings::ReadFile() {
    const std::optional<IniFile> found = IniFile::Load(file);
    hasFile = found.has_value();
    const IniFile ini = found.value_or(IniFile());
    const auto number = [&ini](std::string_view section, std::string_view name, uint32_t otherwise) {
        return static_cast<uint32_t>(
            std::clamp(ini.GetNumber(section, name, otherwise), int64_t{0}, int64_t{INT32_MAX}));
    };
    const auto pathOf = [&ini](std::string_view section, std::string_view name) {
        const std::string path = ini.Get(section, name, "");
        return path.empty() ? path : AbsolutePath(path, HomeFolder());
    };
    constexpr std::string_view kLauncher = "Launcher", kFiles = "FileAdapter";
    home = pathOf(kLauncher, "HomeDir");
    if (home.empty()) home = HomeFolder();
    resourceNames = pathOf(kLauncher, "ResourceCfgFile");
    if (resourceNames.empty()) resourceNames = pathOf("Execution", "ResourceCfgFile");

    mostRuns = number(kLauncher, "MaxThreads", mostRuns);
    mostRunsOfWatch = number(kLauncher, "WatchMaxThreads", 0);
    growsWithWatches = number(kLauncher, "DisableMaxThreads", 0) != 0;
    pendingHigh = number(kLauncher, "InitPendingHigh", 0);
    pendingLow = number(kLauncher, "InitPendingLow", 0);
    const int64_t pause = ini.GetNumber(kLauncher, "InitPendingIdleMS", 1);
    idle = std::chrono::milliseconds(pause < 0 ? kMostMilliseconds : std::min(pause, kMostMilliseconds));
    sharesTable = number("Resource Manager", "CentralMgmt", 0) != 0;
    loadsMapEachTime = number(kLauncher, "LoadMapEveryTime", 0) != 0;
    endsRetriesOnPause = number(kLauncher, "KillIOOnPause", 0) != 0;
    const int64_t cached = ini.GetNumber(kLauncher, "RunMapCacheMaxNum", 0);
    if (cached != -1 && !loadsMapEachTime)
        cachedMaps = static_cast<int32_t>(std::clamp(cached, int64_t{0}, int64_t{INT32_MAX}));
    constexpr int kJavaOptions = 128;
    for (int i = 1; i <= kJavaOptions; ++i)
        hasJavaOptions |= !ini.Get("JVM Options", "option" + std::to_string(i), "").empty();

    traceFile = pathOf(kLauncher, "DebugLog");
    namesTraceFile = !traceFile.empty();
    if (!namesTraceFile) traceFile = JoinPath(HomeFolder(), "launcherapp.log");
    summaries.push_back(ini.Get(kLauncher, "LauncherLog", ""));
    countsProcess = number(kLauncher, "LoadPDH", 1) != 0;
    adapterTraceOff = number(kLauncher, "MapAdapterTraceOff", 0) != 0;
    networkName = ini.Get(kLauncher, "NetworkHostName", "");

    journalFolder = pathOf(kFiles, "Journaling");
    adapterTrace = pathOf(kFiles, "Logging");
    triggerTime = number(kLauncher, "TriggerTime", triggerTime);
    listenCount = number(kFiles, "FileListenCount", listenCount);
    listenSleep = number(kFiles, "ListenSleepTime", listenSleep);
    watchesHidden = number(kFiles, "WatchHiddenFiles", 1) != 0;
}

void Settings::ReadWord(std::string_view word) {
    constexpr size_t kDigits = 4;
    constexpr uint32_t kMostTriggerTime = 60;
    if (word == "--help" || word == "-?") wantsHelp = true;
    if (word == "--version") wantsVersion = true;
    if (word.starts_with("--") && !wantsHelp && !wantsVersion && unknown.empty()) unknown = word;
    if (word.empty() || word == "-" || word == "-?" || word.starts_with("--")) return;
    if (!word.starts_with('-')) {
        systemFiles.push_back(PathHere(word));
        return;
    }
    const std::string_view value = word.substr(2);
    switch (UpperAscii(word[1])) {
        case 'C':
            resourceNames = PathHere(value);
            break;
        case 'D':
            ReadDebug(value);
            break;
        case 'G':
            sharesTable = true;
            break;
        case 'L':
            summaries.emplace_back(value);
            break;
        case 'M':
            mostRuns = NumberOf(value, kDigits).value_or(mostRuns);
            break;
        case 'N':  // read before the others
        case 'P':  // accepted
            break;
        case 'S':
            ReadPorts(value);
            break;
        case 'T':
            triggerTime = std::min(NumberOf(value, kDigits).value_or(triggerTime), kMostTriggerTime);
            break;
        default:
            systemFiles.push_back(PathHere(word.substr(1)));
    }
}

/// Of the switches only the path has an effect.
void Settings::ReadDebug(std::string_view value) {
    const size_t path = value.find('=');
    if (path == value.npos || path + 1 == value.size()) return;
    traceFile = PathHere(value.substr(path));
    namesTraceFile = true;
}

void Settings::ReadPorts(std::string_view value) {
    constexpr size_t kDigits = 6;
    ports = {0, 0, 0};
    for (uint16_t* port : {&ports.status, &ports.monitor, &ports.control}) {
        *port = static_cast<uint16_t>(NumberOf(value, kDigits).value_or(0));
        const size_t comma = value.find(',');
        if (comma == value.npos) return;
        value.remove_prefix(comma + 1);
    }
}

}  // namespace weft::launcher
