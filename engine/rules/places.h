// Finds the objects that the steps of references name.

#pragma once

#include "engine/rules/frame.h"
#include "engine/workspace/card.h"

namespace weft::engine {

/// The first component that counts for a step. Most objects have few parts, all of them recorded just before the
/// object, and one look at each is the fastest way. False when there may be more than that.
inline bool FindNearby(const Place& whole, const RuleStep& step, Place& first) {
    constexpr size_t kFew = 24;
    constexpr auto kInvalid = static_cast<uint8_t>(ObjectFlag::Invalid);
    const std::span<const PageEntry> near = whole.card->objects.UpTo(whole.object, kFew);
    const PageEntry& around = near.back();
    const int level = around.level + 1;
    uint32_t found = 0, invalidBefore = 0;
    size_t i = near.size() - 1;
    while (i-- > 0) {
        const PageEntry& part = near[i];
        if (part.start < around.start) break;
        if (part.level < level) {
            const bool isSamePlace = part.start == around.start && part.length == around.length;
            if (isSamePlace && part.type != around.type) continue;  // a partition of the object
            break;
        }
        if (part.type != step.type || part.level != level) continue;
        if (part.flags & kInvalid && !step.seesInvalid) {
            ++invalidBefore;
        } else {
            found = whole.object.Index() - static_cast<uint32_t>(near.size() - 1 - i);
            invalidBefore = 0;
            if (!step.repeats) break;
        }
    }
    const bool sawAll = i != SIZE_MAX || (near.size() == whole.object.Index() && whole.object.Page() == 0);
    if (!sawAll) return false;
    first = Place();
    if (found == 0) return true;
    first.card = whole.card;
    first.object = ObjectRef::At(whole.object.Page(), static_cast<uint16_t>(found));
    first.index = 1;
    first.indexOfAll = 1 + invalidBefore;
    return true;
}

/// Searches in one object for those that a step names. What does not count for the step is passed over.
class PartSearch {
  public:
    /// In what the step hangs on, as the frame stands.
    PartSearch(RuleSteps& frame, uint16_t step)
        : whole_(frame.WholeOf(step, withCells_)),
          step_(frame.Step(step)),
          objects_(whole_.card->objects),
          level_(step_.relation == Relation::Anywhere ? kAnyLevel : kUnknownLevel) {}

    Place First();
    Place Last();
    Place Next(Place part) {
        Move(part);
        return part;
    }
    /// The same in its place, which takes less time than to copy it.
    void Move(Place& part);
    /// The one that the step picks; the first when it stands for every one.
    Place Picked();
    /// The one that is being built.
    Place Open();

  private:
    uint8_t Level();
    bool IsOnLevel(uint8_t level) { return Level() == kAnyLevel || level == level_; }
    /// Whether it belongs to what is being built.
    bool IsOfWhole(ObjectRef ref) const { return whole_.object || ref < (*whole_.open)[whole_.openIndex].end; }
    Place ObjectFrom(ObjectRef ref, uint32_t index, uint32_t indexOfAll);
    ObjectRef After(ObjectRef ref);
    Place CommentFrom(ObjectRef ref, uint32_t index);

    static constexpr uint8_t kAnyLevel = 0, kUnknownLevel = UINT8_MAX;

    Place withCells_;  // of a row that came without them
    const Place& whole_;
    const RuleStep& step_;
    CardObjects& objects_;
    uint8_t level_;
};

/// Visits the objects of a step that is the only one of its series to go through several, while the steps stay where
/// they are. False when the series has to be gone through as any other.
template <class Visit>
bool ForEachObject(RuleFrame& frame, uint16_t step, uint16_t series, const Visit& visit) {
    if (!frame.run.TakesIndexes() || frame.run.debugger || frame.component || frame.PassesOver(series)) return false;
    frame.BeginAround(step, series);
    if (!frame.At(frame.Step(step).parent).object) return false;
    PartSearch search(frame, step);
    Place place = search.First();
    if (!place.object) return false;  // the expression may have a value all the same
    for (; place.object; search.Move(place)) {
        frame.CountMember(series);
        visit(place);
    }
    return true;
}

/// The field that a step names in a row that came without its cells; false when only an object will do.
bool FindField(Run& run, const Place& whole, const RuleStep& step, Place& field);

/// The value of what a step stands on: an object or a field; NONE where it stands on nothing.
Value ReadPlace(Run& run, const Place& place);
/// Whether that is more than NONE. Large values are not read for it.
bool HasValue(Run& run, const Place& place);

/// Whether an object is there without anything in it: a blank line, a record of nothing but delimiters, an element
/// without attributes and content.
bool HoldsNothing(Run& run, const Place& place);

/// The object seen as that partition of it, which may be itself; none when it is not one.
ObjectRef FindPartition(Card& card, ObjectRef object, TypeId partition);
/// The partition of which a partitioned object is; none when it was not recorded.
ObjectRef PartitionOf(Card& card, ObjectRef object);

/// What an object of the type was found to be: of a partitioned type the partition, whose syntax and form it has.
TypeId FoundType(const Run& run, Card& card, ObjectRef object, TypeId type);

/// An object with its position among those of its type in the same whole. `known` is one that was counted before, of
/// the same type, or nothing: the count need not go further back.
Place WithIndex(const Place& place, const Place& known);

}  // namespace weft::engine
