// The text of an output card, with the syntax that waits for data behind it. Private to this folder.
//
// Syntax is held back until data follow it. So a part for which its rule gives nothing leaves no delimiter behind, and
// still the delimiters that tell where a component is missing stand there once something comes after them. Nothing that
// was written is ever taken back.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/types/literals_in_force.h"
#include "engine/workspace/card.h"

namespace weft::engine {

class OutputText {
  public:
    struct Mark {
        size_t size = 0, firm = 0, emptyPlaces = 0, takenBack = 0;
    };

    OutputText(Card& card, LiteralsInForce& literals) : card_(card), literals_(literals) {}

    void Begin();
    /// Writes what is held and must stand, and forgets the rest.
    void End();

    /// Where the next data begin if nothing that is held gets lost.
    uint32_t Position() const { return static_cast<uint32_t>(card_.data.Written() + held_.size()); }
    /// How often data were placed.
    uint64_t Placed() const { return placed_; }

    // Data. They go behind all that is held, which stands then.
    char* Reserve(size_t size);
    void Append(std::string_view text);
    /// For data that may turn out to be wrong: nothing is written before Use. Only while nothing is held.
    char* Room(size_t size) { return card_.data.Room(size); }
    void Use(size_t size) {
        card_.data.Use(size);
        ++placed_;
    }

    // Syntax.
    bool IsHolding() const { return !held_.empty() || !emptyPlaces_.empty(); }
    size_t HeldMemory() const { return held_.size() + emptyPlaces_.size() * sizeof(EmptyPlace); }
    /// `isFirm`: it stands as soon as there are data in the group, even if none follow.
    void Hold(std::string_view text, bool isFirm) {
        if (text.size() == 1) {
            held_.push_back(text[0]);
        } else {
            held_ += text;
        }
        if (isFirm) firm_ = held_.size();
    }
    /// Drops held text from the end on; until data follow, Restore brings it back.
    void TakeBack(size_t size);
    void DropLoose() { CutHeld(firm_); }
    /// The syntax that is held or written next gives an item this value, once it stands.
    void GiveValue(TypeId item, std::string_view value) { given_.push_back({held_.size(), item, value}); }
    /// That of the item, of what is held too; empty when it has none.
    std::string_view ValueOf(TypeId item) const;

    Mark SetMark() const { return {held_.size(), firm_, emptyPlaces_.size(), takenBack_.size()}; }
    /// Only while no data were placed since the mark.
    void Restore(const Mark& mark);

    // Groups.
    /// A place without data is an object too, once the delimiter in front of it stands.
    void HoldPlace(TypeId type, uint8_t level, const Mark& delimiter, const Mark& behind) {
        emptyPlaces_.push_back({type, level, delimiter.size, behind.size});
    }
    /// Objects for the places that stand, before that of the group around them.
    void RecordPlaces() { RecordPlaces(firm_); }
    /// Behind a group's last data: the delimiters of required components stand, others only when the group goes on in
    /// the one around it.
    void Settle(bool goesOn);
    /// The group that ended here has what is held behind it in its data, if anything follows.
    void LeaveOpen(ObjectRef group) {
        if (!held_.empty()) openEnds_.push_back({group, held_.size()});
    }

  private:
    struct EmptyPlace {
        TypeId type{};
        uint8_t level = 0;
        size_t begin = 0, end = 0;  // of the delimiter in front of it, in held_
    };
    struct OpenEnd {
        ObjectRef object;
        size_t held;
    };
    struct TakenBack {
        size_t at;
        std::string text;
    };
    struct GivenValue {
        size_t at;  // in held_, or behind it
        TypeId item;
        std::string_view text;
    };

    void RecordPlaces(size_t heldText);
    void CutHeld(size_t size);
    void LearnValues(size_t heldText);

    Card& card_;
    LiteralsInForce& literals_;
    std::string held_;
    size_t firm_ = 0;  // held text that must stand ends here
    uint64_t placed_ = 0;
    std::vector<EmptyPlace> emptyPlaces_;
    std::vector<OpenEnd> openEnds_;
    std::vector<TakenBack> takenBack_;
    std::vector<GivenValue> given_;
};

}  // namespace weft::engine
