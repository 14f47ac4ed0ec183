// Finds members of a series by a key instead of trying them all, for conditions like
//
//     LOOKUP(Name:Customer:Customers, Id:Customer:Customers = Buyer:Order:Orders & ...)
//
// where one side of a comparison depends on the member alone and the other one not at all. The index is made when the
// same members are searched again, and holds a number for each key, so who uses it still asks the condition.
//
// It takes 12 to 16 bytes a member, up to 16 million of them; more are searched one by one. A traced run has none.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/rules/plan.h"
#include "engine/workspace/objects.h"

namespace weft::engine {

struct Card;
struct Place;
class RuleFrame;

/// Members by the numbers for their keys. Nobody changes it once it is made.
class KeyTable {
  public:
    /// The number for a key, and in the lower half its member, counted in the order of the series.
    using Key = uint64_t;
    static constexpr int kHashBits = 32;

    /// `objects`: those that each member stands on, `depth` of them.
    KeyTable(std::vector<Key> keys, const std::vector<ObjectRef>& objects, size_t depth);

    /// The objects of all members with that number, in their order.
    std::span<const ObjectRef> Find(uint32_t hash) const;

  private:
    std::vector<uint32_t> hashes_;  // sorted
    std::vector<ObjectRef> objects_;
    size_t depth_;
    std::vector<uint32_t> starts_;  // in hashes_, by the first bits of the number; and the end
    int shift_;                     // to these
};

/// Those for searches in cards that several threads look at: who needs one first makes it for all.
class SharedTables {
  public:
    /// `whole`: where in the card the members lie. Null when that is somewhere else than in the table of the same call.
    template <class Make>
    std::shared_ptr<const KeyTable> Take(uint32_t site, const Card* card, ObjectRef whole, const Make& make) {
        const std::lock_guard guard(lock_);
        const auto [place, isNew] = tables_.try_emplace({site, card}, Table{whole, nullptr});
        Table& table = place->second;
        if (isNew) table.keys = make();
        return table.whole == whole ? table.keys : nullptr;
    }

  private:
    struct Table {
        ObjectRef whole;
        std::shared_ptr<const KeyTable> keys;
    };

    std::mutex lock_;
    std::map<std::pair<uint32_t, const Card*>, Table> tables_;  // by call site
};

/// The members for which the condition of a search may hold, one after the other.
class Candidates {
  public:
    /// `text`: a key with these bytes is equal to what is wanted; empty when only the condition can tell.
    Candidates(RuleFrame& frame, const RuleNode& call, std::shared_ptr<const KeyTable> table, uint32_t wanted,
               std::string_view text);

    /// Stands the series on the next one.
    bool Next();
    /// Whether the condition holds for it.
    bool Holds();

  private:
    void FetchNext() const;
    bool HasText(const Place& place);

    RuleFrame* frame_;
    const RuleNode* call_;
    std::shared_ptr<const KeyTable> table_;  // who looks at a member may search again, elsewhere
    std::span<const ObjectRef> left_;
    std::span<const ObjectRef> last_;
    std::string text_;
    bool isEqual_ = false;
};

class KeyIndex {
  public:
    /// Null when all members have to be tried.
    static std::optional<Candidates> Find(RuleFrame& frame, const RuleNode& call);

    Card* card = nullptr;

  private:
    void MakeTable(RuleFrame& frame, const RuleNode& call);

    ObjectRef whole_;  // the members lie in this object
    uint32_t searches_ = 0;
    bool isTooLarge_ = false;
    std::shared_ptr<const KeyTable> table_;
};

}  // namespace weft::engine
