// What people have to hear of the cards of a run, as they find it in their files: "orders.txt line 28: Order, Price is
// missing".

#pragma once

#include <cstdint>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "formats/calls/map_environment.h"

namespace weft::maprun {

struct OpenFile;
struct RunCard;

/// "orders.txt line 28: " and the object's text.
std::string DescribeObject(OpenFile& card, const NotedObject& object);
/// What a source has given in this burst: "orders.txt line 1001 to 2000".
std::string DescribeBurst(OpenFile& card);
uint64_t CountLines(OpenFile& card, uint32_t size);

class NotedObjects {
  public:
    /// `first` of the `count` that a card has. Of all cards and bursts so many are kept. What was told of an output
    /// when it was built is not told again when it is audited.
    void Add(OpenFile& card, std::span<const NotedObject> first, uint32_t count, size_t most);
    /// The data of the next one may lie where those of this one did.
    void EndBurst() { places_.clear(); }
    /// A line for each of the first ones, and how many more there are. What is wrong in outputs counts only when the
    /// inputs are right: else it mostly follows from those. With `ofOutputs` only that is told, as wrong inputs are
    /// allowed. Empty when nothing is wrong.
    std::string Text(bool ofOutputs) const;
    /// All that is known, for the audit log; then how many more there are.
    std::vector<std::string> Lines() const;
    /// The lines of one card, without how many more there are.
    std::string TextOf(const RunCard& card) const;

  private:
    std::vector<std::string> FirstLines(size_t most, bool ofOutputs) const;

    struct Line {
        const RunCard* card;
        uint64_t place;
        std::string text;
    };
    std::vector<Line> lines_;
    std::set<std::pair<const RunCard*, uint64_t>> places_;  ///< of the lines of this burst
    uint64_t inputs_ = 0, outputs_ = 0;                     ///< how many there are
    size_t keptInputs_ = 0, keptOutputs_ = 0;               ///< of these, in `lines_`
};

}  // namespace weft::maprun
