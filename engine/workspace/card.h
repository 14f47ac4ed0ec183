// One card of a run: its data and the objects found in them or built for it.

#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/card_source.h"
#include "engine/workspace/card_data.h"
#include "engine/workspace/objects.h"
#include "formats/compiled_map.h"

namespace weft::engine {

/// Which component the first incomplete groups of an output card lack, for people.
class LackingParts {
  public:
    void Add(uint32_t start, TypeId group, uint16_t component) {
        if (first_.size() < kMost) first_.push_back({start, group, component});
    }
    /// Counted from 1; 0 when it is not known.
    uint16_t Find(uint32_t start, TypeId group) const {
        for (const Part& part : first_)
            if (part.start == start && part.group == group) return part.component;
        return 0;
    }
    void Clear() { first_.clear(); }

  private:
    static constexpr size_t kMost = 5;
    struct Part {
        uint32_t start;
        TypeId group;
        uint16_t component;
    };
    std::vector<Part> first_;
};

/// Why the data are no record after all, for people. The farthest of a card.
struct Misfit {
    enum class Kind : uint8_t {
        Wrong,  ///< an item with `fault`, or where a group should have ended
        Missing,
        RuledOut,  ///< the rule of the part says that it is not there
        TooMuch,   ///< the part tells a size, `length`, of what begins at `start`, and less than that is there
        TooMany,   ///< `length` of them were there before, and no more may be
    };
    uint32_t start = 0, length = 0;
    TypeId type{};
    Kind kind = Kind::Wrong;
    uint32_t limit = 0;  ///< of TooMuch: where the object around it ends, if its size was told, too
    ObjectFault fault = ObjectFault::None;
};

/// Why the first data that are no component are none, by where they begin.
class Misfits {
  public:
    /// `farthest`: of the card, which may be about data before these.
    void Add(uint32_t start, const Misfit& farthest) {
        constexpr size_t kMost = 100'000;
        if (farthest.type != kNoType && farthest.start >= start && first_.size() < kMost) first_[start] = farthest;
    }
    /// Of no type when it is not known.
    Misfit Find(uint32_t start) const {
        const auto found = first_.find(start);
        return found == first_.end() ? Misfit() : found->second;
    }
    void Clear() { first_.clear(); }

  private:
    std::map<uint32_t, Misfit> first_;
};

/// What an outside parser has found wrong with the data, in plain words. In an output card: what is wrong with the
/// objects that begin there.
struct OutsideFaults {
    struct Fault {
        uint32_t position;
        std::string text;
    };
    std::vector<Fault> first;
    uint32_t count = 0;

    void Add(uint32_t position, const char* text) {
        constexpr size_t kMost = 5;
        if (first.size() < kMost) first.push_back({position, text});
        ++count;
    }
    /// The last one lies there.
    void PlaceLast(uint32_t position) {
        if (count != 0 && count <= first.size()) first.back().position = position;
    }
    const char* Find(uint32_t position) const {
        const auto found = std::ranges::find(first, position, &Fault::position);
        return found == first.end() ? nullptr : found->text.c_str();
    }
};

struct Card;

/// What called maps could not build as it has to be, when its value goes to a rule of an output card.
struct WrongValues {
    struct WrongValue {
        uint32_t position;           ///< where the output card has come to
        std::shared_ptr<Card> card;  ///< of the called map
    };
    std::vector<WrongValue> first;
    uint32_t count = 0;

    void Add(uint32_t position, std::shared_ptr<Card> card) {
        constexpr size_t kMost = 5;
        if (first.size() < kMost) first.push_back({position, std::move(card)});
        ++count;
    }
};

struct Card {
    Card(CardId cardIndex, const CardRecord& cardRecord, PagePool& pool, size_t typeCount,
         CardObjects::OpenWorkFile openWorkFile)
        : index(cardIndex), record(cardRecord), data(own_), objects(pool, typeCount, std::move(openWorkFile)) {}
    /// Other objects in the data of `whole`, which outlives them.
    Card(Card& whole, PagePool& pool, size_t typeCount)
        : index(whole.index),
          record(whole.record),
          number(whole.number),
          isBeside(true),
          data(whole.data),
          objects(pool, typeCount, {}),
          emptyIsPresent(whole.emptyIsPresent),
          orderMark(whole.orderMark),
          beginsWithMark(whole.beginsWithMark) {}

    const CardId index;
    const CardRecord& record;
    uint16_t number = 0;  ///< from 1, inputs and outputs each for themselves: what traces and the audit log call it
    CardSource source;
    const bool isBeside = false;  ///< its objects lie in the data of another card
    CardData& data;
    CardObjects objects;
    LackingParts lacking;
    Misfit misfit;
    Misfits misfits;
    OutsideFaults outsideFaults;
    WrongValues wrongValues;

    ObjectRef root;               ///< the card's own object; none while it has no data
    bool emptyIsPresent = false;  ///< empty items are values, not NONE

    /// For the validator. A card that is read in bursts (source.inBursts) ends after so many occurrences of the root's
    /// only component, 0 without a limit, and what follows is no fault as long as something was found.
    uint32_t recordLimit = 0;
    /// Set by the validator: where the root's data end, its terminator included. The next burst goes on from there.
    uint32_t consumed = 0;
    /// ... and where a component of the root began or ended before which nobody had asked what comes behind the data.
    uint32_t settled = 0;

    bool hasMore = false;  ///< another burst follows; for the run driver

    /// Tells the order of bytes, or that they are UTF-8, where the data begin; empty: nothing does.
    std::string_view orderMark;
    bool beginsWithMark = false;  ///< an input card in this burst

    bool LookForMark() {
        beginsWithMark = !orderMark.empty() && data.Ahead(0, orderMark.size()).starts_with(orderMark);
        return beginsWithMark;
    }

    // Of an output card.
    bool hasData = false;        ///< from this burst or an earlier one
    bool goesOn = false;         ///< this burst lies behind an earlier one
    bool wantsDocument = false;  ///< for the builder: what has no data so far is to be a document all the same
    bool isReadAgain = false;    ///< ... as an input card is, for its audit
    bool reused = false;         ///< the objects come from the work file of an earlier run

    bool isShared = false;  ///< several threads look things up in it, and nobody changes it

    bool IsInput() const { return record.IsInput(); }
    /// Whether it is read once, and no rule changes it.
    bool IsFixed() const { return IsInput() && !source.inBursts && !record.usesGetAndSet; }

    uint32_t SizeOf(ObjectRef ref, const Object& object) {
        return object.flags.Has(ObjectFlag::OwnValue) ? static_cast<uint32_t>(objects.Values().SizeOf(ref.value))
                                                      : object.length;
    }
    /// A part of an object's value, valid until the next question. `copy` may be used for it.
    std::string_view Piece(ObjectRef ref, const Object& object, uint32_t offset, uint32_t length, std::string& copy) {
        if (object.flags.Has(ObjectFlag::OwnValue)) return objects.Values().PieceOf(ref.value, offset, length, copy);
        return data.Look(object.start + offset, std::min(length, object.length - offset), copy);
    }
    /// The value of an object: its bytes in the data, or those that were kept for it.
    std::string_view ValueOf(ObjectRef ref, const Object& object, Arena& arena) {
        if (object.flags.Has(ObjectFlag::OwnValue)) return objects.StoredValue(ref, arena);
        return data.Get(object.start, object.length, arena);
    }

  private:
    CardData own_;
};

}  // namespace weft::engine
