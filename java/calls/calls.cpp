#include "java/calls/calls.h"

#include <limits>
#include <new>

#include "host/texts.h"

namespace weft {
namespace {

/// References that a frame has room for from the start; it grows when there are more.
constexpr jint kUsualReferences = 16;

jsize LengthForJava(size_t length) {
    if (length > static_cast<size_t>(std::numeric_limits<jsize>::max())) throw std::bad_alloc();
    return jsize(length);
}

/// The text of what was thrown; empty when that fails, too.
std::string TextOfThrown(JNIEnv* env, jthrowable thrown) {
    const jmethodID toString = env->GetMethodID(env->GetObjectClass(thrown), "toString", "()Ljava/lang/String;");
    const jobject text = toString ? env->CallObjectMethod(thrown, toString) : nullptr;
    if (!env->ExceptionCheck()) return FromJavaText(env, static_cast<jstring>(text));
    env->ExceptionClear();
    return {};
}

/// The code of an MException; 0 would be a success.
int CodeOfThrown(JNIEnv* env, jthrowable thrown, JavaClassFinder* find) {
    const jclass type = find(env, "com/korvane/skyloom/vrx/vrxpi/MException");
    if (!type || !env->IsInstanceOf(thrown, type)) return JavaError::kFailed;
    const jmethodID getCode = env->GetMethodID(type, "getRC", "()I");
    const jint code = getCode ? env->CallIntMethod(thrown, getCode) : 0;
    const bool hasCode = !env->ExceptionCheck() && code != 0;
    env->ExceptionClear();
    return hasCode ? code : JavaError::kFailed;
}

}  // namespace

// ----------------------------------------------------------------------------------------------------- Texts and bytes

jstring ToJavaText(JNIEnv* env, std::u16string_view text) {
    return env->NewString(reinterpret_cast<const jchar*>(text.data()), LengthForJava(text.size()));
}

jstring ToJavaText(JNIEnv* env, std::string_view text) {
    return ToJavaText(env, ToUtf16(text));
}

jbyteArray ToJavaBytes(JNIEnv* env, std::string_view bytes) {
    const jsize length = LengthForJava(bytes.size());
    const jbyteArray array = env->NewByteArray(length);
    if (array) env->SetByteArrayRegion(array, 0, length, reinterpret_cast<const jbyte*>(bytes.data()));
    return array;
}

std::u16string FromJavaText16(JNIEnv* env, jstring text) {
    if (!text) return {};
    std::u16string units(static_cast<size_t>(env->GetStringLength(text)), u'\0');
    env->GetStringRegion(text, 0, jsize(units.size()), reinterpret_cast<jchar*>(units.data()));
    return units;
}

std::string FromJavaText(JNIEnv* env, jstring text) {
    return ToUtf8(FromJavaText16(env, text));
}

std::string FromJavaBytes(JNIEnv* env, jbyteArray bytes) {
    if (!bytes) return {};
    std::string copy(static_cast<size_t>(env->GetArrayLength(bytes)), '\0');
    env->GetByteArrayRegion(bytes, 0, jsize(copy.size()), reinterpret_cast<jbyte*>(copy.data()));
    return copy;
}

// -------------------------------------------------------------------------------------------------------------- Frames

jclass FindJavaClass(JNIEnv* env, const char* name) {
    const jclass found = env->FindClass(name);
    if (!found) env->ExceptionClear();
    return found;
}

JavaFrame::JavaFrame(JNIEnv* env, JavaClassFinder* finder) : env_(env), finder_(finder) {
    if (!env) throw JavaError("There is no Java here");
    isOpen_ = env->PushLocalFrame(kUsualReferences) == JNI_OK;
    Check();
}

JavaFrame::~JavaFrame() {
    Pop(nullptr);
}

jobject JavaFrame::Pop(jobject result) {
    if (!isOpen_) return nullptr;
    isOpen_ = false;
    return env_->PopLocalFrame(result);
}

const char* JavaError::Words() const {
    constexpr std::string_view kClass = "com.korvane.skyloom.vrx.vrxpi.MException: ";
    return text_.c_str() + (text_.starts_with(kClass) ? kClass.size() : 0);
}

void JavaFrame::Throw() {
    thrown_ = env_->ExceptionOccurred();
    env_->ExceptionClear();
    throw JavaError(TextOfThrown(env_, thrown_), CodeOfThrown(env_, thrown_, finder_));
}

jobject JavaFrame::Require(jobject object) {
    if (!object) throw JavaError("An object is missing");
    return object;
}

jclass JavaFrame::Class(const char* name) {
    const jclass found = finder_(env_, name);
    if (!found) throw JavaError(std::string("There is no class ") + name);
    return found;
}

}  // namespace weft
