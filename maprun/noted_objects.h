// What people have to hear of the cards of a run, as they find it in their files: "orders.txt line 28: Order, Price is
// missing".

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "formats/calls/map_environment.h"

namespace weft::maprun {

struct OpenFile;

class NotedObjects {
  public:
    /// `first` of the `count` that a card has.
    void Add(OpenFile& card, std::span<const NotedObject> first, uint32_t count);
    /// A line for each of the first ones, and how many more there are. Empty when nothing is wrong.
    std::string Text() const;

  private:
    std::vector<std::string> lines_;
    uint64_t count_ = 0;
};

}  // namespace weft::maprun
