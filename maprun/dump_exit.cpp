#include "maprun/dump_exit.h"

#include <algorithm>
#include <atomic>
#include <charconv>

#include "formats/adapters.h"
#include "formats/calls/exit_param.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/immortal.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"

namespace weft::maprun {
namespace {

constexpr const char* kVariable = "VRX_DUMP_EXIT_INI";
constexpr size_t kLongestMap = 32;

/// By EXIT_CALL_...
constexpr std::string_view kCallNames[] = {"UNKNOWN",  "EXIT",          "DDEQUERY",  "RUNMAP",  "DBQUERY",
                                           "DBLOOKUP", "GET",           "PUT",       "XMLEXIT", "EXTFUNC",
                                           "JEXIT",    "NATIVEXMLEXIT", "XDSXMLEXIT"};
constexpr std::string_view kInput = "INPUT", kOutput = "OUTPUT", kPut = "PUT";

std::string_view CallName(uint16_t type) {
    return kCallNames[type < std::size(kCallNames) ? type : 0];
}

/// The text behind "key=", which begins a line.
std::optional<std::string> ValueOf(std::string_view text, const std::string& key) {
    const std::string wanted = "\n" + key + "=";
    const std::string whole = "\n" + std::string(text);
    const size_t at = whole.find(wanted);
    if (at == whole.npos) return std::nullopt;
    std::string value = whole.substr(at + wanted.size(), whole.find('\n', at + 1) - at - wanted.size());
    value.erase(value.find_last_not_of(" \t\r") + 1);
    return value;
}

std::optional<int32_t> NumberOf(std::string_view text, const std::string& key) {
    const std::optional<std::string> value = ValueOf(text, key);
    int32_t number = 0;
    if (value) std::from_chars(value->data(), value->data() + value->size(), number);
    return value ? std::optional(number) : std::nullopt;
}

struct Present {
    std::atomic<bool> isNone = false;  ///< known to be, so that many threads need not take turns to see it
    std::mutex lock;
    bool isRead = false;
    std::shared_ptr<DumpExit> dump;
};
Present& ThePresent() {
    static Immortal<Present> present;
    return *present;
}

}  // namespace

// ----------------------------------------------------------------------------------------------------------- settings

std::shared_ptr<DumpExit> DumpExit::Find(bool isCommandServer) {
    Present& present = ThePresent();
    if (present.isNone) return nullptr;
    const std::lock_guard guard(present.lock);
    if (!std::exchange(present.isRead, true))
        if (const auto path = GetVariable(kVariable); path && !path->empty())
            present.dump = Read(*path, isCommandServer);
    present.isNone = !present.dump;
    return present.dump;
}

void DumpExit::Forget() {
    Present& present = ThePresent();
    const std::lock_guard guard(present.lock);
    present.isRead = present.isNone = false;
    present.dump.reset();
}

DumpExit::~DumpExit() {
    Log(Level::Information, "***** E N D I N G   D U M P  E X I T *****");
}

std::shared_ptr<DumpExit> DumpExit::Read(const std::string& path, bool isCommandServer) {
    const std::optional<std::string> text = ReadTextFile(path);
    const std::optional<std::string> location = text ? ValueOf(*text, "DumpExitLocation") : std::nullopt;
    if (!location || !FolderExists(*location)) return nullptr;
    auto dump = std::make_shared<DumpExit>(*location);
    dump->Log(Level::Information, "***** S T A R T I N G   D U M P  E X I T *****");
    return dump->Configure(path, *text, isCommandServer) ? dump : nullptr;
}

bool DumpExit::Configure(const std::string& path, const std::string& text, bool isCommandServer) {
    const auto refuse = [this](const std::string& reason) {
        Log(Level::Error, reason);
        return false;
    };
    for (const char* key : {"CreateDumpFiles", "PlaybackDumpFiles", "DumpAll"})
        if (!NumberOf(text, key)) return refuse("Cannot find value for key in INI file: " + std::string(key));
    const bool creates = *NumberOf(text, "CreateDumpFiles") != 0;
    playsBack_ = *NumberOf(text, "PlaybackDumpFiles") != 0;
    dumpsAll_ = *NumberOf(text, "DumpAll") != 0;
    if (creates == playsBack_)
        return refuse(creates ? "Both 'CreateDumpFiles' and 'PlaybackDumpFiles' are selected in the INI file.  No "
                                "dumping or playback."
                              : "Neither 'CreateDumpFiles' or 'PlaybackDumpFiles' is selected in the INI file.  No "
                                "dumping or playback.");
    if (playsBack_ && !isCommandServer) return refuse("Playback only allowed from Command Server.");

    if (dumpsAll_) Log(Level::Information, "Dump Exit using 'Dump all maps'.");
    for (int number = 1; !dumpsAll_; ++number) {
        const std::string key = "DumpMap" + std::to_string(number);
        const std::optional<std::string> map = ValueOf(text, key);
        if (!map) break;
        if (map->size() > kLongestMap) {
            Log(Level::Warning, "Names of maps have 32 characters or less.  Skipping key=value:  " + key + "=" + *map);
            continue;
        }
        maps_.insert(*map);
        Log(Level::Information, "Dump Exit initialized map '" + *map + "'.");
    }
    if (!dumpsAll_ && maps_.empty())
        return refuse("DumpAll key is 0 and no individual maps are configured in the INI file.");

    if (playsBack_) {
        const auto map = NumberOf(text, "PlaybackMapInstance"), run = NumberOf(text, "PlaybackRunInstance");
        if (!map || !run)
            return refuse("Cannot find value for key in INI file: PlaybackMapInstance, PlaybackRunInstance");
        playedMapInstance_ = *map;
        playedRunInstance_ = *run;
        Log(Level::Information, FormatTemplate("Dump Exit set for playback of dump files using map instance %d, run "
                                               "instance %d.",
                                               *map, *run));
    } else {
        Log(Level::Information, "Dump Exit set for creating dump files.");
        const std::string copy = InFolder("vrxDumpExit.ini");
        if (IsSameFile(copy, path)) {
            Log(Level::Information, "INI exists already: " + copy);
        } else {
            Write(copy, text, "INI backup");
        }
    }
    Log(Level::Information, "Dump Exit initialized successfully.");
    return true;
}

void DumpExit::Log(Level level, const std::string& text) {
    constexpr const char* kLevels[] = {"Information", "Warning", "Error"};
    const std::lock_guard guard(lock_);
    File log(InFolder("DumpExit.log"), FileMode::Append);
    log.Write(FormatTemplate("KYX Dump Exit at %s:  %s: %s\n", CalendarText(LocalTime(NanosecondsSince1970())),
                             kLevels[static_cast<int>(level)], text));
}

// -------------------------------------------------------------------------------------------------------------- names

std::string DumpExit::InFolder(const std::string& name) const {
    return JoinPath(location_, name);
}

std::string DumpExit::NameOf(const char* kind, const DumpPosition& position, std::string_view callType, int32_t number,
                             const char* direction) const {
    return InFolder(FormatTemplate("%s_%s_%s_%d.%d.%d_%s.txt", kind, position.map, callType, position.mapInstance,
                                   position.runInstance, number, direction));
}

/// The file's name up to its first dot.
std::string DumpExit::BaseName(std::string_view path) {
    std::string_view name = SplitPath(path).Name();
    name = name.substr(0, name.find('.'));
    return name.empty() ? "unknown" : std::string(CutText(name, kLongestMap));
}

int32_t DumpExit::NextRunInstance(std::string_view mapPath) {
    const std::lock_guard guard(lock_);
    const auto [entry, isNew] = runInstances_.try_emplace(BaseName(mapPath), 0);
    return isNew ? 0 : ++entry->second;
}

// ---------------------------------------------------------------------------------------------------------- recording

void DumpExit::Write(const std::string& path, std::string_view data, std::string_view kind) {
    const std::error_code error = WriteFileSafely(path, data);
    if (error) {
        Log(Level::Error, "Error writing to Dump Exit file: " + path + ": " + error.message());
    } else {
        Log(Level::Information, "Created " + std::string(kind) + ": " + path);
    }
}

void DumpExit::KeepMap(const std::string& path) {
    const std::string name = BaseName(path), copy = InFolder(name + ".qmc");
    if (!IsSelected(name)) return;
    bool isDuplicate;
    {
        const std::lock_guard guard(lock_);
        isDuplicate = std::ranges::any_of(copied_, [&](const std::string& other) { return BaseName(other) == name; });
        if (!copied_.insert(path).second) return;
    }
    if (isDuplicate) Log(Level::Warning, "Duplicate map name found for map copy struct: '" + name + "'");
    if (IsSameFile(path, copy))
        return Log(Level::Warning, "Shouldn't run maps in dump location in create dump mode: " + path);
    if (const std::error_code error = CopyFile(path, copy)) {
        Log(Level::Error, "Cannot create file: " + copy + ": " + error.message());
    } else {
        Log(Level::Information, "Created Dump Exit map: " + copy);
    }
}

void DumpExit::KeepMapImage(const std::string& path, std::string_view image) {
    if (IsSelected(BaseName(path))) Write(InFolder(BaseName(path) + ".qmc"), image, "Dump Exit map from memory");
}

void DumpExit::KeepMetadata(const std::string& path, const std::string& mapFolder) {
    constexpr std::string_view kReference = "schemaLocation";
    if (path.empty() || path.starts_with("http")) return;
    const std::string source = AbsolutePath(path, mapFolder);
    const std::string copy = InFolder(std::string(SplitPath(std::string_view(source)).Name()));
    if (FileExists(copy)) return;
    const std::optional<std::string> text = ReadTextFile(source);
    if (!text) return Log(Level::Warning, "Cannot open MetaData file: " + source);
    Write(copy, *text, "Dump Exit MetaData file");
    const std::string folder(SplitPath(std::string_view(source)).folder);
    for (size_t at = 0; (at = text->find(kReference, at)) != text->npos;) {
        at += kReference.size();
        const size_t open = text->find('"', at), close = open == text->npos ? open : text->find('"', open + 1);
        if (close == text->npos) break;
        KeepMetadata(text->substr(open + 1, close - open - 1), folder);
    }
}

std::string DumpExit::NameForInput(DumpPosition& position) {
    return NameOf("DumpExit", position, kInput, position.received++, "FROM");
}

void DumpExit::KeepInput(DumpPosition& position, const std::string& path) {
    const std::string copy = NameForInput(position);
    if (const std::error_code error = CopyFile(path, copy)) {
        Log(Level::Error, "Cannot open input file: " + path + ": " + error.message());
    } else {
        Log(Level::Information, "Created Dump Exit file: " + copy);
    }
}

void DumpExit::KeepSent(DumpPosition& position, uint16_t callType, std::string_view data) {
    Write(NameOf("DumpExit", position, CallName(callType), position.sent++, "TO"), data);
}

void DumpExit::KeepReceived(DumpPosition& position, uint16_t callType, std::string_view data) {
    Write(NameOf("DumpExit", position, CallName(callType), position.received++, "FROM"), data);
}

void DumpExit::TellCall(const DumpPosition& position, uint16_t callType, std::string_view command,
                        std::string_view message, int32_t code) {
    Log(Level::Information, FormatTemplate("Exit rule '%s' '%s' status for map '%s' instance %d.%d : %s (%d)",
                                           CallName(callType), GetAdptMaskedCmd(command), position.map,
                                           position.mapInstance, position.runInstance, message, code));
}

// ------------------------------------------------------------------------------------------------------- playing back

std::optional<std::string> DumpExit::FindMap(const std::string& path) {
    const std::string copy = InFolder(BaseName(path) + ".qmc");
    if (!IsSelected(BaseName(path))) return std::nullopt;
    if (!FileExists(copy)) {
        Log(Level::Warning, "Did not find Dump Exit map: " + copy);
        return std::nullopt;
    }
    Log(Level::Information, "Using Dump Exit map: " + copy);
    return copy;
}

std::string DumpExit::NextRecorded(DumpPosition& position, std::string_view callType) const {
    DumpPosition recorded = position;
    recorded.mapInstance = playedMapInstance_;
    recorded.runInstance = playedRunInstance_;
    return NameOf("DumpExit", recorded, callType, position.received++, "FROM");
}

std::optional<std::string> DumpExit::FindInput(DumpPosition& position) {
    const std::string path = NextRecorded(position, kInput);
    const bool exists = FileExists(path);
    Log(exists ? Level::Information : Level::Error,
        (exists ? "Using Dump Exit file: " : "Cannot find Dump Exit file: ") + path);
    return exists ? std::optional(path) : std::nullopt;
}

std::optional<std::string> DumpExit::FindAnswer(DumpPosition& position, uint16_t callType) {
    const std::string path = NextRecorded(position, CallName(callType));
    std::optional<std::string> answer = ReadTextFile(path);
    if (!answer) Log(Level::Error, "Cannot open Dump Exit file: " + path);
    return answer;
}

std::string DumpExit::NameForOutput(DumpPosition& position) {
    const std::string path = NameOf("Playback", position, kOutput, position.sent++, "TO");
    Log(Level::Information, "Created Playback OUTPUT file name: " + path);
    return path;
}

void DumpExit::TakePut(DumpPosition& position, std::string_view data) {
    Log(Level::Information, "Ignoring 'PUT' rule for map '" + position.map + "'");
    Write(NameOf("Playback", position, kPut, position.sent++, "TO"), data, "Playback PUT file");
}

}  // namespace weft::maprun
