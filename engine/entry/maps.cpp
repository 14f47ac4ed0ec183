// Loading and unloading maps, and changes to loaded ones.

#include "engine/engine.h"
#include "engine/entry/guard.h"
#include "engine/entry/handles.h"
#include "engine/entry/instances.h"
#include "engine/map/card_info.h"
#include "engine/map/read_map.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

// Reads the map and then lays the caller's settings over it. Failures leave by exception, which
// the Guarded call in LoadQuilMap turns into an error code, so a map that fails halfway is never
// added to the table.
std::shared_ptr<OpenMap> Load(const char* path, const MapLoadSettings& settings, MapEnvironment& environment) {
    auto open = std::make_shared<OpenMap>(ReadCompiledMap(Environment(environment), path ? path : ""));
    LoadedMap& map = open->map;
    map.path = path ? path : "";
    map.settings = RunSettings(settings);
    if ((map.settings.trace.input || map.settings.trace.rules) && map.settings.trace.file.empty())
        throw MapLoadError(kMapNoOptions, "A trace needs a file.");
    if (settings.lpCardInfo && settings.nCards > 0) {
        const std::span overrides(settings.lpCardInfo, static_cast<size_t>(settings.nCards));
        if (!ApplyOverrides(map.file, overrides, map.sources))
            throw MapLoadError(kMapBadCardNo, "Settings are for a card that the map does not have.");
    }
    // Has to follow the overrides, which work on the file; SetCardCharset makes the plans again
    // after its own change.
    map.MakePlans();
    return open;
}

/// Texts of a type and of everything inside it get the character set.
void SetCharset(CompiledMap& file, TypeId type, CharsetCode charset, ById<TypeId, bool>& seen) {
    // A list of waiting types replaces recursion, so deep nesting costs no stack. `seen` keeps a
    // type that is used in several places from being handled twice, and ends the walk should a
    // type contain itself.
    std::vector<TypeId> waiting{type};
    while (!waiting.empty()) {
        const TypeId next = waiting.back();
        waiting.pop_back();
        if (seen[next]) continue;
        seen[next] = true;
        const TypeRecord& record = file.Types()[next];
        if (record.IsItem()) {
            if (!record.classes.Has(TypeClass::Binary)) file.SetItemCharset(next, charset);
            continue;
        }
        for (const ComponentRecord& component : file.ComponentsOf(record)) waiting.push_back(component.type);
    }
}

}  // namespace
}  // namespace weft::engine

using namespace weft;
using namespace weft::engine;

extern "C" {

// Returns null on failure, with the reason in `error` if the caller gave one. The code is set to
// kMapCompleted first, so a value left from an earlier call does not survive a success.
MapContext* LoadQuilMap(const char* path, MessageCallback status, const MapLoadSettings* settings,
                        MapEnvironment* environment, ExitHook hook, uint16_t* error) {
    uint16_t ignored = 0;
    uint16_t& code = error ? *error : ignored;
    code = kMapCompleted;
    if (!settings || !environment) {
        code = kMapNoOptions;
        return nullptr;
    }
    return Guarded(
        [&]() -> MapContext* {
            // Reading happens before the lock is taken; just the entry into the table needs it.
            const std::shared_ptr<OpenMap> open = Load(path, *settings, *environment);
            open->map.callback = status;
            open->map.hook = hook;
            const CallerLock lock(environment);
            return Maps().Add(open);
        },
        [&](RunCode failure) -> MapContext* {
            code = failure;
            return nullptr;
        });
}

// Answers 1 when the map was unloaded, kMapBadMmh for an unknown handle, and otherwise the code of
// the failure.
int32_t UnLoadQuilMap(MapContext* handle, MapEnvironment* environment) {
    return Guarded(
        [&]() -> int32_t {
            std::shared_ptr<OpenMap> open;
            std::vector<std::shared_ptr<Instance>> instances;
            {
                const CallerLock lock(environment);
                open = Maps().Remove(handle);
                if (!open) return kMapBadMmh;
                // Taken out under the same lock as the map, so whoever holds the lock next finds
                // neither. The shared pointers keep the instances alive until the loop below has
                // ended them without the lock.
                instances = Instances().RemoveIf([&](const Instance& instance) { return instance.map == open; });
            }
            for (const auto& instance : instances) EndInstance(*instance, environment);
            open->isUnloaded = true;
            EndMap(*open, environment);
            return 1;
        },
        [](RunCode code) -> int32_t { return code; });
}

// Without `append` the list is emptied first, so a null breakpoint then means "remove all" and
// answers 0. A null breakpoint with `append` is refused with kMapBadMmh, as are an unknown handle
// and a full list.
int32_t SetBreakPoint(MapContext* handle, MapEnvironment* environment, const BreakpointRecord* breakpoint,
                      uint8_t append) {
    return CodeOf([&]() -> uint16_t {
        const CallerLock lock(environment);
        const std::shared_ptr<OpenMap> open = Maps().Find(handle);
        if (!open || (!breakpoint && append)) return kMapBadMmh;
        std::vector<BreakpointRecord>& breakpoints = open->map.breakpoints;
        if (!append) breakpoints.clear();
        if (!breakpoint) return 0;
        if (breakpoints.size() >= MAX_BREAKPOINTS) return kMapBadMmh;

        BreakpointRecord copy = *breakpoint;
        const CompiledMap& file = open->map.file;
        const std::string_view name = TextView(copy.szMapName, sizeof copy.szMapName);
        copy.dwMapIndex = 0;
        // The index is found by name, whatever the caller put there. If no map has the name, it
        // ends at the number of maps: 3 in a file whose maps are 0 to 2.
        while (copy.dwMapIndex < file.Maps().size() && file.MapName(static_cast<MapId>(copy.dwMapIndex)) != name)
            ++copy.dwMapIndex;
        breakpoints.push_back(copy);
        return 0;
    });
}

// Answers 1 in every case: an unknown handle, a card the map does not have or a charset above
// kLastCharset changes nothing.
int32_t SetCardCharset(MapContext* handle, MapEnvironment* environment, uint16_t card, uint32_t charset) {
    return Guarded(
        [&] {
            const CallerLock lock(environment);
            const std::shared_ptr<OpenMap> open = Maps().Find(handle);
            const auto index = open ? CardIndex(open->map.file, card) : std::nullopt;
            if (!index || charset > kLastCharset) return 1;
            CompiledMap& file = open->map.file;
            ById<TypeId, bool> seen(file.Types().size());
            SetCharset(file, file.Cards()[*index].type, static_cast<CharsetCode>(charset), seen);
            open->map.MakePlans();
            return 1;
        },
        [](RunCode) { return 1; });
}

int32_t LibMain(void*, uintptr_t, uintptr_t, uintptr_t) {
    return 1;
}

}  // extern "C"
