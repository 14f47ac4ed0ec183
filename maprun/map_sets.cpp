// Maps that stay loaded between runs, their instances, and data of cards in memory.

#include <algorithm>
#include <atomic>
#include <memory>

#include "engine/engine.h"
#include "formats/run_codes.h"
#include "host/blocks.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "maprun/card_preparation.h"
#include "maprun/command_line.h"
#include "maprun/exits/exit_hook.h"
#include "maprun/map_entries.h"
#include "maprun/outcome.h"
#include "maprun/run_files.h"
#include "maprun/run_names.h"
#include "maprun/runner.h"

namespace weft::maprun {
namespace {

// The answer when no run was begun, because the set, its entry, the instance or the host is
// missing. LoadMapSet also starts out with it, until a step sets a code of its own.
constexpr uint16_t kNotRun = 0xFFFF;

/// A map in memory has no path of its own. The given one only names it, and says where it works when it is absolute.
std::string PathOfImage(std::string_view path) {
    constexpr std::string_view kMapExtension = ".qmc", kNoName = "_in_memory_";
    // The name must be longer than the extension, so ".qmc" alone does not count as a map's name.
    const bool isMapName = path.size() > kMapExtension.size() &&
                           EqualFolded(path.substr(path.size() - kMapExtension.size()), kMapExtension);
    // An absolute path without the extension is taken as a folder: "/data/in" gives
    // "/data/in/_in_memory_", while "/data/a.qmc" stays as it is. A relative one keeps at most its
    // last part: "sub/a.qmc" becomes a.qmc in the current folder.
    if (IsAbsolutePath(path)) return isMapName ? std::string(path) : JoinPath(path, kNoName);
    return JoinPath(CurrentFolder(), isMapName ? SplitPath(path).Name() : kNoName);
}

std::string AbsoluteHere(std::string_view path) {
    return IsAbsolutePath(path) ? std::string(path) : JoinPath(CurrentFolder(), path);
}

Owned<RunCallerRecord> HandleOf(OwnedEntry entry) {
    Owned<RunCallerRecord> handle = NewRecord<RunCallerRecord>();
    // When there is no memory for the handle, the entry still belongs to the parameter, which
    // frees it on return.
    if (handle) handle->lpMapEntry = entry.release();
    return handle;
}

/// Whatever happens inside, the caller gets a plain answer.
template <class Body, class Answer>
Answer Guarded(Answer failure, Body&& body) {
    // The callers are C functions, through which no exception may pass. Only what derives from
    // std::exception is caught here.
    try {
        return body();
    } catch (const std::exception&) {
        return failure;
    }
}

// --------------------------------------------------------------------------------------------------------------- runs

struct Request {
    // Borrowed, so the set has to stay loaded until the run is over. Callers fill this record by
    // position, so a new member must go behind those they list.
    MapSetEntry& entry;
    InstanceContext* instance = nullptr;
    void* mapObject = nullptr;
    MAPSTATUS* status = nullptr;
    // Null takes the options stored with the map; null `cards` likewise takes the map's own cards,
    // and `cardCount` is then ignored.
    const EXEOPTS* options = nullptr;
    const CARDINFO* cards = nullptr;
    uint16_t cardCount = 0;
    const EchoData* input = nullptr;
    EchoData* output = nullptr;
    DebugSession* debug = nullptr;
    const RunHost* host = nullptr;
    MessageCallback tellStatus = nullptr;
};

// No data or no entries gives an empty span, so the loops over it need no checks of their own.
std::span<EchoEntry> EntriesOf(const EchoData* data) {
    return data && data->lpEntries ? std::span(data->lpEntries, data->wCount) : std::span<EchoEntry>();
}

/// Data that would be lost, while the card reads its file or nothing instead: the run code that tells so, else 0.
int32_t RefusalOf(const MapRun& map, const EchoData* input, const EchoData* output) {
    // Input and output cards are numbered apart, each from 1. With three cards of which two are
    // inputs, an input entry may name card 1 or 2 and an output entry only card 1.
    const auto inputs = std::ranges::count_if(map.cardInfo, [](const CARDINFO& c) { return c.byFlag & CARD_INPUT; });
    const auto outputs = std::ssize(map.cardInfo) - inputs;
    for (const EchoEntry& entry : EntriesOf(input)) {
        if (entry.wCard == 0 || entry.wCard > inputs) return kMapBadCardNo;
        // No pointer with length 0 passes as empty data; a length without a pointer is refused.
        if (!entry.lpData && entry.dwLength != 0) return kMapReadInputFailed;
    }
    // Card 0 passes here, unlike among the inputs, as it asks for the audit log.
    const bool hasOutputs =
        std::ranges::all_of(EntriesOf(output), [&](const EchoEntry& e) { return e.wCard <= outputs; });
    return hasOutputs ? kMapCompleted : kMapBadCardNo;
}

void AddMemoryCard(MapRun& map, bool input, const EchoEntry& entry) {
    MemoryCard memory;
    memory.input = input;
    memory.number = entry.wCard;
    memory.isSized = !input;
    if (input && entry.lpData) memory.given = std::string_view(static_cast<const char*>(entry.lpData), entry.dwLength);
    // The data and the option below belong together by direction and number: the option puts the
    // card on the memory adapter, and this record holds what is given or where the result lies.
    map.memoryCards.push_back(std::move(memory));

    CardOption option;
    option.input = input;
    option.number = entry.wCard;
    option.adapter = CARD_ADAPTER_MEMORY;
    option.text = kDataInMemory;
    map.cardOptions.push_back(std::move(option));
}

/// Each wanted card points at its data within one block.
void HandOut(RunCall& call, const MapRun& map, EchoData& output) {
    // One more byte than the text has, for its closing zero. The entries will point into this
    // block, so they must not be freed one by one; FreeEchoData frees it as a whole.
    output.lpData = Block::CopyOf(call.echo.c_str(), call.echo.size() + 1).Release();
    for (EchoEntry& entry : EntriesOf(&output)) {
        entry.lpData = nullptr;
        entry.dwLength = 0;
        // Places are offsets into call.echo. If it holds "AAABB", with card 1 at start 0 and size
        // 3 and card 2 at start 3 and size 2, then card 2's entry points at "BB". Card 0 keeps the
        // place of the audit log.
        const EchoPlace* place = &map.auditPlace;
        for (const MemoryCard& memory : map.memoryCards)
            if (entry.wCard != 0 && !memory.input && memory.number == entry.wCard) place = &memory.place;
        // A card that wrote nothing keeps the null pointer and length 0 set above.
        if (place->size == 0) continue;
        entry.lpData = static_cast<char*>(output.lpData) + place->start;
        entry.dwLength = static_cast<uint32_t>(place->size);
    }
}

uint16_t RunSet(const Request& request, char* message, uint16_t messageSize) {
    std::string reason;  // hosts hear it by themselves
    // An exception anywhere inside ends as this code. `reason` lives outside the body because the
    // message is put together after it.
    const int32_t code = Guarded(int32_t{kMapRunNoMemory}, [&]() -> int32_t {
        RunCall call;
        call.platform = "Platform API for Linux";
        call.names = LibraryNames();
        call.dump = DumpExit::Find(false);
        call.prepared = &request.entry;
        call.instance = request.instance;
        call.statusRecord = request.status;
        call.debug = request.debug;
        call.status = request.tellStatus;
        call.host = request.host;
        if (request.host) {
            // A host makes the run count as the launcher's, with another platform name, instead of
            // one from the platform API.
            call.caller = Caller::Launcher;
            call.platform = "Launcher for Linux";
        }
        MapRun& map = call.maps.emplace_back();
        map.path = request.entry.szPath;
        map.commandText = map.path;
        map.options = request.options ? *request.options : request.entry.ExeOpts;
        // The caller's list replaces the map's as a whole; the two are not merged. Either way the
        // run works on its own copy of the records, not on the array of the entry, which further
        // runs share.
        if (request.cards) {
            map.cardInfo.assign(request.cards, request.cards + request.cardCount);
        } else {
            map.cardInfo.assign(request.entry.lpCardInfo, request.entry.lpCardInfo + request.entry.nCards);
        }
        map.object = MapObject(request.mapObject);
        BeginWithOptions(map);
        for (const EchoEntry& entry : EntriesOf(request.input)) AddMemoryCard(map, true, entry);
        for (const EchoEntry& entry : EntriesOf(request.output)) {
            // An output entry for card 0 is no card: it has the audit log kept in memory, and
            // HandOut later returns it through map.auditPlace.
            if (entry.wCard == 0) {
                map.options.bMemoryLog = map.options.bMemoryActionSized = 1;
            } else {
                AddMemoryCard(map, false, entry);
                map.returnsNoCode = true;
            }
        }
        // Checked before anything runs, so a wrong entry costs no output. HandOut still follows a
        // refusal and clears the output entries, so the caller finds no old pointers in them.
        const int32_t refusal = RefusalOf(map, request.input, request.output);
        const int32_t result = refusal != 0 ? refusal : RunOneMap(call, map);
        if (!EntriesOf(request.output).empty()) HandOut(call, map, *request.output);
        if (!request.host) reason = map.Reason(result);
        return result;
    });
    // Written after success as well as failure, if the caller gave a buffer.
    if (message) CopyText(message, messageSize, Explained(code, reason));
    return static_cast<uint16_t>(code);
}

}  // namespace
}  // namespace weft::maprun

