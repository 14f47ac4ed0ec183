// Finds members of a series by a key instead of trying them all, for conditions like
//
//     LOOKUP(Name:Customer:Customers, Id:Customer:Customers = Buyer:Order:Orders & ...)
//
// where one side of a comparison depends on the member alone, as UPPERCASE(Id:Customer:Customers) does, too, and the
// other one not at all. The index is made when the same members are searched again, and holds a number for each key, so
// who uses it still asks the condition.
//
// It takes 12 to 16 bytes a member, up to 16 million of them; more are searched one by one.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/rules/plan.h"
#include "engine/rules/row_groups.h"
#include "engine/workspace/card.h"

namespace weft::engine {

struct Place;
class Run;
class RuleFrame;

/// Members by the numbers for their keys. Nobody changes it once it is made.
class KeyTable {
  public:
    /// The number for a key, and in the lower half its member, counted in the order of the series.
    using Key = uint64_t;
    static constexpr int kHashBits = 32;

    /// `objects`: those that each member stands on, `depth` of them.
    KeyTable(const KeyComparison& keyComparison, std::optional<Flags<ItemFormat>> keyFormat, std::vector<Key> keys,
             const std::vector<ObjectRef>& objects, size_t depth);

    const KeyComparison& comparison;                ///< whose keys they are
    const std::optional<Flags<ItemFormat>> format;  ///< what rules take the keys for; null when no member has one

    /// The objects of all members with that number, in their order.
    std::span<const ObjectRef> Find(uint32_t hash) const;

  private:
    std::vector<uint32_t> hashes_;  // sorted
    std::vector<ObjectRef> objects_;
    size_t depth_;
    std::vector<uint32_t> starts_;  // in hashes_, by the first bits of the number; and the end
    int shift_;                     // to these
};

/// What searches in cards have made that several threads look at: who needs it first makes it for all.
template <class Table>
class SharedTables {
  public:
    /// `whole`: where in the card the members lie. Null when that is somewhere else than in the table of the same call.
    template <class Make>
    std::shared_ptr<const Table> Take(uint32_t site, const Card* card, ObjectRef whole, const Make& make) {
        const std::lock_guard guard(lock_);
        const auto [place, isNew] = tables_.try_emplace({site, card}, Made{whole, nullptr});
        Made& made = place->second;
        if (isNew) made.table = make();
        return made.whole == whole ? made.table : nullptr;
    }

  private:
    struct Made {
        ObjectRef whole;
        std::shared_ptr<const Table> table;
    };

    std::mutex lock_;
    std::map<std::pair<uint32_t, const Card*>, Made> tables_;  // by call site
};

struct SharedSearches {
    const size_t threads;  ///< that wait while one makes a table
    SharedTables<KeyTable> tables;
    SharedTables<RowGroups> groups;
};

/// The members for which the condition of a search may hold, one after the other.
class Candidates {
  public:
    /// `owner`: of the members, whose objects follow each other, and of those `behind` them. `text`: a key with these
    /// bytes is equal to what is wanted; empty when only the condition can tell.
    Candidates(RuleFrame& frame, const RuleNode& call, std::shared_ptr<const void> owner,
               std::span<const ObjectRef> members, std::string_view text, std::span<const ObjectRef> behind = {});

    /// How many there are left, at least.
    size_t Count() const { return left_.size(); }
    /// Leaves out those of a single step that lie before the object.
    void GoOnFrom(ObjectRef object);
    /// Stands the series on the next one.
    bool Next();
    /// Whether the condition holds for it.
    bool Holds();

  private:
    void FetchNext() const;
    bool HasText(const Place& place);

    RuleFrame* frame_;
    const RuleNode* call_;
    std::shared_ptr<const void> owner_;  // who looks at a member may search again, elsewhere
    std::span<const ObjectRef> left_, behind_;
    std::span<const ObjectRef> last_;
    std::string text_;
    bool isEqual_ = false;
};

/// Makes numbers of members' keys.
struct MemberKeys {
    std::optional<Flags<ItemFormat>> format;  ///< what rules take the keys for; null as long as no member has one

    /// Of the one that the series stands on. Null when only asking each of them tells whose key is equal.
    std::optional<uint32_t> HashOf(RuleFrame& frame, const KeyedCondition& keyed, const KeyComparison& comparison);
};

/// Members of a group that is being built, by their keys. Each search adds those that have come since.
class GrownKeys {
  public:
    /// Null when all members have to be tried.
    static std::optional<Candidates> Find(RuleFrame& frame, const RuleNode& call, const Place& group);

  private:
    bool AddNew(RuleFrame& frame, const RuleNode& call, const Place& group);

    // The group.
    const Card* card_ = nullptr;
    ObjectRef before_;
    uint32_t openIndex_ = 0;

    ObjectRef last_;  // the last member: its key is not read yet, as it may still change
    bool areUsable_ = true;
    MemberKeys keys_;
    using Members = std::shared_ptr<std::vector<ObjectRef>>;  // does not change while somebody else goes through it
    std::unordered_map<uint32_t, Members> members_;           // by the numbers for their keys
};

class KeyIndex {
  public:
    /// Null when all members have to be tried.
    static std::optional<Candidates> Find(RuleFrame& frame, const RuleNode& call);
    /// All rows that a search wants, null when there are none. No answer where Find has to be asked.
    static std::optional<const RowGroup*> FindGroup(RuleFrame& frame, const RuleNode& call);
    /// All rows that UNIQUE is asked about. Null when their keys have to be compared with each other.
    static std::shared_ptr<const RowGroups> FindGroups(RuleFrame& frame, const RuleNode& call);
    /// The field that LOOKUP finds in these rows, whose keys are of the type. Empty where FindGroup has to be asked, as
    /// it is first. 64 bytes behind the field may be read.
    static std::string_view FindField(const RuleState& state, const RuleNode& call, const Place& rows,
                                      const Value& wanted, TypeId key);

    Card* card = nullptr;

  private:
    /// That of the call while its members lie in that object; null when these may change.
    static KeyIndex* Of(RuleFrame& frame, const RuleNode& call, const Place& whole);
    /// The same for rows. Null when they cannot be grouped.
    static KeyIndex* OfRows(RuleFrame& frame, const RuleNode& call);

    /// Whether the members may be many, and are the same for all who search.
    bool IsOfCard() const { return whole_ == card->root; }
    std::optional<const RowGroup*> GroupOf(Run& run, const Value& wanted, TypeId key) const;
    bool LoadCard(const Run& run) const;
    template <class Table, class Make>
    std::shared_ptr<const Table> Take(SharedTables<Table>& shared, uint32_t site, const Make& make) const;
    void MakeTable(RuleFrame& frame, const RuleNode& call);
    void MakeGroups(RuleFrame& frame, const RuleNode& call);

    ObjectRef whole_;  // the members lie in this object
    uint32_t searches_ = 0;
    bool hasNoTable_ = false;
    bool hasNoGroups_ = false;
    std::shared_ptr<const KeyTable> table_;
    std::shared_ptr<const RowGroups> groups_;
};

}  // namespace weft::engine
