// Which cards may be cut in slices: those where every record of an input card gives its own part of the only output
// card, and no rule looks at another record of that card. It says where records begin, so that a card can be cut
// without reading it; in a document they are elements of one name, inside others or not. Rules may look things up in
// the map's other input cards: every slice sees those whole.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "formats/record_ids.h"

namespace weft::engine {

class LoadedMap;
class OutputPlan;

class SlicePlan {
  public:
    SlicePlan(const LoadedMap& map, const OutputPlan& output);

    bool IsUsable() const { return !end_.empty() || IsDocument(); }
    /// The card that is cut, in the card table.
    CardId Card() const { return card_; }
    /// The type of its records, and how many levels below the card they lie.
    TypeId Record() const { return record_; }
    uint8_t Depth() const { return depth_; }
    bool IsDocument() const { return !elements_.empty(); }
    /// The names of a document's elements from its own to a record.
    const std::vector<std::string>& Elements() const { return elements_; }
    /// Where the last record begins that lies in the data with another one before it; 0 when there is none. Not for
    /// documents.
    size_t LastStart(std::string_view data) const;

  private:
    void PlanCard(const LoadedMap& map, const OutputPlan& output, CardId card);

    CardId card_{};
    TypeId record_{};
    uint8_t depth_ = 0;
    std::string end_, begin_;  // of every record
    std::vector<std::string> elements_;
};

}  // namespace weft::engine
