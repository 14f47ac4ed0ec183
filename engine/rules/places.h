// Finds the objects that the steps of references name.

#pragma once

#include "engine/rules/frame.h"

namespace weft::engine {

/// Searches in one object for those that a step names. What does not count for the step is passed over.
class PartSearch {
  public:
    PartSearch(const Place& whole, const RuleStep& step);

    Place First();
    Place Last();
    Place Next(const Place& part);
    /// The one that the step picks; the first when it stands for every one.
    Place Picked();

  private:
    bool IsOnLevel(uint8_t level) const { return level_ == kAnyLevel || level == level_; }
    Place ObjectFrom(ObjectRef ref, uint32_t index, uint32_t indexOfAll);
    ObjectRef After(ObjectRef ref);
    Place OpenPart(uint32_t index, uint32_t indexOfAll) const;
    Place CommentFrom(ObjectRef ref, uint32_t index);

    static constexpr uint8_t kAnyLevel = 0;

    const Place& whole_;
    const RuleStep& step_;
    CardObjects& objects_;
    uint8_t level_ = kAnyLevel;  // of the objects that count
};

/// The object seen as that partition of it; none when it is not one.
ObjectRef FindPartition(Card& card, ObjectRef object, uint16_t partition);
/// The partition of which a partitioned object is; none when it was not recorded.
ObjectRef PartitionOf(Card& card, ObjectRef object);

/// The position among the valid objects of its type in the same whole, from 1, and among all of them.
struct ObjectIndex {
    uint32_t index = 1;
    uint32_t indexOfAll = 1;
};
ObjectIndex CountBefore(Card& card, ObjectRef object);

}  // namespace weft::engine
