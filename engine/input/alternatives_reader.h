// A group where the content tells which component stands at a place: one of them (a choice), or all in any order.
// Private to this folder.

#pragma once

#include <cstdint>
#include <vector>

#include "engine/input/group_reader.h"

namespace weft::engine {

class AlternativesReader final : public GroupReader {
  public:
    using GroupReader::GroupReader;

  private:
    void ReadComponents() override;

    void ReadChoice();
    void ReadUnordered();

    /// Whether a right occurrence of the component stands here, which is read then. `unclean` becomes the first
    /// component that has been met with a fault.
    bool TryAlternative(size_t index, uint32_t occurrences, size_t& unclean);
    /// The component that was found here: one that is right, else one with a fault where something has to stand.
    size_t ReadAny(const std::vector<uint32_t>& found);
    /// One more of a component that has its maximum, unless its data could be anything.
    bool ReadOneTooMany(const std::vector<uint32_t>& found);
};

}  // namespace weft::engine
