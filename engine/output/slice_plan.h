// Which cards may be cut in slices: those where every record of the only input card gives its own part of the only
// output card, and no rule looks further than one record. It says where records begin, so that a card can be cut
// without reading it.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace weft::engine {

class LoadedMap;
class OutputPlan;

class SlicePlan {
  public:
    SlicePlan(const LoadedMap& map, const OutputPlan& output);

    bool IsUsable() const { return !end_.empty(); }
    /// Where the last record begins that lies in the data with another one before it; 0 when there is none.
    size_t LastStart(std::string_view data) const;
    /// How far a wrong record can have a say in what others are. Null when there is no telling.
    std::optional<uint32_t> Reach() const { return reach_; }

  private:
    std::string end_, begin_;  // of every record
    std::optional<uint32_t> reach_;
};

}  // namespace weft::engine
