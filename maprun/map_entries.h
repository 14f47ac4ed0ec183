// Compiled maps that stay loaded between their runs.

#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "host/blocks.h"
#include "maprun/maprun.h"

namespace weft::maprun {

struct BlockFreer {
    void operator()(void* block) const { BlockFree(block); }
};
/// A record that callers of the library hold.
template <class Record>
using Owned = std::unique_ptr<Record, BlockFreer>;
template <class Record>
Owned<Record> NewRecord() {
    return Owned<Record>(static_cast<Record*>(BlockAlloc(sizeof(Record))));
}

/// Unloads the map, or gives it back to the run-map table.
struct EntryFreer {
    void operator()(MapSetEntry* entry) const;
};
using OwnedEntry = std::unique_ptr<MapSetEntry, EntryFreer>;

/// With path, cards and options; null, with the run code, when the map cannot be read. The map itself is loaded by its
/// first run. With an `image` the map lies in memory, and the path only names it.
OwnedEntry ReadEntry(const std::string& path, std::string_view image, uint16_t& error);
/// The same, from the run-map table where the process has one.
OwnedEntry TakeEntry(const std::string& path, uint16_t& error);
/// See run_map_table.cpp.
bool HasRunMapTable();

}  // namespace weft::maprun
