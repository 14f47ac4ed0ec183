// Where the reading of a group's data stands: what lies between its components, and how far they may reach.
//
//     GroupCursor cursor(reader, type, start);
//     while (cursor.TakeDelimiter() != GroupCursor::Delimiter::Missing) {
//         ... a component from cursor.At() to `end` ...
//         cursor.TakePlace(end);
//     }
//
// It knows nothing of the components themselves.

#pragma once

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/input/card_reader.h"

namespace weft::engine {

class GroupCursor {
  public:
    /// What goes back when an attempt is given up.
    struct State {
        uint32_t at = 0;
        uint32_t behind = 0;           ///< end of the last component
        bool hasDelimiter = false;     ///< one was read before `at`, its component was not yet
        bool isBegun = false;          ///< a component, or a place for one, lies before `at`
        bool isSized = false;          ///< the reader's limit is the size of what comes
        std::optional<uint32_t> size;  ///< of what follows, as a size component says
    };

    GroupCursor(CardReader& reader, const InputType& type, uint32_t start)
        : r_(reader), type_(type), group_(*type.group), limit_(reader.limit) {
        now_.at = now_.behind = start;
    }

    uint32_t At() const { return now_.at; }
    /// A delimiter that nothing follows is not the group's.
    uint32_t End() const { return now_.hasDelimiter ? now_.behind : now_.at; }
    bool HasDelimiter() const { return now_.hasDelimiter; }
    bool IsBegun() const { return now_.isBegun; }

    const State& Now() const { return now_; }
    void Return(const State& before) { now_ = before; }

    bool IsDelimited() const { return group_.Is(InputGroup::Format::Delimited); }
    bool Delimits(DelimiterPlace place) const { return IsDelimited() && group_.place == place; }

    /// The length of the group's delimiter; null when none stands there.
    std::optional<uint32_t> DelimiterAt(uint32_t at) {
        const std::optional<uint32_t> length = r_.Match(*group_.delimiter, Edge::Delimiter, at, type_);
        if (!length) return std::nullopt;
        // "+" is no delimiter where "++" is one.
        const StopSet& stops = r_.literals.Stops();
        const bool isLongest =
            stops.KeysDecide() || stops.LongestAt(r_.run.texts, r_.Ahead(at, stops.Reach())) <= *length;
        return isLongest ? length : std::nullopt;
    }

    enum class Delimiter : uint8_t {
        Missing,    ///< there is no place for another component
        NotNeeded,  ///< it stands behind components, or was taken already
        Taken,
    };
    /// The one before the next component.
    Delimiter TakeDelimiter() {
        const bool standsBefore = IsDelimited() && group_.place != DelimiterPlace::Postfix;
        if (!standsBefore || now_.hasDelimiter) return Delimiter::NotNeeded;
        if (group_.place == DelimiterPlace::Infix && !now_.isBegun) return Delimiter::NotNeeded;
        const std::optional<uint32_t> length = DelimiterAt(now_.at);
        if (!length) return Delimiter::Missing;
        now_.behind = now_.at;
        now_.at += *length;
        now_.hasDelimiter = true;
        return Delimiter::Taken;
    }

    /// A component, or its empty place, goes up to there.
    void TakePlace(uint32_t end) {
        now_.at = now_.behind = end;
        now_.hasDelimiter = false;
        now_.isBegun = true;
    }
    /// What lies before belongs to no component.
    void MoveTo(uint32_t at) { now_.at = at; }

    /// A missing group that has the same delimiter leaves those between its own components, as far as anything follows.
    /// Null: there are data between them.
    std::optional<uint32_t> EndOfEmpty(const InputComponent& component) {
        uint32_t at = now_.at;
        if (component.sharedDelimiters == 0) return at;
        for (uint32_t i = 0; i < component.sharedDelimiters; ++i) {
            const std::optional<uint32_t> length = DelimiterAt(at);
            if (!length) break;
            at += *length;
        }
        return r_.AtEnd(at) || r_.IsStop(at) ? std::optional(at) : std::nullopt;
    }

    // Sizes: a size component tells how many bytes the next one has.
    bool HasSize() const { return now_.size.has_value(); }
    bool IsSized() const { return now_.isSized; }
    void SetSize(uint32_t size) { now_.size = size; }
    /// From here on the size holds. False when it is 0: then the component's place is over.
    bool BeginSize() {
        const uint32_t size = *std::exchange(now_.size, std::nullopt);
        if (size == 0) {
            TakePlace(now_.at);
            return false;
        }
        r_.limit = std::min(limit_, now_.at > UINT32_MAX - size ? UINT32_MAX : now_.at + size);
        now_.isSized = true;
        return true;
    }
    /// Whether the data that a size was given for are used up: then the component is, too.
    bool EndSize() {
        if (!now_.isSized || now_.at < r_.limit) return false;
        r_.limit = limit_;
        now_.isSized = false;
        return true;
    }

  private:
    CardReader& r_;
    const InputType& type_;
    const InputGroup& group_;
    const uint32_t limit_;  // outside of sizes
    State now_;
};

}  // namespace weft::engine
