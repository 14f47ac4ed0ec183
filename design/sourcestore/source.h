// An open map source in memory: its tables and its pools of texts.

#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "design/sourcestore/records.h"
#include "formats/record_pool.h"

namespace weft::sourcestore {

/// What an operation throws when it cannot do what it was asked. Nothing has changed then.
struct Refused {};

/// Records that keep their numbers. The numbers of those that went are given out again, the last one first.
template <class Record>
struct Table {
    std::vector<Record> records;
    std::vector<uint16_t> free;

    size_t Size() const { return records.size(); }
    Record& operator[](size_t number) { return records[number]; }
    const Record& operator[](size_t number) const { return records[number]; }

    /// The number of a record without content.
    uint16_t Take(size_t limit) {
        if (free.empty()) {
            if (records.size() >= limit) throw Refused();
            records.emplace_back();
            return static_cast<uint16_t>(records.size() - 1);
        }
        const uint16_t number = free.back();
        free.pop_back();
        records[number] = Record();
        return number;
    }
    void Free(uint16_t number) {
        free.push_back(number);
        records[number] = Record();
    }
};

struct Tables {
    static constexpr size_t kMaxCards = 0xFFFF, kMaxOptions = 0xFFFF, kMaxAuditLists = 255, kMaxAudits = 8184;

    Table<MapRecord> maps;
    Table<CardRecord> cards;
    Table<OptionsRecord> options;
    Table<AuditList> auditLists;
    Table<AuditEntry> audits;
};

/// Calls `visit` with every place that holds an id of the pool. Whatever moves the texts of a pool goes through here.
template <class Visit>
void ForEachReference(Tables& tables, Pool pool, Visit&& visit) {
    for (MapRecord& map : tables.maps.records) {
        if (!map.InUse()) continue;
        if (pool == Pool::MapNames) visit(map.name);
        if (pool == Pool::Texts) visit(map.reference);
        if (pool == Pool::Rules) std::for_each(map.rules.items.begin(), map.rules.items.end(), visit);
        if (pool == Pool::Remarks) std::for_each(map.remarks.items.begin(), map.remarks.items.end(), visit);
        if (pool == Pool::TypeNames) {
            for (uint16_t audit : map.audits) visit(tables.audits[audit].type);
        }
    }
    for (CardRecord& card : tables.cards.records) {
        if (!card.InUse()) continue;
        if (pool == Pool::CardNames) visit(card.name);
        for (const CardText& text : kCardTexts) {
            if (text.pool == pool) visit(card.*text.id);
        }
    }
    for (OptionsRecord& options : tables.options.records) {
        if (pool == Pool::Texts && options.InUse()) {
            for (uint16_t& folder : options.folders) visit(folder);
        }
    }
}

inline constexpr size_t kHeaderSize = 128;

struct MapSource {
    std::string path;      ///< as it was opened
    bool hasFile = false;  ///< it was read from this path or saved there
    bool changed = false;

    std::array<uint8_t, kHeaderSize> header = {};  ///< as read; the bytes without a meaning stay in the file
    uint16_t lastMapUsed = 0;                      ///< 1-based
    Tables tables;
    std::array<RecordPool, kPoolCount> pools;
    /// The lists as the file has them, as long as nobody changed one.
    std::optional<std::vector<uint8_t>> listArea;

    MapSource();

    RecordPool& Texts(Pool pool) { return pools[static_cast<size_t>(pool)]; }
    const RecordPool& Texts(Pool pool) const { return pools[static_cast<size_t>(pool)]; }

    /// Null for a number, 1-based, that no map has.
    MapRecord* FindMap(uint16_t number);
    void Touch(MapRecord& map) {
        map.flags.Set(MapFlag::Changed);
        changed = true;
    }

    /// The items of a list, to be changed.
    std::vector<uint16_t>& Edit(ItemList& list);
    void Append(ItemList& list, uint16_t item);
    void RemoveAt(ItemList& list, size_t position);
};

PoolTraits TraitsOf(Pool pool);

/// The texts that a change brings along. Unless the change is kept, they go again.
class NewTexts {
  public:
    explicit NewTexts(MapSource& source) : source_(source) {}
    NewTexts(const NewTexts&) = delete;
    ~NewTexts() {
        for (const auto& [pool, id] : added_) source_.Texts(pool).Release(id);
    }

    /// 0 for an empty text, and for a blank one where the pool cuts blanks. Throws when there is no room.
    uint16_t Add(Pool pool, std::string_view text);
    /// Throws also when the pool has the text, or when there is none.
    uint16_t AddNew(Pool pool, std::string_view text);
    void Keep() { added_.clear(); }

  private:
    MapSource& source_;
    std::vector<std::pair<Pool, uint16_t>> added_;
};

}  // namespace weft::sourcestore
