/*
 * Changes the lists of an open map source and takes new texts into its pools. Append and RemoveAt
 * go through Edit, which drops the stored layout of the lists, so that a save lays them out anew.
 * NewTexts notes the ids it got from the pools; its destructor releases them unless Keep came
 * first.
 */
#include "design/sourcestore/source.h"

namespace weft::sourcestore {

namespace {

constexpr uint16_t kMaxPoolEntries = 0x7C00;
constexpr size_t kMaxListItems = 0xFFFF;

// Lists lie in records of four words, none of them across the end of a segment unless it is larger than one.
constexpr size_t kListRecord = 4, kListSegment = 0x2000, kMaxListRecords = 0xFE00;

size_t ListRecordsInUse(const Tables& tables) {
    size_t used = 0;
    for (const MapRecord& map : tables.maps.records) {
        for (auto list : MapRecord::kLists) {
            const size_t records = ((map.*list).items.size() + kListRecord - 1) / kListRecord;
            // With 0x1FFE records used, 2 are left in the segment, so a list of 3 begins at
            // 0x2000. At the start of a segment nothing is skipped, however long the list is.
            const size_t left = kListSegment - used % kListSegment;
            if (records > left && left != kListSegment) used += left;
            used += records;
        }
    }
    return used;
}

}  // namespace

PoolTraits TraitsOf(Pool pool) {
    PoolTraits traits;
    traits.chained = pool == Pool::MapNames || pool == Pool::CardNames;
    traits.keepsBlanks = pool == Pool::Texts || pool == Pool::Database;
    traits.maxEntries = kMaxPoolEntries;
    traits.leavesRoom = false;
    return traits;
}

MapSource::MapSource() {
    for (size_t i = 0; i < kPoolCount; ++i) pools[i] = RecordPool(TraitsOf(static_cast<Pool>(i)));
}

MapRecord* MapSource::FindMap(uint16_t number) {
    if (number == 0 || number > tables.maps.Size()) return nullptr;
    // Free records keep their place in the table, so a number within its size may still belong to
    // no map.
    MapRecord& map = tables.maps[number - size_t{1}];
    return map.InUse() ? &map : nullptr;
}

std::vector<uint16_t>& MapSource::Edit(ItemList& list) {
    listArea.reset();
    list.count = list.place = 0;
    return list.items;
}

void MapSource::Append(ItemList& list, uint16_t item) {
    // Only an item that begins a record, such as the first or the fifth, can make the area longer,
    // so the count over all maps is spared otherwise.
    const bool needsRecord = list.items.size() % kListRecord == 0;
    if (list.items.size() == kMaxListItems) throw Refused();
    Edit(list).push_back(item);
    if (needsRecord && ListRecordsInUse(tables) > kMaxListRecords) {
        list.items.pop_back();
        throw Refused();
    }
}

void MapSource::RemoveAt(ItemList& list, size_t position) {
    std::vector<uint16_t>& items = Edit(list);
    items.erase(items.begin() + static_cast<ptrdiff_t>(position));
}

uint16_t NewTexts::Add(Pool pool, std::string_view text) {
    RecordPool& texts = source_.Texts(pool);
    const bool isEmpty = TraitsOf(pool).keepsBlanks ? text.empty() : text.find_last_not_of(' ') == text.npos;
    if (isEmpty) return 0;
    const uint16_t id = texts.Intern(text);
    if (id == 0) throw Refused();
    added_.emplace_back(pool, id);
    return id;
}

uint16_t NewTexts::AddNew(Pool pool, std::string_view text) {
    const uint16_t id = source_.Texts(pool).InternNew(text);
    if (id == 0) throw Refused();
    added_.emplace_back(pool, id);
    return id;
}

}  // namespace weft::sourcestore
