// The next combinations of a rule's references, as long as the objects for them lie in one page: the next one of a type
// is found at once there, and every group stands behind its parts.
//
//     PageWalk walk(frame);                 // the frame stands on a combination
//     while (walk.Next()) ...               // ... and now on the next one
//
// They are those that RuleFrame::Next gives. Where that is not certain at a glance (the page ends, an object is
// invalid, a group lacks a part), Next leaves the frame as it is, and the frame has to look for itself.

#pragma once

#include <array>
#include <cstdint>

#include "engine/rules/frame.h"
#include "engine/rules/plan.h"
#include "engine/workspace/card.h"

namespace weft::engine {

class PageWalk {
  public:
    explicit PageWalk(RuleFrame& frame);
    PageWalk(const PageWalk&) = delete;

    /// Else the frame has to look for itself from the start.
    bool IsUsable() const { return fastest_; }
    /// The step that moves with every combination, and the object that it stands on.
    uint16_t Fastest() const { return fastest_->step; }
    const PageEntry& Object() const { return entries_[fastest_->at]; }

    bool Next() {
        const uint16_t next = entries_[fastest_->at].next;
        if (next > fastest_->end || hasParts_) return MoveGroups();
        if (next == 0 || !fastest_->CanBe(entries_[next])) return false;
        fastest_->MoveTo(next);
        return true;
    }
    /// Whenever somebody else has looked at objects.
    void LookAgain() { entries_ = fastest_->place->card->objects.PageAround(fastest_->place->object); }
    /// Grows whenever other steps move, too.
    uint32_t GroupCount() const { return groups_; }

  private:
    struct Mover {
        Place* place;
        uint16_t step;
        uint16_t at, next;     // in the page
        uint16_t end;          // the object around it
        uint8_t flags, level;  // that all its objects have
        uint8_t around;        // the mover that it hangs on; kMost: its group stays
        uint8_t behind;        // all those that hang on it are between it and this one

        bool CanBe(const PageEntry& object) const {
            return object.flags == flags && object.level == level && object.length != 0;
        }
        void MoveTo(uint16_t index) {
            at = index;
            place->object = ObjectRef::At(place->object.Page(), index);
            ++place->index;
            ++place->indexOfAll;
        }
    };
    static constexpr uint8_t kMost = 8;

    void AddMover(RuleFrame& frame, const RuleSeries::Member& member, size_t first);
    bool MoveGroups();
    bool Move(uint8_t top);

    const PageEntry* entries_ = nullptr;
    std::array<Mover, kMost> movers_;  // as the series has them: what hangs on one stands behind it
    uint8_t count_ = 0;
    Mover* fastest_ = nullptr;
    bool hasParts_ = false;  // steps hang on the fastest one
    uint32_t groups_ = 0;
};

}  // namespace weft::engine
