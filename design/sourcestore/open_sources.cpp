/*
 * Leads from a handle to its open map source, and from an external map to the map that it stands
 * for. The handle table is the shared state; its entries hold the further handles that
 * OpenReference opened for them. MapToRead opens these on demand, and DropReference and
 * CloseHandle close them again. OpenSourceOf and the lookups built on it throw Refused on failure,
 * while closing an unknown handle does nothing.
 */
#include "design/sourcestore/open_sources.h"

#include <algorithm>

#include "design/sourcestore/paths.h"
#include "host/immortal.h"
#include "host/paths.h"
#include "host/process.h"

namespace weft::sourcestore {

namespace {

/// 0 when it cannot be opened.
MapSourceHandle OpenReference(OpenSource& open, const std::string& path) {
    const auto known = open.references.find(path);
    // The key is the path as the map has it, before aliases and the source's folder are applied. A
    // failed opening is not kept, so the next call tries again.
    if (known != open.references.end()) return known->second;
    const std::string folder(SplitPath(std::string_view(open.source->path)).folder);
    const std::string fullPath = AbsolutePath(ExpandAliases(path), AbsolutePath(folder, CurrentFolder()));
    const MapSourceHandle handle = path.empty() ? 0 : OpenMapFile(fullPath.c_str(), kSourceRead);
    if (handle != 0) open.references[path] = handle;
    return handle;
}

}  // namespace

HandleTable<OpenSource>& OpenSources() {
    static Immortal<HandleTable<OpenSource>> sources;
    return *sources;
}

OpenSource* FindMapFileState(MapSourceHandle handle, int access) {
    OpenSource* open = OpenSources().Find(handle);
    return open && (open->access & access) == access ? open : nullptr;
}

OpenSource& OpenSourceOf(MapSourceHandle handle) {
    OpenSource* open = FindMapFileState(handle);
    if (!open) throw Refused();
    return *open;
}

MapSource& SourceOf(MapSourceHandle handle) {
    return *OpenSourceOf(handle).source;
}

MapRecord& MapOf(MapSource& source, uint16_t number) {
    MapRecord* map = source.FindMap(number);
    if (!map) throw Refused();
    return *map;
}

MapRecord& MapToChange(MapSource& source, uint16_t number) {
    MapRecord& map = MapOf(source, number);
    if (map.IsExternal()) throw Refused();
    return map;
}

FoundMap MapToRead(MapSourceHandle handle, uint16_t number) {
    // Sources in which an external map was met. They are checked only after a map proves external,
    // so a chain may come back to a source if it ends there.
    std::vector<const MapSource*> passed;
    for (;;) {
        OpenSource& open = OpenSourceOf(handle);
        MapSource& source = *open.source;
        MapRecord& map = MapOf(source, number);
        if (!map.IsExternal()) return {source, map};
        // Maps that refer to each other lead nowhere.
        if (std::find(passed.begin(), passed.end(), &source) != passed.end()) throw Refused();
        passed.push_back(&source);
        handle = OpenReference(open, std::string(source.Texts(Pool::Texts).Text(map.reference)));
        // Looked up by name, because the map may have another number in the other source.
        number = NumberOf(SourceOf(handle), source.Texts(Pool::MapNames).Text(map.name));
    }
}

uint16_t NumberOf(const MapSource& source, std::string_view name) {
    const RecordPool& names = source.Texts(Pool::MapNames);
    const uint16_t id = names.Find(name);
    return id == 0 ? 0 : static_cast<uint16_t>(names.Chain(id) + 1);
}

void DropReference(OpenSource& open, const std::string& path) {
    // The map that gave up the path must already be changed or freed, or it is found here and the
    // file stays open.
    for (const MapRecord& map : open.source->tables.maps.records) {
        if (map.InUse() && map.IsExternal() && open.source->Texts(Pool::Texts).Text(map.reference) == path) return;
    }
    const auto reference = open.references.find(path);
    if (reference == open.references.end()) return;
    const MapSourceHandle handle = reference->second;
    open.references.erase(reference);
    CloseHandle(handle);
}

void CloseHandle(MapSourceHandle handle) {
    OpenSource* open = OpenSources().Find(handle);
    if (!open) return;
    // Taken out first, because Remove drops the entry that holds them.
    const std::map<std::string, MapSourceHandle> references = std::move(open->references);
    OpenSources().Remove(handle);
    for (const auto& [path, reference] : references) CloseHandle(reference);
}

}  // namespace weft::sourcestore
