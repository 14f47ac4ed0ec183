/*
 * Turns the bytes of a map source file into a MapSource and back. DecodeSource reads the header,
 * the pools, the area of lists and the tables in the order of the file, and then follows lists and
 * chains into vectors. EncodeSource works on a copy of the tables: it adapts ids that the pools
 * moved, lays out the lists if need be, writes the chains into the records and joins the parts in
 * the same order. Both directions have to agree on which chains count from 0 and which from 1.
 */
#include "design/sourcestore/source_file.h"

#include <algorithm>
#include <cstring>

#include "design/sourcestore/older_revisions.h"

namespace weft::sourcestore {

namespace {

// Reading compares the 11 characters without the zero; writing puts down all 12 bytes, so that the
// version follows at offset 12.
constexpr char kMagic[] = "QUILSRC.MAP";
constexpr uint8_t kVersion = 2;
constexpr uint8_t kListRecordShift = 2;

struct PoolHead {
    uint16_t entries = 0, gapHead = 0;
    uint32_t size = 0;
    uint8_t recordShift = 0;
};

// The bytes that have no field here travel in MapSource::header. The first free map and options
// are 0-based, the first free card, audit list and audit 1-based with 0 for none.
struct Header {
    uint8_t version = 0, revision = 0;
    Flags<FileFlag> flags;
    uint16_t maps = 0, freeMaps = 0, firstFreeMap = 0;  ///< the first 0-based
    uint16_t cards = 0, freeCards = 0, firstFreeCard = 0;
    uint16_t options = 0, freeOptions = 0, firstFreeOptions = 0;  ///< the first 0-based
    uint16_t auditLists = 0, firstFreeAuditList = 0;
    uint16_t audits = 0, firstFreeAudit = 0;
    uint16_t lastMapUsed = 0;
    uint16_t listGapHead = 0;
    uint32_t listSize = 0;
    uint8_t listRecordShift = 0;
    PoolHead pools[kPoolCount];

