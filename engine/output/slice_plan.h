// Which cards may be cut in slices: those where every record of the only input card gives its own part of the only
// output card, and no rule looks further than one record. It says where records begin, so that a card can be cut
// without reading it. In a document they are elements of one name, inside others or not.

#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace weft::engine {

class LoadedMap;
class OutputPlan;

class SlicePlan {
  public:
    SlicePlan(const LoadedMap& map, const OutputPlan& output);

    bool IsUsable() const { return !end_.empty() || IsDocument(); }
    bool IsDocument() const { return !element_.empty(); }
    /// The name of each record in a document.
    const std::string& Element() const { return element_; }
    /// Where the last record begins that lies in the data with another one before it; 0 when there is none. Not for
    /// documents.
    size_t LastStart(std::string_view data) const;

  private:
    std::string end_, begin_;  // of every record
    std::string element_;
};

}  // namespace weft::engine
