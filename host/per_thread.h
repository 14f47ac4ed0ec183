// A thread's own T, made when it is first asked for.
//
//     struct LastError { std::string text; };
//     PerThread<LastError>::Get().text = "...";
//
// All who name the same T in a library share it. Unlike a thread_local object it is there until the thread is gone:
// when those have been destroyed, end procedures of other libraries and handlers at the program's exit still run, and
// may run maps.
#pragma once

#include <memory>
#include <utility>

#include "host/immortal.h"
#include "host/threads.h"

namespace weft {

template <class T>
class PerThread {
  public:
    static T& Get() { return own_ ? *own_ : Make(); }

  private:
    struct End {
        ~End() {
            isLate_ = true;
            Free(own_);
        }
    };

    static T& Make() {
        own_ = std::make_unique<T>().release();
        if (isLate_) {
            static Immortal<TlsSlot> slot(&Free);
            slot->Set(own_);
        } else {
            thread_local const End end;
            (void)end;
        }
        return *own_;
    }
    static void Free(void*) { const std::unique_ptr<T> last(std::exchange(own_, nullptr)); }

    static inline thread_local constinit T* own_ = nullptr;
    static inline thread_local constinit bool isLate_ = false;
};

}  // namespace weft
