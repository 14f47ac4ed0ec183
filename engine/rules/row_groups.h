// The rows of a card by the text of one of their fields, for searches that want another one:
//
//     LOOKUP(Name:Client:Clients, Id:Client:Clients = Buyer:Order)           that of the first row
//     SUM(EXTRACT(Price:Order:Orders, Buyer:Order:Orders = Id:Client))       all of them added up
//     UNIQUE(Buyer:Order:Orders)                                             the keys themselves
//
// Every row is cut once, while the groups are made, so that a search is one look into a table. What is unusual about a
// group is left to the index of its members (key_index.h).

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/rules/calculation.h"
#include "engine/rules/plan.h"
#include "engine/workspace/objects.h"

namespace weft::engine {

struct Place;
class Run;

struct RowGroup {
    uint32_t keyStart = 0, keyLength = 0;  ///< in the card's data
    /// The first row, and where its wanted field lies.
    ObjectRef first;
    uint32_t start = 0, length = 0;
    bool isWhole = true;      ///< no other rows have a key that is equal
    bool isReleased = false;  ///< a key or a wanted field has two quotes that stand for one
    bool isSummed = true;     ///< `total` is that of all wanted fields
    uint8_t scale = 0;        ///< digits of it behind the point
    uint64_t total = 0;

    void Add(DigitNumber number);
};

/// Finds elements of a list by a hash of theirs.
class HashedPositions {
  public:
    static constexpr uint32_t kMost = (1 << 24) - 1, kNone = UINT32_MAX;

    /// `isWanted` is asked for those whose hash is the same, or nearly so.
    template <class IsWanted>
    uint32_t Find(uint64_t hash, const IsWanted& isWanted) const {
        for (size_t at = hash >> shift_;; at = (at + 1) & (slots_.size() - 1)) {
            const uint64_t slot = slots_[at];
            if (slot == 0) return kNone;
            const auto position = static_cast<uint32_t>(slot & kMost) - 1;
            if (((slot ^ hash) & ~uint64_t{kMost}) == 0 && isWanted(position)) return position;
        }
    }
    /// For the element behind those that were added before, of which there may be kMost.
    void Add(uint64_t hash);

  private:
    static constexpr int kFirstBits = 6;

    void Put(uint64_t slot);

    // The upper bits of a hash say where the search begins. With the position + 1 in place of the others it is a slot.
    // A quarter of them, at least, is free: 0.
    std::vector<uint64_t> slots_ = std::vector<uint64_t>(1 << kFirstBits);
    int shift_ = 64 - kFirstBits;
    uint32_t count_ = 0;
};

class RowGroups {
  public:
    /// Of the rows in an object; `search` isOfRows, and its steps are those of the rule. The card's data lie in memory,
    /// and nobody changes it. Null when something about the rows is unusual.
    static std::shared_ptr<const RowGroups> Make(Run& run, const Rule& rule, const KeyedCondition& search,
                                                 const Place& whole, size_t threads);

    explicit RowGroups(const char* data) : data_(data) {}

    const std::vector<RowGroup>& All() const { return groups_; }  ///< in the order of their first rows
    /// The rows whose key has these bytes; null without any.
    const RowGroup* Find(std::string_view key) const;
    /// Whether a key may be equal that has this number (key_numbers.h).
    bool HasNumber(uint64_t number) const;

  private:
    class Reader;

    std::string_view KeyOf(const RowGroup& group) const { return {data_ + group.keyStart, group.keyLength}; }
    uint32_t PositionOf(std::string_view key, uint64_t hash) const;
    RowGroup* Take(std::string_view key);
    bool Add(const RowGroups& more);
    void Number(Run& run, TypeId key, char quote);

    const char* const data_;  // of the card
    std::vector<RowGroup> groups_;
    HashedPositions texts_, numbers_;
};

}  // namespace weft::engine
