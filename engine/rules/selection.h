// Functions that select objects of a series: EXTRACT, LOOKUP, UNIQUE, REJECT, SORTUP, SORTDOWN; and CLONE, which gives
// one value several times.
//
// Where an expression has a value for each member, of a rule or of what SUM, COUNT and others go through, they lead:
// all of it stands on the member in turn (RuleSeries). Anywhere else they tell of the member that stands there, or else
// of their first one.

#pragma once

#include <cstdint>
#include <optional>
#include <unordered_set>
#include <vector>

#include "engine/rules/key_index.h"
#include "engine/rules/plan.h"
#include "engine/rules/rules.h"

namespace weft::engine {

class RuleFrame;

/// An object, or what stands for one.
struct Place {
    Card* card = nullptr;
    ObjectRef object;
    uint32_t openIndex = 0;
    /// Of an object that is being built: its card's open objects, of which it is the one with openIndex.
    const std::vector<OpenObject>* open = nullptr;
    uint32_t index = 0;  ///< among the valid ones of its kind, from 1; 0 unknown
    uint32_t indexOfAll = 0;
    /// Of a field of a row, which is no object of its own: its type, and where it lies in the card. `object` is the
    /// row.
    TypeId field{};
    char quote = 0;  ///< between two of these, where two of them stand for one
    uint32_t start = 0, length = 0;

    bool Exists() const { return object || open; }
};

/// Objects that were met already. Nearly always they come in their order, which costs nothing.
class MetObjects {
  public:
    /// False when the object was there before.
    bool Add(ObjectRef object);
    void Clear();

  private:
    ObjectRef greatest_;
    std::vector<ObjectRef> inOrder_;
    std::unordered_set<uint32_t> others_;
};

/// What a function that leads has selected.
class Selection {
  public:
    void Clear() {
        made_ = false;
        places_.clear();
        candidates_.reset();
        met_.Clear();
    }
    bool IsMade() const { return made_; }
    /// Stands on the first member. `lead` stays where it is.
    void Make(RuleFrame& frame, const RuleSeries::Lead& lead);
    /// Goes on to the next member; false without one.
    bool Next(RuleFrame& frame);
    /// Whether it would look at one more; its condition is not asked. The selection is over then.
    bool MayGoOn(RuleFrame& frame) {
        return HasMember() && (isSearch_ ? !atEnd_ && NextCandidate(frame) : next_ + 1 < count_);
    }
    bool HasAny() const { return made_ && count_ != 0; }
    bool HasMember() const { return made_ && next_ < count_; }
    /// Puts the steps that follow on the member in turn and on what it lies in; on nothing without one.
    void Stand(RuleFrame& frame) const;

  private:
    bool NextCandidate(RuleFrame& frame);
    bool Search(RuleFrame& frame);

    bool made_ = false;
    bool isSearch_ = false;  ///< EXTRACT looks for one member after the other, as nobody may want the next
    bool atEnd_ = false;
    const RuleSeries::Lead* lead_ = nullptr;
    size_t next_ = 0;
    size_t count_ = 0;
    std::vector<Place> places_;  ///< of all members, unless it is a search: those that `way` begins with
    std::optional<Candidates> candidates_;
    MetObjects met_;
};

/// What CLONE gives several times.
class CopiedValue {
  public:
    void Clear() { made_ = false; }
    bool Next() { return made_ && next_ < count_ && ++next_ < count_; }
    bool IsMade() const { return made_; }
    bool HasAny() const { return made_ && count_ != 0; }
    bool HasCopy() const { return made_ && next_ < count_; }
    Value Current(RuleFrame& frame, const RuleNode& clone);

  private:
    bool made_ = false;
    size_t next_ = 0;
    size_t count_ = 0;
    KeptValue value_;
};

/// A function that is called for every member; false ends the walk. Refers to what it was made of.
class MemberVisitor {
  public:
    template <class Function>
    MemberVisitor(Function&& function)
        : function_(const_cast<void*>(static_cast<const void*>(&function))),
          call_([](void* target, const Place& place) {
              return (*static_cast<std::remove_reference_t<Function>*>(target))(place);
          }) {}
    bool operator()(const Place& place) const { return call_(function_, place); }

  private:
    void* function_;
    bool (*call_)(void*, const Place&);
};

/// Visits all objects that `source` gives in the series: a reference, or a function that selects. The series' steps
/// stand on the object that is visited. False when the visitor ended the walk.
bool ForEachMember(RuleFrame& frame, const RuleNode& source, uint16_t series, const MemberVisitor& visit);
/// The same for who takes one of them by its place. Sorted objects are taken by their values: those without one, which
/// stand in front, do not count.
bool ForEachInOrder(RuleFrame& frame, const RuleNode& source, uint16_t series, const MemberVisitor& visit);

}  // namespace weft::engine
