// A card in slices: where every record of the only input card gives its own part of the only output card, and no rule
// looks further than one record, each slice of records is a run for itself, over memory. Several threads do them, and
// what they give is written in order.
//
// The plan says where records begin, so that a card can be cut without reading it. That a slice was cut at the right
// places shows when it is read: it is right to its last byte. When one is not, nothing that was made counts, and the
// run takes the card as a whole.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/run/run_driver.h"

namespace weft::engine {

class OutputPlan;

class SlicePlan {
  public:
    SlicePlan(const LoadedMap& map, const OutputPlan& output);

    bool IsUsable() const { return !end_.empty(); }
    /// Where the last record begins that lies in the data with another one before it; 0 when there is none.
    size_t LastStart(std::string_view data) const;

  private:
    std::string end_, begin_;  // of every record
};

/// Whether this run's only input card may be cut.
bool WantsSlices(const Run& run);

/// Opens the output card and builds it from all of the input card. False when that did not go well; then the output has
/// to be built anew from its beginning.
bool BuildInSlices(Run& run, const Stages& stages, Card& input);

}  // namespace weft::engine
