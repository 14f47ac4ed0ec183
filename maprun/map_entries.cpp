/*
 * Makes the entries that stand for compiled maps and takes them apart again. An entry either reads
 * its cards and options straight from the map, with no handle yet, or takes a handle from the
 * run-map table. The table index kept in the entry later decides how the freer lets go of the map.
 */
#include "maprun/map_entries.h"

#include "engine/engine.h"
#include "formats/run_codes.h"
#include "host/texts.h"
#include "maprun/run_files.h"

namespace weft::maprun {

void EntryFreer::operator()(MapSetEntry* entry) const {
    if (!entry) return;
    // The entry keeps the table's index plus one, so that 0 can mean a map from outside the table:
    // index 0 is kept as 1 and given back as 0.
    if (entry->nTableIndex != 0) {
        DecUsageRunMapTable(entry->nTableIndex - 1);
    } else if (entry->hMap) {
        RunFiles files;
        UnLoadQuilMap(entry->hMap, &files.Slots());
    }
    BlockFree(entry->lpCardInfo);
    BlockFree(entry);
}

OwnedEntry ReadEntry(const std::string& path, std::string_view image, uint16_t& error) {
    // The code is set ahead of each step that may fail, so that an early return already carries
    // it.
    error = kMapInvalidMapName;
    if (path.size() >= MAP_PATH_SIZE) return nullptr;
    OwnedEntry entry(NewRecord<MapSetEntry>().release());
    error = kMapNoMemory;
    if (!entry) return nullptr;
    RunFiles files;
    files.UseImage(image);
    uint16_t count = 0;
    entry->lpCardInfo = GetCardInfo(path.c_str(), &count, &files.Slots(), &entry->ExeOpts, &error);
    if (!entry->lpCardInfo) return nullptr;
    entry->nCards = count;
    CopyText(entry->szPath, sizeof entry->szPath, path);
    return entry;
}

OwnedEntry TakeEntry(const std::string& path, uint16_t& error) {
    if (!HasRunMapTable()) return ReadEntry(path, {}, error);
    OwnedEntry entry(NewRecord<MapSetEntry>().release());
    error = kMapNoMemory;
    if (!entry || path.size() >= MAP_PATH_SIZE) return nullptr;
    uint16_t count = 0;
    int32_t index = 0;
    entry->hMap = GetRunMapHandle(path.c_str(), &count, &entry->ExeOpts, &entry->lpCardInfo, &index, &error, nullptr);
    if (!entry->hMap) return nullptr;
    entry->nTableIndex = index + 1;
    entry->nCards = count;
    CopyText(entry->szPath, sizeof entry->szPath, path);
    return entry;
}

}  // namespace weft::maprun