    // One list of offsets serves both ways: ReadRecord fills a header through it, and EncodeSource
    // writes a const one.
    template <class Self, class Io>
    static void Fields(Self& header, Io&& field) {
        field(12, header.version);
        field(13, header.revision);
        field(14, header.flags);
        field(16, header.maps);
        field(18, header.freeMaps);
        field(20, header.firstFreeMap);
        field(22, header.cards);
        field(24, header.firstFreeCard);
        field(26, header.listGapHead);
        field(52, header.freeCards);
        field(54, header.auditLists);
        field(56, header.firstFreeAuditList);
        field(58, header.audits);
        field(60, header.firstFreeAudit);
        field(62, header.lastMapUsed);
        field(88, header.listSize);
        field(92, header.options);
        field(94, header.freeOptions);
        field(96, header.firstFreeOptions);
        field(117, header.listRecordShift);
        // Database texts and remarks came later.
        constexpr struct {
            // The sixth pool, Database, for example, has its entries at 48, its gap head at 50,
            // its size at 84 and its shift at 118, not 117, which the lists use.
            uint8_t entries, size, recordShift;
        } kPlaces[kPoolCount] = {{28, 64, 112}, {32, 68, 113}, {36, 72, 114},  {40, 76, 115},
                                 {44, 80, 116}, {48, 84, 118}, {104, 108, 119}};
        for (size_t i = 0; i < kPoolCount; ++i) {
            auto& pool = header.pools[i];
            field(kPlaces[i].entries, pool.entries);
            field(kPlaces[i].entries + size_t{2}, pool.gapHead);
            field(kPlaces[i].size, pool.size);
            field(kPlaces[i].recordShift, pool.recordShift);
        }
    }
};

// ---- Reading

template <class Record>
void ReadTable(ByteReader& file, size_t count, size_t size, Record (*read)(ByteView), Table<Record>& table) {
    // The size of a map or card in the file depends on the revision, hence the parameter.
    // DecodeSource asks in.Ok() once, after the last table, whether the bytes were there.
    const ByteView bytes = file.Take(count * size);
    for (size_t at = 0; at < bytes.size(); at += size) table.records.push_back(read(bytes.subspan(at, size)));
}

template <class Record>
Record ReadWhole(ByteView bytes) {
    return ReadRecord<Record>(bytes.data());
}

/// Follows a chain of free records. A damaged one ends where it meets a record that is in use or was there before.
/// `Link` tells the next number of a record; numbers count from 0, and what lies outside the table ends the chain.
template <class Record, class Link>
void ReadFreeChain(Table<Record>& table, size_t first, size_t limit, std::vector<bool> inUse, Link&& link) {
    // Marking a visited record as in use stops a chain that runs in a circle. For 1-based chains
    // the callers pass the number less 1, so that 0 wraps to SIZE_MAX and lies outside the table.
    for (size_t at = first; at < table.Size() && !inUse[at] && table.free.size() < limit; at = link(table[at])) {
        inUse[at] = true;
        table.free.push_back(static_cast<uint16_t>(at));
    }
    // Table::Take takes from the back, so the head of the chain has to come last: a chain 4, 1
    // becomes {1, 4}, and Take gives 4 first.
    std::reverse(table.free.begin(), table.free.end());
}

template <class Record>
std::vector<bool> InUse(const Table<Record>& table) {
    std::vector<bool> inUse;
    for (const Record& record : table.records) inUse.push_back(record.InUse());
    return inUse;
}

void ReadLists(MapSource& source) {
    // The lists of a damaged file may lie one on the other, but it cannot have many times more than its size.
    size_t left = 2 * source.listArea->size();
    for (MapRecord& map : source.tables.maps.records) {
        for (auto member : MapRecord::kLists) {
            ItemList& list = map.*member;
            // Lists share one allowance: an area of 32 bytes allows 64 items in all. A list that
            // asks for more than is left, or that ReadBareList cannot read, keeps its count but
            // has no items.
            if (!map.InUse() || list.count == 0 || list.count > left) continue;
            if (auto items = ReadBareList(*source.listArea, kListRecordShift, list.place, list.count)) {
                list.items = std::move(*items);
                left -= list.count;
            }
        }
    }
}

void ReadAudits(Tables& tables, const Header& header) {
    // Audit lists and entries have no flag that tells whether they are in use; being reached from
    // a map is what counts. So their free chains can be read only after all maps are through.
    std::vector<bool> lists(tables.auditLists.Size()), entries(tables.audits.Size());
    for (MapRecord& map : tables.maps.records) {
        if (!map.InUse() || map.auditList == 0) continue;
        const size_t list = map.auditList - size_t{1};
        // A list belongs to one map. A number outside the table, or one that an earlier map
        // already took, becomes 0.
        if (list >= lists.size() || lists[list]) {
            map.auditList = 0;
            continue;
        }
        lists[list] = true;
        uint16_t at = tables.auditLists[list].first;
        // The count ends a sound chain, as the 0 in its last entry is also a valid 0-based number.
        // A damaged one ends early, at an entry that is outside the table or already taken.
        for (size_t left = tables.auditLists[list].count; left > 0 && at < entries.size() && !entries[at]; --left) {
            entries[at] = true;
            map.audits.push_back(at);
            at = tables.audits[at].next;
        }
    }
    // The chains are 1-based.
    ReadFreeChain(tables.auditLists, header.firstFreeAuditList - size_t{1}, SIZE_MAX, std::move(lists),
                  [](const AuditList& list) { return list.first - size_t{1}; });
    ReadFreeChain(tables.audits, header.firstFreeAudit - size_t{1}, SIZE_MAX, std::move(entries),
                  [](const AuditEntry& entry) { return entry.next - size_t{1}; });
}

bool ReadPools(ByteReader& file, const Header& header, MapSource& source) {
    for (size_t i = 0; i < kPoolCount; ++i) {
        const PoolHead& head = header.pools[i];
        PoolImage image;
        image.recordShift = head.recordShift;
        image.gapHead = head.gapHead;
        if (!image.Read(file, head.size, head.entries)) return false;
        std::optional<RecordPool> pool = RecordPool::Read(TraitsOf(static_cast<Pool>(i)), std::move(image));
        // A pool that cannot be read spoils the file only if it has a size; otherwise the one that
        // the constructor made stays.
        if (!pool && head.size != 0) return false;
        if (pool) source.pools[i] = std::move(*pool);
    }
    return true;
}

// ---- Writing

uint16_t LinkOf(const std::vector<uint16_t>& free, size_t position, uint16_t firstNumber) {
    // The back of `free` is the head of the chain, and a record links to the one before it. With
    // free {1, 4} and 1-based numbers the header gets 5, record 4 gets 2 and record 1 gets 0.
    return position == 0 ? 0 : static_cast<uint16_t>(free[position - 1] + firstNumber);
}

/// Writes the chain of free records; the number that belongs into the header.
template <class Record, class SetLink>
uint16_t ChainFree(Table<Record>& table, uint16_t firstNumber, SetLink&& setLink) {
    for (size_t i = 0; i < table.free.size(); ++i) setLink(table[table.free[i]], LinkOf(table.free, i, firstNumber));
    return LinkOf(table.free, table.free.size(), firstNumber);
}

void ChainAudits(Tables& tables) {
    for (const MapRecord& map : tables.maps.records) {
        if (!map.InUse() || map.auditList == 0) continue;
        const std::vector<uint16_t>& audits = map.audits;
        tables.auditLists[map.auditList - size_t{1}] = {static_cast<uint16_t>(audits.size()),
                                                        audits.empty() ? uint16_t{0} : audits[0]};
        for (size_t i = 0; i < audits.size(); ++i) {
            tables.audits[audits[i]].next = i + 1 < audits.size() ? audits[i + 1] : 0;
        }
    }
}

/// Writes all chains and tells the header about the tables.
void CountTables(Tables& tables, Header& header) {
    ChainAudits(tables);
    // A free record keeps its link in a field that means something else while the record is in
    // use, here the name, for options the first of the words.
    header.firstFreeMap = ChainFree(tables.maps, 0, [](MapRecord& map, uint16_t next) { map.name = next; });
    header.firstFreeCard = ChainFree(tables.cards, 1, [](CardRecord& card, uint16_t next) { card.name = next; });
    header.firstFreeOptions =
        ChainFree(tables.options, 0, [](OptionsRecord& options, uint16_t next) { options.words[0] = next; });
    header.firstFreeAuditList =
        ChainFree(tables.auditLists, 1, [](AuditList& list, uint16_t next) { list.first = next; });
    header.firstFreeAudit = ChainFree(tables.audits, 1, [](AuditEntry& audit, uint16_t next) { audit.next = next; });
    header.freeMaps = static_cast<uint16_t>(tables.maps.free.size());
    header.freeCards = static_cast<uint16_t>(tables.cards.free.size());
    header.freeOptions = static_cast<uint16_t>(tables.options.free.size());
    header.maps = static_cast<uint16_t>(tables.maps.Size());
    header.cards = static_cast<uint16_t>(tables.cards.Size());
    header.options = static_cast<uint16_t>(tables.options.Size());
    header.auditLists = static_cast<uint16_t>(tables.auditLists.Size());
    header.audits = static_cast<uint16_t>(tables.audits.Size());
}

/// The lists of all maps, one behind the other; the maps learn where theirs are.
std::optional<ListImage> LayOut(Tables& tables) {
    std::vector<std::vector<uint16_t>> lists;
    for (const MapRecord& map : tables.maps.records) {
        // Free maps add their lists too, because the loop below goes over all maps in the same
        // order and takes one id for each list.
        for (auto list : MapRecord::kLists) lists.push_back((map.*list).items);
    }
    std::optional<ListImage> image = LayOutLists(lists, {kListRecordShift, false, false});
    if (!image) return std::nullopt;
    auto id = image->ids.begin();
    for (MapRecord& map : tables.maps.records) {
        for (auto member : MapRecord::kLists) {
            ItemList& list = map.*member;
            list.count = static_cast<uint16_t>(list.items.size());
            list.place = *id++;
        }
    }
    return image;
}

template <class Record>
void AppendTable(std::vector<uint8_t>& file, const Table<Record>& table) {
    for (const Record& record : table.records) {
        file.resize(file.size() + Record::kSize);
        WriteRecord(record, &file[file.size() - Record::kSize]);
    }
}

}  // namespace

std::unique_ptr<MapSource> DecodeSource(ByteView file) {
    if (file.size() < kHeaderSize || std::memcmp(file.data(), kMagic, sizeof kMagic - 1) != 0) return nullptr;
    auto source = std::make_unique<MapSource>();
    std::copy_n(file.begin(), kHeaderSize, source->header.begin());
    ByteReader in(file);
    // AdoptHeader tells where the pools begin. The fields are then read from the copy it was
    // given, not from the bytes of the file.
    in.Seek(AdoptHeader(source->header));
    const auto header = ReadRecord<Header>(source->header.data());
    source->lastMapUsed = header.lastMapUsed;

    // Without texts there is neither a map nor a card.
    const bool isEmpty = std::all_of(std::begin(header.pools), std::end(header.pools),
                                     [](const PoolHead& pool) { return pool.size == 0; });
    if (!isEmpty) {
        if (!ReadPools(in, header, *source)) return nullptr;
        const ByteView lists = in.Take(header.listSize);
        source->listArea.emplace(lists.begin(), lists.end());

        Tables& tables = source->tables;
        const RecordForms forms = FormsOf(header.revision);
        ReadTable(in, header.maps, forms.mapSize, forms.readMap, tables.maps);
        ReadTable(in, header.cards, forms.cardSize, forms.readCard, tables.cards);
        ReadTable(in, header.options, OptionsRecord::kSize, &ReadWhole<OptionsRecord>, tables.options);
        ReadTable(in, header.auditLists, AuditList::kSize, &ReadWhole<AuditList>, tables.auditLists);
        ReadTable(in, header.audits, AuditEntry::kSize, &ReadWhole<AuditEntry>, tables.audits);
        if (!in.Ok()) return nullptr;

        // Maps link by 0-based numbers, so a link of 0 may mean the first map; the number of free
        // maps in the header ends the chain instead.
        ReadFreeChain(tables.maps, header.firstFreeMap, header.freeMaps, InUse(tables.maps),
                      [](const MapRecord& map) { return map.name; });
        ReadFreeChain(tables.cards, header.firstFreeCard - size_t{1}, SIZE_MAX, InUse(tables.cards),
                      [](const CardRecord& card) { return card.name - size_t{1}; });
        ReadFreeChain(tables.options, header.firstFreeOptions, header.freeOptions, InUse(tables.options),
                      [](const OptionsRecord& options) { return options.words[0]; });
        ReadLists(*source);
        ReadAudits(tables, header);
    }
    Upgrade(*source, header.revision, header.flags);
    return source;
}

std::optional<std::vector<uint8_t>> EncodeSource(const MapSource& source, uint32_t now) {
    // The changes below go into this copy: the source keeps its ids, flags and times, also when
    // the lists cannot be laid out and there is no result.
    Tables tables = source.tables;
    auto header = ReadRecord<Header>(source.header.data());
    header.flags.Clear(FileFlag::Japanese);
    header.version = kVersion;
    header.revision = kRevision;
    header.lastMapUsed = source.lastMapUsed;

    PoolImage pools[kPoolCount];
    for (size_t i = 0; i < kPoolCount; ++i) {
        PoolImage& image = pools[i] = source.pools[i].Image();
        header.pools[i] = {static_cast<uint16_t>(image.index.size()), image.gapHead,
                           static_cast<uint32_t>(image.area.size()), image.recordShift};
        // The image may give texts other ids, and the places in the copied tables then have to
        // follow. This must come before LayOut, which copies the ids out of the lists, and before
        // the tables are written.
        if (image.ids.Moved()) {
            ForEachReference(tables, static_cast<Pool>(i), [&image](uint16_t& id) { id = image.ids(id); });
        }
    }

    // Lists hold ids of rules and remarks.
    const auto hasMoved = [&](Pool pool) { return pools[static_cast<size_t>(pool)].ids.Moved(); };
    ListImage lists;
    // The stored area can serve again only if nobody edited a list and the ids in it still hold.
    // Inputs and outputs are record numbers of cards, which a save does not move.
    if (source.listArea && !hasMoved(Pool::Rules) && !hasMoved(Pool::Remarks)) {
        lists.area = *source.listArea;
    } else if (std::optional<ListImage> image = LayOut(tables)) {
        lists = std::move(*image);
    } else {
        return std::nullopt;
    }
    header.listRecordShift = kListRecordShift;
    header.listGapHead = lists.gapHead;
    header.listSize = static_cast<uint32_t>(lists.area.size());

    for (MapRecord& map : tables.maps.records) {
        if (!map.InUse() || !map.flags.Has(MapFlag::Changed)) continue;
        map.savedAt = now;
        map.flags.Clear(MapFlag::Changed);
    }
    CountTables(tables, header);

    // Bytes of the header that Header::Fields does not name pass from the source to the new file
    // unchanged.
    std::vector<uint8_t> file(source.header.begin(), source.header.end());
    std::memcpy(file.data(), kMagic, sizeof kMagic);
    const Header& fields = header;
    Header::Fields(fields, FieldWriter(file.data(), ByteOrder::Little));
    // DecodeSource takes the parts one after the other, without offsets to find them by, so this
    // order has to match its own.
    for (const PoolImage& pool : pools) pool.AppendTo(file);
    file.insert(file.end(), lists.area.begin(), lists.area.end());
    AppendTable(file, tables.maps);
    AppendTable(file, tables.cards);
    AppendTable(file, tables.options);
    AppendTable(file, tables.auditLists);
    AppendTable(file, tables.audits);
    return file;
}

}  // namespace weft::sourcestore
