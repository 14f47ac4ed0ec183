// Natives that pass their arguments on to one function of a design library. The declaration in Java is the only place
// that tells their types: javac makes the prototype, the library's header has the other side.
//
//     #define NATIVE(name) Java_com_korvane_skyloom_vrx_typesdb_Typesdb_##name
//     FORWARD(GetTypeCount)                            // to ::GetTypeCount
//     FORWARD_TO(MakeMTS, WriteTreeScript)
//
// Numbers keep their low bits, texts are UTF-8 and may be null, a boolean is whatever is not 0. Nothing is thrown.
// Design libraries are used by one thread at a time, so that each native holds the lock; Java code that is called back
// in between runs without it.
#pragma once

#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <type_traits>
#include <utility>

#include "design/handle_table.h"
#include "java/calls/calls.h"

namespace weft::studio {

std::mutex& DesignLock();

/// Around calls of Java within a native: it may call further natives, or wait for a thread that does.
class Unlocked {
  public:
    Unlocked() { DesignLock().unlock(); }
    ~Unlocked() { DesignLock().lock(); }
    Unlocked(const Unlocked&) = delete;
};

/// Null when there are none.
jobjectArray ToJavaTexts(JNIEnv* env, std::span<const std::u16string> texts);

/// The body's answer, or 0 and null when it fails.
template <class Body>
std::invoke_result_t<Body> WithoutLock(Body&& body) {
    try {
        return body();
    } catch (const std::exception&) {
        return std::invoke_result_t<Body>();
    }
}
template <class Body>
std::invoke_result_t<Body> InNative(Body&& body) {
    const std::lock_guard guard(DesignLock());
    return WithoutLock(body);
}

/// What Java keeps by numbers, and may use on one thread while another one ends it.
template <class Value>
class Numbered {
  public:
    jlong Add(std::shared_ptr<Value> value) {
        const std::lock_guard guard(lock_);
        return values_.Add(std::move(value));
    }
    std::shared_ptr<Value> Find(jlong number) {
        const std::lock_guard guard(lock_);
        const std::shared_ptr<Value>* value = values_.Find(static_cast<uint32_t>(number));
        return value ? *value : nullptr;
    }
    /// False when there was none.
    bool Remove(jlong number) {
        const std::lock_guard guard(lock_);
        const bool isThere = values_.Find(static_cast<uint32_t>(number));
        values_.Remove(static_cast<uint32_t>(number));
        return isThere;
    }

  private:
    std::mutex lock_;
    HandleTable<std::shared_ptr<Value>> values_;
};

/// Becomes whatever number the library wants.
template <class Java>
struct AnyNumber {
    AnyNumber(JNIEnv*, Java number) : value(number) {}
    template <class Number>
    requires std::is_arithmetic_v<Number>
    operator Number() const { return static_cast<Number>(value); }
    Java value;
};
template <class Java>
using Argument = std::conditional_t<std::is_same_v<Java, jstring>, JavaTextArgument, AnyNumber<Java>>;

template <class Result, class Value>
Result Answer(Value value) {
    if constexpr (std::is_same_v<Result, jboolean>) return value != 0;
    return static_cast<Result>(value);
}

template <auto target, class Native>
struct Forwarder;
template <auto target, class Result, class... Java>
struct Forwarder<target, Result(JNIEnv*, jclass, Java...)> {
    static Result Call(JNIEnv* env, jclass, Java... values) {
        return InNative([&]() -> Result {
            if constexpr (std::is_void_v<Result>) {
                target(Argument<Java>(env, values)...);
            } else {
                return Answer<Result>(target(Argument<Java>(env, values)...));
            }
        });
    }
};

// The loader asks Pick... for the native's address when the library is loaded.
#define FORWARD_TO(native, target)                                                                  \
    extern "C" {                                                                                    \
    [[gnu::used, gnu::no_sanitize("address", "undefined", "thread")]] static auto* Pick##native() { \
        return &weft::studio::Forwarder<&::target, decltype(NATIVE(native))>::Call;                 \
    }                                                                                               \
    JNIEXPORT decltype(NATIVE(native)) NATIVE(native) __attribute__((ifunc("Pick" #native)));       \
    }
#define FORWARD(native) FORWARD_TO(native, native)

}  // namespace weft::studio