using namespace weft;
using namespace weft::maprun;

extern "C" {

RunCallerRecord* LoadMapSet(const char* path, EXEOPTS** options, CARDINFO** cards, uint16_t* cardCount, uint16_t* error,
                            const void* image, uint32_t imageSize) {
    uint16_t ignored = 0;
    // Later steps can always write their code, even if the caller does not want it.
    uint16_t& code = error ? *error : ignored;
    code = kNotRun;
    return Guarded(static_cast<RunCallerRecord*>(nullptr), [&]() -> RunCallerRecord* {
        // Without an image the view is empty whatever `imageSize` says, and the map is read from
        // its file.
        const std::string_view bytes(static_cast<const char*>(image), image ? imageSize : 0);
        const std::string_view given = TextView(path);
        const std::shared_ptr<DumpExit> dump = image ? DumpExit::Find(false) : nullptr;
        // A map in memory leaves no file behind, so the dump keeps its bytes, except while it
        // plays an earlier run back.
        if (dump && !dump->PlaysBack()) dump->KeepMapImage(std::string(given), bytes);
        OwnedEntry entry = ReadEntry(image ? PathOfImage(given) : AbsoluteHere(given), bytes, code);
        // A copy of its own for the caller, which FreeMapSet frees by itself. It is allocated
        // before the map is loaded, so that lack of memory shows before the costly step.
        Owned<EXEOPTS> copy = NewRecord<EXEOPTS>();
        if (!entry || !copy) return nullptr;
        *copy = entry->ExeOpts;

        MapLoadSettings settings{};
        settings.hAudit = ENV_NO_HANDLE;
        RunFiles files;
        // ReadEntry used a RunFiles of its own that is gone by now, so the image has to be given
        // again for the loading.
        files.UseImage(bytes);
        entry->hMap = LoadQuilMap(entry->szPath, TellStatus, &settings, &files.Slots(), CallExit, &code);
        if (!entry->hMap) return nullptr;
        if (cardCount) *cardCount = static_cast<uint16_t>(entry->nCards);
        // Unlike the options this is no copy: the array belongs to the entry and goes with
        // FreeMapSet, so the caller must not free it.
        if (cards) *cards = entry->lpCardInfo;
        Owned<RunCallerRecord> set = HandleOf(std::move(entry));
        if (set && options) *options = copy.release();
        return set.release();
    });
}

// Instances of the set must be freed before it, since FreeMapInstance still reaches into the entry
// that goes here. `options` is the copy from LoadMapSet.
int32_t FreeMapSet(RunCallerRecord* set, EXEOPTS* options, uintptr_t) {
    FreeRunMapInstance(set);
    BlockFree(options);
    return 1;
}

int32_t MapSetCardCharset(RunCallerRecord* set, uint16_t card, uint8_t charset) {
    if (!set || !set->lpMapEntry) return 0;
    RunFiles files;
    return SetCardCharset(set->lpMapEntry->hMap, &files.Slots(), card, charset);
}

uint16_t RunMapSet(RunCallerRecord* set, const EXEOPTS* options, const CARDINFO* cards, uint16_t cardCount,
                   const EchoData* input, EchoData* output, char* message, uint16_t messageSize) {
    if (!set || !set->lpMapEntry) return kNotRun;
    // The three nulls are the instance, the map object and the status record, which a run on the
    // set itself does without.
    return RunSet({*set->lpMapEntry, nullptr, nullptr, nullptr, options, cards, cardCount, input, output}, message,
                  messageSize);
}

MapInstanceRecord* LoadMapInstance(RunCallerRecord* set) {
    if (!set || !set->lpMapEntry) return nullptr;
    Owned<MapInstanceRecord> instance = NewRecord<MapInstanceRecord>();
    if (!instance) return nullptr;
    RunFiles files;
    // Shared with the set, not owned: the set must outlive its instances.
    instance->lpMapEntry = set->lpMapEntry;
    instance->hInstance = GetInstance(set->lpMapEntry->hMap, &files.Slots());
    if (!instance->hInstance) return nullptr;
    // Atomic, as threads may load and free instances of one set at the same time. It is raised
    // only when nothing can fail any more, so the returns above have no count to take back.
    ++std::atomic_ref(set->lpMapEntry->nInstances);
    return instance.release();
}

MapInstanceRecord* LoadMapInstanceEx(RunCallerRecord* set, MessageCallback* callback, MAPSTATUS** status) {
    MapInstanceRecord* instance = LoadMapInstance(set);
    // Handed out even when no instance could be loaded; the status is then null. Otherwise it lies
    // within the instance and goes with it.
    if (callback) *callback = TellStatus;
    if (status) *status = instance ? &instance->Status : nullptr;
    return instance;
}

int32_t FreeMapInstance(MapInstanceRecord* instance) {
    if (!instance) return 1;
    RunFiles files;
    FreeInstance(instance->hInstance, &files.Slots());
    // Has to come before the record is freed, as the way to the entry leads through it.
    --std::atomic_ref(instance->lpMapEntry->nInstances);
    BlockFree(instance);
    return 1;
}

uint16_t RunMapInstance(MapInstanceRecord* instance, void* map, const EXEOPTS* options, const CARDINFO* cards,
                        uint16_t cardCount, const EchoData* input, EchoData* output, char* message,
                        uint16_t messageSize) {
    // The same run, only without a debug session.
    return DebugMapInstance(instance, map, options, cards, cardCount, input, output, message, messageSize, nullptr);
}

uint16_t DebugMapInstance(MapInstanceRecord* instance, void* map, const EXEOPTS* options, const CARDINFO* cards,
                          uint16_t cardCount, const EchoData* input, EchoData* output, char* message,
                          uint16_t messageSize, DebugSession* session) {
    if (!instance || !instance->lpMapEntry) return kNotRun;
    // The status record is part of the instance, so the instance must stay until the run has
    // ended.
    return RunSet({*instance->lpMapEntry, instance->hInstance, map, &instance->Status, options, cards, cardCount, input,
                   output, session},
                  message, messageSize);
}

uint16_t RunHostedMap(RunCallerRecord* set, void* map, const RunHost* host, const EXEOPTS* options,
                      const CARDINFO* cards, uint16_t cardCount, char* message, uint16_t messageSize) {
    if (!set || !set->lpMapEntry || !host) return kNotRun;
    // Hosted runs take no data in memory: input and output stay null, so the cards keep the
    // sources and targets of their card records or of the map.
    Request request{*set->lpMapEntry, nullptr, map, nullptr, options, cards, cardCount};
    request.host = host;
    // The set's status function is used only when the set says that it has one of its own;
    // otherwise the request names none.
    if (set->bOwnStatus) request.tellStatus = set->lpfnStatus;
    return RunSet(request, message, messageSize);
}

int32_t FreeEchoData(EchoData* data) {
    if (!data || data->wCount == 0 || !data->lpData) return 1;
    // The entries point into this one block, so a single call frees the data of them all. The
    // array of entries is not freed.
    BlockFree(data->lpData);
    data->lpData = nullptr;
    for (EchoEntry& entry : EntriesOf(data)) {
        entry.lpData = nullptr;
        entry.dwLength = 0;
    }
    // Cleared last, because EntriesOf takes its length from it. A second call then does nothing,
    // and whoever uses the record again has to set the count anew.
    data->wCount = 0;
    return 1;
}

RunCallerRecord* InitializeRunMapInstance(const char* path) {
    return Guarded(static_cast<RunCallerRecord*>(nullptr), [&]() -> RunCallerRecord* {
        uint16_t error = 0;
        // Reads only the path, the cards and the options; unlike LoadMapSet it does not load the
        // map. The error code is dropped, so a caller learns of a failure only by the null.
        OwnedEntry entry = ReadEntry(AbsoluteHere(TextView(path)), {}, error);
        return entry ? HandleOf(std::move(entry)).release() : nullptr;
    });
}

int32_t FreeRunMapInstance(RunCallerRecord* map) {
    // Takes over the entry before the handle that names it is freed; the entry itself goes on
    // return. A null handle is fine.
    const OwnedEntry entry(map ? map->lpMapEntry : nullptr);
    BlockFree(map);
    return 1;
}

uint8_t RunMapUsesInstance(EXITPARAM* parameters, RunCallerRecord* map, int32_t set) {
    if (!parameters) return 0;
    // The pointer and its flag change together, so that the flag never promises a map that is not
    // there. The other flags stay as they are.
    parameters->lpv = set ? map : nullptr;
    parameters->byCallerFlags = static_cast<uint8_t>(set ? parameters->byCallerFlags | EXIT_CALLER_MAP_GIVEN
                                                         : parameters->byCallerFlags & ~EXIT_CALLER_MAP_GIVEN);
    return parameters->byCallerFlags;
}

int32_t GetCardIOs(const char* path, CARDINFO** cards, uint16_t* cardCount, EXEOPTS* options, uint16_t* error) {
    // The caller's pointer must be null on entry; one that is already set is refused, not
    // overwritten, so an earlier list is not lost. GetDatabaseInfo does the same.
    if (!cards || *cards || !path) return 0;
    RunFiles files;
    *cards = GetCardInfo(path, cardCount, &files.Slots(), options, error);
    return *cards != nullptr;
}

int32_t GetDatabaseInfo(const char* path, const char* entry, void** information) {
    if (!information || *information || !path) return 0;
    RunFiles files;
    *information = GetDBInfoFromQMC(path, entry, &files.Slots());
    return *information != nullptr;
}

int32_t GetMapLogPath(const char* path, int32_t log, char* buffer, uint32_t size) {
    if (!path || !buffer || size == 0) return 0;
    return Guarded(0, [&] {
        RunCall call;
        call.names = LibraryNames();
        MapRun map;
        map.path = AbsoluteHere(TextView(path));
        uint16_t error = 0;
        if (!ReadMapInformation(map, error)) return 0;
        // Goes through the naming steps of a run without running the map, so the path follows from
        // the options stored in the map and not from those of some later call.
        BeginWithOptions(map);
        SetRunFolder(map);
        BuildRunFileNames(call, map);
        const bool isTrace = log == MAP_LOG_TRACE;
        // Reads as: for the trace, tracing must be on; for the audit log, auditing must be on and
        // the log must not be kept in memory, where it has no path. Whatever `log` is, if it is
        // not MAP_LOG_TRACE it means the audit log.
        if (isTrace ? !map.options.bTraceOn : !map.options.bAuditOn || map.options.bMemoryLog) return 0;
        CopyText(buffer, size, isTrace ? map.traceFile : LatestLogOf(map));
        // An empty name counts as no log. The cast gives this return the same type as the `return
        // 0` above, without which the lambda would not compile.
        return int32_t{*buffer != '\0'};
    });
}

int32_t GetRunquilTimingValues(uintptr_t) {
    return 0;
}

}  // extern "C"
