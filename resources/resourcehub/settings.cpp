/*
 * Turns an ini file into typed settings, with a default for whatever key is missing and many
 * numbers clamped to 16 bits. The constructor keeps the loaded file, because LimitsOf later reads
 * the keys of single adapters from it and falls back on the general limits that were read first. A
 * sharing mode out of range, or a stream memory limit that makes no sense, ends the construction
 * with std::invalid_argument.
 */
#include "resources/resourcehub/settings.h"

#include <algorithm>
#include <array>
#include <limits>
#include <stdexcept>

#include "host/process.h"
#include "host/texts.h"
#include "platform/platform.h"

namespace weft::resources {
namespace {

constexpr std::string_view kConnections = "Connections Manager", kAdapters = "Adapter Manager",
                           kResources = "Resource Manager";
constexpr int kDefaultSoftLimit = 4;
constexpr size_t kPathSize = 4096;
constexpr uint16_t kAllTraceLevels = 0x3F;

std::string PathOf(const std::string& given) {
    if (!given.empty()) return given;
    char set[kPathSize] = "";
    if (qpiGetVRXINI(set, sizeof set) == QPI_SUCCESS && *set) return set;
    return JoinPath(HomeFolder(), "vrx.ini");
}

// Clamps instead of wrapping: -5 becomes 0, and 70000 becomes 65535 where a bare cast would give
// 4464.
uint16_t Short(int64_t number) {
    return static_cast<uint16_t>(std::clamp<int64_t>(number, 0, std::numeric_limits<uint16_t>::max()));
}

}  // namespace

Settings::Settings(const std::string& path) {
    if (std::optional<IniFile> file = IniFile::Load(PathOf(path))) file_ = std::move(*file);
    const auto number = [this](std::string_view section, std::string_view name, int64_t otherwise) {
        return file_.GetNumber(section, name, otherwise);
    };

    limits.softLimit = Short(number(kConnections, "SLim", 0));
    limits.hardLimit = Short(number(kConnections, "HLim", 0));
    limits.minimum = Short(number(kConnections, "Min", 0));
    limits.keep = Short(number(kConnections, "Keep", 0));
    limits.idleSeconds = Short(number(kConnections, "Idle", number(kConnections, "Boot", 0)));
    // Only when all three are 0: a file that sets just Idle to 60 keeps a soft limit of 0, which
    // is none.
    if (!limits.softLimit && !limits.hardLimit && !limits.idleSeconds) limits.softLimit = kDefaultSoftLimit;

    usesThreads = number(kAdapters, "UseThreads", 1) != 0;
    survivesFaults = number(kConnections, "IgnoreGPFs", 1) != 0;
    waitLimit = std::chrono::seconds(Short(number(kConnections, "HLimTimeout", 0)));
    // At least 1 ms, because Transfer::Listen sleeps this long after an empty get and would
    // otherwise ask again without a pause.
    pollMinimum = std::chrono::milliseconds(std::max<int64_t>(number(kConnections, "PollWaitTimeMin", 2000), 1));
    // Never below the minimum: with PollWaitTimeMin at 20000 and no maximum given, both are 20000.
    pollMaximum =
        std::max(pollMinimum, std::chrono::milliseconds(Short(number(kConnections, "PollWaitTimeMax", 10000))));

    traceFile = file_.Get(kConnections, "DebugName", JoinPath(HomeFolder(), "vrxconn.log"));
    if (number(kConnections, "DebugAppend", 0) != 0) traceMode = FileMode::Append;
    traceLevels.back() = ReadTraceLevels(file_, TraceComponent::Connections);
    // Comes after the ini keys because it overrides their file name and levels; DebugAppend still
    // decides whether the file is appended to.
    if (const auto debugFile = GetVariable("QUILRMGR_DEBUG"); debugFile && !debugFile->empty()) {
        isDebugged = true;
        traceFile = *debugFile;
        traceLevels.fill(kAllTraceLevels);
    }

    const int64_t sharing = number(kConnections, "ShareConnectionThreads", 0);
    // Checked before the cast, so that threadSharing holds one of the enumerators.
    if (sharing < 0 || sharing > static_cast<int64_t>(ThreadSharing::AllAdapters))
        throw std::invalid_argument("**ERROR: ShareConnectionThreads setting is invalid.");
    threadSharing = ThreadSharing(sharing);
    constexpr int64_t kUsualThreads = 80, kNoLimit = 65535;
    const int64_t threads = number("Launcher", "MaxThreads", kUsualThreads);
    const bool isLimited = threads > 0 && threads < kNoLimit;
    // The default is twice the threads, 160 for the usual 80; a MaxThreads of 0 or of 65535 counts
    // as unlimited and gives 65535.
    waitingRuns = static_cast<uint32_t>(number(kResources, "MaxResourcePending", isLimited ? 2 * threads : kNoLimit));
    ReadStreams();
    // There is no transaction manager, threads have the system's stack, and whoever waits for a connection is woken.
    constexpr std::pair<std::string_view, const char*> kWithoutEffect[] = {
        {kAdapters, "TransManager"}, {kResources, "TransManager"}, {kResources, "Special"},
        {kResources, "StackSize"},   {kConnections, "HSleep"},     {kConnections, "Keep"}};
    for (const auto& [section, key] : kWithoutEffect)
        if (!file_.Get(section, key, "").empty()) ignored.push_back(key);
}

void Settings::ReadStreams() {
    constexpr int64_t kBytesPerMegabyte = 1 << 20;
    streamFolder = file_.Get(kResources, "StreamMaxMemDirectory", "");
    const std::string limit = file_.Get(kResources, "StreamMaxMemLimit", "");
    if (limit.empty() && streamFolder.empty()) return;
    const double megabytes = limit.empty() ? -1 : std::strtod(limit.c_str(), nullptr);
    // A folder without a limit arrives here as -1 and is refused. The negated comparison refuses
    // NaN too, which "megabytes < 0" would let through.
    if (!(megabytes >= 0)) throw std::invalid_argument("**ERROR: StreamMaxMem settings are invalid.");
    // A limit of 0.5 gives 524288 bytes; from 2048 on the result stays at 2147483647, so the cast
    // cannot overflow.
    streamMemory =
        static_cast<int>(std::min(megabytes * kBytesPerMegabyte, static_cast<double>(std::numeric_limits<int>::max())));
}

ConnectionLimits Settings::LimitsOf(const std::string& adapter) const {
    constexpr std::string_view kNeverKept[] = {"EMAIL", "FTP", "HTTP"};
    // The adapter's name is appended to the key, so FTP reads SLimFTP and takes the general soft
    // limit when that is missing.
    const auto read = [&](const char* key, int64_t otherwise) {
        return Short(file_.GetNumber(kConnections, key + adapter, otherwise));
    };
    ConnectionLimits own;
    own.softLimit = read("SLim", limits.softLimit);
    own.hardLimit = read("HLim", limits.hardLimit);
    own.minimum = read("Min", limits.minimum);
    own.keep = std::ranges::find(kNeverKept, adapter) != std::end(kNeverKept) ? 0 : read("Keep", limits.keep);
    // The adapter's own Boot key still goes before the general idle time, which may itself come
    // from Boot.
    own.idleSeconds = read("Idle", read("Boot", limits.idleSeconds));
    // One connection above the minimum must remain possible.
    if (own.hardLimit && own.minimum >= own.hardLimit) own.minimum = static_cast<uint16_t>(own.hardLimit - 1);
    return own;
}

}  // namespace weft::resources
