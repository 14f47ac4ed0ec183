// The frame of every native method: the object behind the Java object, arguments, and failures on their way to Java.
//
//     NATIVE(jint, MMap_getInputCardCount) {
//         return OnObject<CQpiMap>(env, self, [](CQpiMap& map) { return map.GetInputCardCount(); });
//     }
//
// The headers that javac makes hold the prototypes; a method that differs from its declaration in Java does not
// compile. What the body throws is thrown in Java, as an MException; the method's own result is then 0 or null.
#pragma once

#include <string>
#include <type_traits>

#include "java/platformjni/errors.h"
#include "java/platformjni/peers.h"
#include "platform/platform.h"

/// Methods of objects get `self`, static ones their class.
#define NATIVE(Result, name, ...)                                                  \
    Result Java_com_korvane_skyloom_vrx_vrxpi_##name([[maybe_unused]] JNIEnv* env, \
                                                     jobject self __VA_OPT__(, ) __VA_ARGS__)
#define STATIC_NATIVE(Result, name, ...) \
    Result Java_com_korvane_skyloom_vrx_vrxpi_##name([[maybe_unused]] JNIEnv* env, jclass __VA_OPT__(, ) __VA_ARGS__)

namespace weft::binding {

/// Leaves an MException pending, for the Java code that called. `why` stands in place of the code's text.
void QjpiThrowJavaException(JNIEnv* env, const CQpiException& exception, std::string_view why = {});
void QjpiThrowUnknownJavaException(JNIEnv* env);

/// Within a body: fails with the name of the native method.
struct Refusal {
    int code;
};
[[noreturn]] inline void Refuse(int code) {
    throw Refusal{code};
}

/// A part of an array or text that the caller names: what lies outside is neither read nor written.
inline void RequireRange(size_t size, jint first, jint count) {
    if (first < 0 || count < 0 || static_cast<size_t>(first) + static_cast<size_t>(count) > size)
        Refuse(QPI_INVALID_ARGUMENT);
}

/// `name` is that of the native method, as its caller knows it.
template <class Body>
auto InNative(JNIEnv* env, Body&& body, const char* name = __builtin_FUNCTION()) -> std::invoke_result_t<Body> {
    try {
        return ForPlatform(body);
    } catch (const CQpiException& exception) {
        QjpiThrowJavaException(env, exception);
    } catch (const Refusal& refusal) {
        QjpiThrowJavaException(env, ErrorOf(refusal.code, name));
    } catch (const std::bad_alloc&) {
        QjpiThrowJavaException(env, ErrorOf(QPI_NO_MEMORY, name));
    } catch (const std::exception&) {
        Trace().Printf("*ERR: Unknown exception occurred");
        QjpiThrowUnknownJavaException(env);
    }
    return std::invoke_result_t<Body>();
}

template <class Object>
inline constexpr int kKindOf = 0;
template <>
inline constexpr int kKindOf<CQpiObject> = QPI_KIND_WITH_PROPERTIES;
template <>
inline constexpr int kKindOf<CQpiMap> = QPI_KIND_MAP;
template <>
inline constexpr int kKindOf<CQpiCard> = QPI_KIND_CARD;
template <>
inline constexpr int kKindOf<CQpiAdapter> = QPI_KIND_ADAPTER;
template <>
inline constexpr int kKindOf<CQpiAdaptColl> = QPI_KIND_ADAPTER_COLLECTION;
template <>
inline constexpr int kKindOf<CQpiMessage> = QPI_KIND_MESSAGE;
template <>
inline constexpr int kKindOf<CQpiMessageColl> = QPI_KIND_MESSAGE_COLLECTION;
template <>
inline constexpr int kKindOf<CQpiStream> = QPI_KIND_STREAM;
template <>
inline constexpr int kKindOf<CQpiTrace> = QPI_KIND_TRACE;

/// Java objects can be given any number; what lies there must at least be of the right kind.
template <class Object>
Object& ObjectOf(JNIEnv* env, jobject peer) {
    CQpiBase* object = QjpiGetObject(env, peer);
    if (const int code = QpiCheckObjectValid(object, kKindOf<Object>)) Fail(code, "QjpiGetObject");
    return static_cast<Object&>(*object);
}

template <class Object, class Body>
auto OnObject(JNIEnv* env, jobject self, Body&& body, const char* name = __builtin_FUNCTION()) {
    return InNative(
        env, [&] { return body(ObjectOf<Object>(env, self)); }, name);
}

/// The peer, or null for null.
inline jobject PeerOf(JNIEnv* env, CQpiBase* object) {
    return object ? env->NewLocalRef(object->GetJavaInstance()) : nullptr;
}

inline jstring GiveText(JNIEnv* env, std::string_view text) {
    JavaFrame java(env);
    return java.Leave(java.ToJava(text));
}
inline jbyteArray GiveBytes(JNIEnv* env, std::string_view bytes) {
    JavaFrame java(env);
    return java.Leave(java.BytesToJava(bytes));
}

}  // namespace weft::binding
