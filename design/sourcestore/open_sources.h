// The map sources that are open in this process, the handles to them, and the way from an external map to the map
// source that it lives in.

#pragma once

#include <map>
#include <memory>
#include <string>

#include "design/handle_table.h"
#include "design/sourcestore/source.h"
#include "design/sourcestore/sourcestore.h"

namespace weft::sourcestore {

struct OpenSource {
    std::shared_ptr<MapSource> source;
    int access;
    /// What external maps refer to, by the paths that they have, opened when first needed.
    std::map<std::string, MapSourceHandle> references;
};

HandleTable<OpenSource>& OpenSources();

/// Null when the handle is not open or lacks one of the rights.
OpenSource* FindMapFileState(MapSourceHandle handle, int access = kSourceRead);

/// All below throw Refused when there is no such thing.
OpenSource& OpenSourceOf(MapSourceHandle handle);
MapSource& SourceOf(MapSourceHandle handle);

/// A map by its 1-based number.
MapRecord& MapOf(MapSource& source, uint16_t number);
/// Not an external one.
MapRecord& MapToChange(MapSource& source, uint16_t number);

struct FoundMap {
    MapSource& source;
    MapRecord& map;
};
/// The map itself, or for an external one the map that it stands for.
FoundMap MapToRead(MapSourceHandle handle, uint16_t number);

/// 1-based; 0 when no map has the name.
uint16_t NumberOf(const MapSource& source, std::string_view name);

/// Closes what was opened for the path, unless an external map still refers to it.
void DropReference(OpenSource& open, const std::string& path);
void CloseHandle(MapSourceHandle handle);

}  // namespace weft::sourcestore
