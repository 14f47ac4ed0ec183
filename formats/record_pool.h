// Pools: the texts, rules and lists of type trees, map sources and compiled maps.
//
// Records of those files name a text by a 16-bit id. In the file the id is 1 + the number of the pool record where the
// entry begins; 0 is none. In memory an entry keeps its id as long as it lives, however much the pool grows. Only a
// save may move entries: it lays the pool out anew, beside the live one, and tells the new ids:
//
//   PoolImage names = tree.names.Image();
//   record.name = names.ids(record.name);      // in the copy of the record that goes into the file
//   names.AppendTo(file);                      // and names.area.size(), .index.size(), .gapHead into the header
//
// Whoever owns a pool therefore needs one function that visits every id of that pool in its tables.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/bytes.h"

namespace weft {

/// Where entries went. 0 stays 0, and so becomes an id that no entry had.
class PoolIds {
  public:
    PoolIds() = default;  ///< every id stays what it is
    explicit PoolIds(std::vector<uint16_t> newIds) : newIds_(std::move(newIds)), moved_(true) {}

    uint16_t operator()(uint16_t id) const {
        if (!moved_) return id;
        return id < newIds_.size() ? newIds_[id] : 0;
    }
    bool Moved() const { return moved_; }

  private:
    std::vector<uint16_t> newIds_;
    bool moved_ = false;
};

/// What a file holds of a pool: the record area, then the index, whose elements are record numbers from 0. The other
/// members stand in the file's header.
struct PoolImage {
    uint8_t recordShift = 2;  ///< a record has 2^recordShift bytes
    uint16_t gapHead = 0;     ///< 1 + the record of the last gap: no entry crosses a multiple of 64 KB
    std::vector<uint8_t> area;
    std::vector<uint16_t> index;
    PoolIds ids;  ///< from the ids of the live pool to those of this image

    /// Takes area and index from a file. False when it ends before them.
    bool Read(ByteReader& file, uint32_t areaSize, uint16_t entryCount);
    void AppendTo(std::vector<uint8_t>& file) const;
};

/// What tells one pool from another.
struct PoolTraits {
    uint8_t recordShift = 2;   ///< of an empty pool; a full one gets larger records when it is saved
    bool chained = false;      ///< entries carry a word for their owner, see Chain
    bool keepsBlanks = false;  ///< else texts lose their trailing blanks, and blank texts are none
    uint16_t maxEntries = 0xFC00;
    bool leavesRoom = true;  ///< a saved pool can take 512 more records before its records must grow
    /// An id is the entry's place in the file from the start, as rules and programs in a compiled map hold ids too.
    /// Such a pool cannot move entries: when it is full, begin again with a larger recordShift.
    bool fixedPlaces = false;
};

/// Distinct byte strings with a count of their uses. Entries that refuse a text answer 0: it is empty, longer than 64
/// KB allow, or the pool IsFull().
class RecordPool {
  public:
    explicit RecordPool(PoolTraits traits = {}) : traits_(traits) {}
    /// Null when the index or an entry does not fit the area.
    static std::optional<RecordPool> Read(PoolTraits traits, PoolImage image);

    uint16_t Find(std::string_view text) const;
    /// Adds the text, or a use of it.
    uint16_t Intern(std::string_view text);
    /// 0 also when the pool has the text already.
    uint16_t InternNew(std::string_view text);
    void AddUse(uint16_t id);
    /// The last use takes the entry away.
    void Release(uint16_t id);

    uint16_t Find(ByteView data) const { return Find(AsText(data)); }
    uint16_t Intern(ByteView data) { return Intern(AsText(data)); }

    bool Has(uint16_t id) const { return Get(id) != nullptr; }
    /// Empty for an id that no entry has. Valid until the entry goes.
    std::string_view Text(uint16_t id) const;
    ByteView Data(uint16_t id) const { return AsBytes(Text(id)); }
    uint16_t Uses(uint16_t id) const;
    /// For whoever has counted anew; 0 takes the entry away.
    void SetUses(uint16_t id, uint16_t uses);
    /// The owner's word, for example the first type of a name.
    uint16_t Chain(uint16_t id) const;
    void SetChain(uint16_t id, uint16_t value);

    size_t Size() const { return order_.size(); }
    /// A text was refused because there was no room for another one.
    bool IsFull() const { return full_; }
    /// Since it was read: entries came or went.
    bool Changed() const { return changed_; }
    /// In the pool's order: shorter texts first, then by bytes.
    std::vector<uint16_t> Ids() const;
    void Clear() { *this = RecordPool(traits_); }

    /// The pool as a file holds it. A pool that did not change keeps the places that it had in its file.
    PoolImage Image() const;

    /// Passes every text through `convert`. Entries that become the same are one from then on, so the owner's ids have
    /// to follow the result.
    PoolIds Convert(const std::function<std::string(uint16_t id, std::string_view text)>& convert);

  private:
    struct Entry {
        std::string text;
        uint16_t uses = 1;
        uint16_t chain = 0;
    };
    struct ShorterFirst {
        bool operator()(std::string_view a, std::string_view b) const {
            return a.size() != b.size() ? a.size() < b.size() : a < b;
        }
    };

    /// Chain word, uses and length before the text, a zero behind it.
    size_t EntrySize(std::string_view text) const { return (traits_.chained ? 6 : 4) + text.size() + 1; }
    std::string_view Trimmed(std::string_view text) const;
    Entry* Get(uint16_t id) const;
    uint16_t Add(std::string_view text);
    uint16_t TakeId(size_t entrySize);
    uint16_t TakePlace(size_t entrySize);
    void Remove(uint16_t id);
    void Write(const Entry& entry, uint8_t* to) const;
    std::optional<PoolImage> Compacted(uint8_t recordShift) const;

    PoolTraits traits_;
    std::vector<std::unique_ptr<Entry>> entries_;               // by id
    std::map<std::string_view, uint16_t, ShorterFirst> order_;  // the texts are those of the entries
    std::optional<PoolImage> asRead_;
    size_t nextId_ = 1;  // where the search for a free id begins; with fixedPlaces the next free place
    bool changed_ = false;
    bool hasDoubles_ = false;  // a damaged file had a text twice
    bool full_ = false;
};

// -------------------------------------------------------------------------------------------------------------- lists

/// Lists as a file holds them. A counted list begins with its number of words; the length of a bare one stands in its
/// owner's record.
struct ListTraits {
    uint8_t recordShift = 2;  ///< a record has 2^recordShift words
    bool counted = true;
    bool grows = true;  ///< when there are too many records, they become larger; else the lists do not fit
};

struct ListImage {
    uint8_t recordShift = 2;
    uint16_t gapHead = 0;
    std::vector<uint8_t> area;
    std::vector<uint16_t> ids;  ///< of the lists, in the order given; 0 for an empty bare list
};

/// Null when the lists do not fit.
std::optional<ListImage> LayOutLists(std::span<const std::vector<uint16_t>> lists, const ListTraits& traits = {});

/// One list out of a file's record area. Null when it does not lie inside.
std::optional<std::vector<uint16_t>> ReadCountedList(ByteView area, uint8_t recordShift, uint16_t id);
std::optional<std::vector<uint16_t>> ReadBareList(ByteView area, uint8_t recordShift, uint16_t id, size_t words);

}  // namespace weft
