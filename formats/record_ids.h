// Numbers of records in a compiled map, each kind a type of its own: where a type is wanted, a card's number does not
// build. They are made where files are read, and where a caller in C hands one over.
//
//     ById<TypeId, InputType> types;
//     for (const TypeId type : types.Ids()) Plan(types[type]);

#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace weft {

/// Counts from 0, which is the root of a type tree: no object is of that type.
enum class TypeId : uint16_t {};
inline constexpr TypeId kNoType{};

/// Counts the cards of all maps from 0. What people and callers call "input 1" is a position among the inputs of a map.
enum class CardId : uint16_t {};

/// Counts from 0: the compiled map, then those that its rules call.
enum class MapId : uint16_t {};
inline constexpr MapId kOwnMap{};

/// Numbers of a kind that follow each other.
template <class Id>
class IdRange {
  public:
    class Iterator {
      public:
        explicit Iterator(size_t at) : at_(at) {}
        Id operator*() const { return static_cast<Id>(at_); }
        Iterator& operator++() {
            ++at_;
            return *this;
        }
        bool operator==(const Iterator&) const = default;

      private:
        size_t at_;
    };

    IdRange(Id first, size_t count) : first_(static_cast<size_t>(first)), count_(count) {}
    Iterator begin() const { return Iterator(first_); }
    Iterator end() const { return Iterator(first_ + count_); }
    size_t End() const { return first_ + count_; }

    Id operator[](size_t position) const { return static_cast<Id>(first_ + position); }
    bool Has(Id id) const { return PositionOf(id) < count_; }
    /// What no position is for a number that is not among them.
    size_t PositionOf(Id id) const { return static_cast<size_t>(id) - first_; }

  private:
    size_t first_, count_;
};

/// What there is for each record of a kind, by its number. Plain positions work, too, the numbers of other kinds do
/// not.
template <class Id, class T, class Records = std::vector<T>>
class ById : public Records {
  public:
    using Records::Records;
    ById(Records&& records) : Records(std::move(records)) {}

    using Records::operator[];
    decltype(auto) operator[](Id id) { return Records::operator[](static_cast<size_t>(id)); }
    decltype(auto) operator[](Id id) const { return Records::operator[](static_cast<size_t>(id)); }

    bool Has(Id id) const { return static_cast<size_t>(id) < Records::size(); }
    bool HasAll(IdRange<Id> ids) const { return ids.End() <= Records::size(); }
    IdRange<Id> Ids() const { return {Id{}, Records::size()}; }
};

}  // namespace weft
