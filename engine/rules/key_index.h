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
#include <optional>
#include <span>
#include <vector>

#include "engine/rules/plan.h"
#include "engine/rules/selection.h"

namespace weft::engine {

class RuleFrame;

class KeyIndex {
  public:
    /// The members for which the condition of `call` may hold, in their order; null when they have to be tried one by
    /// one. The steps of the call's series stand on their objects then, but for the one that goes through the members.
    /// They lie in the run's arena, as who looks at one may search again.
    static std::optional<std::span<const ObjectRef>> Find(RuleFrame& frame, const RuleNode& call);

  private:
    struct Key {
        uint32_t hash;
        ObjectRef object;
        auto operator<=>(const Key&) const = default;
    };

    void Fill(RuleFrame& frame, const RuleNode& call);

    Card* card_ = nullptr;
    ObjectRef whole_;  // the members lie in this object
    uint32_t searches_ = 0;
    bool isMade_ = false;
    bool isTooLarge_ = false;
    std::vector<Key> keys_;         // sorted
    std::vector<uint32_t> starts_;  // in keys_, by the first bits of the number; and the end
    int shift_ = 0;                 // to these
};

}  // namespace weft::engine
