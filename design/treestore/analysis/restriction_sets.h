// Whether data that one item accepts could also be another one's, as far as their restriction values tell.

#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "design/treestore/tree/restriction_value.h"
#include "design/treestore/tree/tree.h"

namespace weft::treestore {

/// Reads the values of each item once.
class RestrictionSets {
  public:
    explicit RestrictionSets(const Tree& tree) : tree_(tree) {}

    /// No value is allowed for both.
    bool AreDisjoint(uint16_t a, uint16_t b);
    /// No value of the item begins like data behind this initiator.
    bool AreDisjoint(uint16_t item, const SyntaxObject& initiator);

  private:
    struct Values {
        bool areIncluded = false;  ///< else these are the values that the item must not have
        uint8_t kind = 0;          ///< of kRestrictionKindBits
        std::vector<RestrictionValue> ranges;
        std::set<std::string> texts;  ///< each value or range, in lower case
    };

    const Values& Of(uint16_t item);
    static bool ShareNoRange(const Values& a, const Values& b);

    const Tree& tree_;
    std::map<uint16_t, Values> sets_;
};

}  // namespace weft::treestore
