#include "maprun/run_names.h"

#include <algorithm>
#include <random>

#include "formats/sealed_values.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/remarks.h"
#include "host/texts.h"

namespace weft::maprun {
namespace {

/// The same for all runs of a process.
const std::string& ProcessPart() {
    // Process 1 of one container and that of another may begin in the same second.
    static const std::string part =
        FormatTemplate("_%d%d%08x_", ProcessId(), SecondsSince1970(), std::random_device()());
    return part;
}

bool WantsShortNames() {
    static const bool wants = EqualFolded(GetVariable("VRX_USE83SHADOWFILES").value_or(""), "TRUE");
    return wants;
}

std::string Absolute(const RunCall& call, const std::string& setting, const MapRun& map) {
    const std::string path = ResolvePlace(call, setting);
    if (path.empty()) return map.folder;
    return IsAbsolutePath(path) ? path : JoinPath(map.folder, path);
}

/// A setting that names a folder means a file of the usual name in it.
std::string FileOfSetting(const RunCall& call, const std::string& setting, const MapRun& map, const std::string& name) {
    const std::string path = Absolute(call, setting, map);
    // A new file's name must not cost a look at all others of its folder.
    const bool isSpelledSo = !SplitPath(std::string_view(path)).extension.empty();
    const bool isFolder = path.ends_with('/') || path.ends_with('\\') || IsRootPath(path) ||
                          FolderExists(isSpelledSo ? Exactly(path) : PathArg(path));
    return isFolder ? JoinPath(path, name) : path;
}

constexpr std::string_view kUniqueStart = "Qil_", kLogExtension = ".log";

/// Whether UniqueName could have made this name for the map: behind the map's own follow the process and the run.
bool IsUniqueLogOf(std::string_view name, const MapRun& map) {
    const std::string start = std::string(kUniqueStart) + map.name + '_';
    return name.starts_with(start) && name.ends_with(kLogExtension) &&
           std::ranges::count(name.substr(start.size()), '_') == 1;
}

}  // namespace

std::string ResolveNames(const RunCall& call, const std::string& text, std::string_view others) {
    return call.names ? call.names->Resolve(text, others).value_or(text) : text;
}

std::string ResolvePlace(const RunCall& call, const std::string& text) {
    if (call.TextsAreFinal()) return text;  // a name that arrived may be a part of it
    const std::string place = ResolveNames(call, text);
    TellNamesIn(place);
    return call.caller == Caller::RunFunction ? Opened(place) : place;
}

void TellNamesIn(std::string_view text, std::string_view others) {
    for (const std::string_view name : UnknownNames(text, others))
        TellRemark(name, "no value is known for it, so it was used as it stands");
}

void SetRunFolder(MapRun& map) {
    const PathParts<std::string_view> parts = SplitPath(std::string_view(map.path));
    map.name = parts.base;
    map.folder = parts.folder;
    if (map.folder.size() > 1) map.folder.pop_back();
}

std::string UniqueName(const RunCall& call, const MapRun& map) {
    std::string name(call.caller == Caller::RunFunction ? "Run_" : kUniqueStart);
    return name.append(map.name).append(ProcessPart()).append(std::to_string(map.sequence));
}

std::string ShadowName(const RunCall& call, const MapRun& map, const RunCard& card, uint32_t attempt) {
    constexpr uint32_t kCards = 255, kRuns = 1'048'575;
    const char* direction = card.input ? "I" : "O";
    if (WantsShortNames())
        return FormatTemplate("%s%02x%05x.tmp", direction, card.number % kCards, (map.sequence + attempt) % kRuns);
    // Hidden from whoever fetches all results: they get it whole, but once is enough.
    return FormatTemplate(".%s.%s%d%s.tmp", UniqueName(call, map), direction, card.number,
                          attempt == 0 ? "" : "-" + std::to_string(attempt));
}

void ChooseShadowName(const RunCall& call, const MapRun& map, RunCard& card) {
    const std::string folder(SplitPath(std::string_view(card.text)).folder);
    for (uint32_t attempt = 0; card.shadowName.empty(); ++attempt) {
        std::string name = folder + ShadowName(call, map, card, attempt);
        if (!FileExists(Exactly(name))) card.shadowName = std::move(name);
    }
}

std::string WorkFileName(const std::string& beginning, const RunCard& card) {
    constexpr uint16_t kWithDigits = 100, kLetters = 26;
    const uint16_t number = card.number;
    std::string name = beginning + (card.input ? 'I' : 'O');
    if (number <= kWithDigits) return name + FormatTemplate("%02d", number % kWithDigits);
    name += static_cast<char>('0' + (number - kWithDigits - 1) / kLetters);
    return name += static_cast<char>('A' + (number - kWithDigits - 1) % kLetters);
}

void BuildRunFileNames(const RunCall& call, MapRun& map) {
    EXEOPTS& options = map.options;
    const std::string unique = UniqueName(call, map);
    // Work files that nobody will use again must not meet those of another run of the same map.
    const std::string workFolder = Absolute(call, map.workFolder, map);
    const bool mayBeReused = !options.bDeleteWorkFiles || std::ranges::any_of(map.cardInfo, [](const CARDINFO& info) {
        return (info.byFlag & CARD_REUSE_WORK_FILE) != 0;
    });
    map.keptWorkFiles = JoinPath(workFolder, map.name + ".");
    map.workFiles = mayBeReused ? map.keptWorkFiles : JoinPath(workFolder, unique + ".");
    map.handleInFile = JoinPath(map.folder, unique + ".hfn");
    if (options.bTraceOn) map.traceFile = FileOfSetting(call, map.traceFile, map, map.name + ".qtr");
    if (!options.bAuditOn) return;

    map.auditFile = FileOfSetting(call, map.auditFile, map, (options.bUniqueLog ? unique : map.name) + ".log");
    if (options.bUniqueLog || options.bMemoryLog) options.bAppendLog = 0;
    // A log that may come to nothing must not replace the one before, and one that many runs add to gets each run
    // whole.
    const bool mayStayEmpty = map.HighestAuditKind() >= AUDIT_ON_ERROR;
    if (options.bMemoryLog || !(mayStayEmpty || options.bAppendLog || call.caller == Caller::Launcher)) return;
    const std::string_view folder = SplitPath(std::string_view(map.auditFile)).folder;
    const std::string name =
        WantsShortNames() ? FormatTemplate("A%07x.tmp", map.sequence % 268'435'455) : unique + ".log.tmp";
    map.temporaryAudit = std::string(folder) + name;
}

std::string LatestLogOf(const MapRun& map) {
    if (!map.options.bUniqueLog) return map.auditFile;
    const std::string folder(SplitPath(std::string_view(map.auditFile)).folder);
    std::string latest;
    int64_t when = 0;
    for (const std::string& name : ListFolder(folder).value_or(std::vector<std::string>())) {
        if (!IsUniqueLogOf(name, map)) continue;
        const std::optional<FileInfo> info = GetFileInfo(folder + name);
        if (!info || info->modified < when) continue;
        when = info->modified;
        latest = folder + name;
    }
    return latest;
}

}  // namespace weft::maprun
