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

/// The first `count` numbers of a kind.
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

    explicit IdRange(size_t count) : count_(count) {}
    Iterator begin() const { return Iterator(0); }
    Iterator end() const { return Iterator(count_); }

  private:
    size_t count_;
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
    IdRange<Id> Ids() const { return IdRange<Id>(Records::size()); }
};

}  // namespace weft
