// Which characters an item may begin with and which may follow, for texts in a converter's character set.

#pragma once

#include <unicode/uset.h>

#include <memory>
#include <string_view>

namespace weft::engine {

class CharacterSets {
  public:
    /// `members` as the map has them: of each a set that may begin an item, one that may follow, and "+". Where only
    /// one stands, it may do both.
    explicit CharacterSets(std::u16string_view members);

    bool Fit(std::u16string_view text) const;

  private:
    struct Close {
        void operator()(USet* set) const { uset_close(set); }
    };
    std::unique_ptr<USet, Close> first_, others_;
};

}  // namespace weft::engine
