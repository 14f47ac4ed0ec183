// Natives that pass their arguments on to one function of a design library. The declaration in Java is the only place
// that tells their types: javac makes the prototype, the library's header has the other side.
//
//     #define NATIVE(name) Java_com_korvane_skyloom_vrx_typesdb_Typesdb_##name
//     FORWARD(GetTypeCount)                            // to ::GetTypeCount
//     FORWARD_TO(IsTreeXMLSchema, IsXmlTypeTree)
//
// Numbers keep their low bits, texts are UTF-8 and may be null, a boolean is whatever is not 0. Nothing is thrown.
// Design libraries are used by one thread at a time, so that each native holds the lock; Java code that is called back
// in between runs without it.
#pragma once

#include <mutex>
#include <type_traits>
#include <utility>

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

/// The body's answer, or 0 and null when it fails.
template <typename Body>
std::invoke_result_t<Body> InNative(Body&& body) {
    const std::lock_guard guard(DesignLock());
    try {
        return body();
    } catch (const std::exception&) {
        return std::invoke_result_t<Body>();
    }
}

/// Becomes whatever number the library wants.
template <typename Java>
struct AnyNumber {
    AnyNumber(JNIEnv*, Java number) : value(number) {}
    template <typename Number>
    requires std::is_arithmetic_v<Number>
    operator Number() const { return static_cast<Number>(value); }
    Java value;
};
template <typename Java>
using Argument = std::conditional_t<std::is_same_v<Java, jstring>, JavaTextArgument, AnyNumber<Java>>;

template <typename Result, typename Value>
Result Answer(Value value) {
    if constexpr (std::is_same_v<Result, jboolean>) return value != 0;
    return static_cast<Result>(value);
}

template <auto target, typename Native>
struct Forwarder;
template <auto target, typename Result, typename... Java>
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
