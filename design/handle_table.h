// Handles of what a design library keeps open: numbers that callers hold and the library looks up at every call.
//
// They begin at 0x10000, as smaller numbers have other meanings for some callers, and stay below 2^31, as some callers
// keep them in signed words. Numbers come back only after all others were used, so that an old handle is known as such.

#pragma once

#include <cstdint>
#include <map>
#include <utility>

namespace weft {

template <class Value>
class HandleTable {
  public:
    using Handle = uint32_t;

    Handle Add(Value value) {
        constexpr Handle kFirst = 0x10000, kLast = 0x7FFFFFFF;
        do {
            last_ = last_ < kFirst || last_ == kLast ? kFirst : last_ + 1;
        } while (values_.contains(last_));
        values_.emplace(last_, std::move(value));
        return last_;
    }
    /// Null for a number that was never given or is closed. Stays where it is until it is removed.
    Value* Find(Handle handle) {
        const auto found = values_.find(handle);
        return found == values_.end() ? nullptr : &found->second;
    }
    void Remove(Handle handle) { values_.erase(handle); }

    auto begin() const { return values_.begin(); }
    auto end() const { return values_.end(); }

  private:
    std::map<Handle, Value> values_;
    Handle last_ = 0;
};

}  // namespace weft
