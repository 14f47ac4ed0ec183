// For what the whole process shares: never destroyed, so that it still works while other objects end at exit.
#pragma once

#include <utility>

namespace weft {

/// static Immortal<Table> table; ... table->Find(x);
template <class T>
union Immortal {
    template <class... Arguments>
    explicit Immortal(Arguments&&... arguments) : value_(std::forward<Arguments>(arguments)...) {}
    ~Immortal() {}

    T* operator->() { return &value_; }
    T& operator*() { return value_; }

  private:
    T value_;
};

}  // namespace weft
