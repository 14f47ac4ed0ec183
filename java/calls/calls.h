// Calls from C++ into Java, and texts on their way between the two.
//
//     JavaFrame java(env);
//     jobject list = java.New(java.Class("java/util/ArrayList"), "()V");
//     java.Call<bool>(list, "add", "(Ljava/lang/Object;)Z", java.ToJava("first"));
//     std::string shown = java.Call<std::string>(list, "toString", "()Ljava/lang/String;");
//
// Whatever Java throws, or a class or member that is missing, arrives as a JavaError; nothing is left pending, so that
// the next call may follow at once. References that are made meanwhile end with the frame, whatever thread this is.
// Values of a call must be of the types that its signature tells: jint, jlong, bool, jbyte, texts, references.
//
// Texts are UTF-8 or UTF-16 here and whole characters in Java; JNI's own narrow texts are neither, and not used.
#pragma once

#include <jni.h>

#include <exception>
#include <string>
#include <string_view>
#include <type_traits>

namespace weft {

// ----------------------------------------------------------------------------------------------------- Texts and bytes

/// A new reference; null when Java has no memory, with its error pending.
jstring ToJavaText(JNIEnv* env, std::string_view text);
jstring ToJavaText(JNIEnv* env, std::u16string_view text);
jbyteArray ToJavaBytes(JNIEnv* env, std::string_view bytes);
/// Empty for null.
std::string FromJavaText(JNIEnv* env, jstring text);
std::u16string FromJavaText16(JNIEnv* env, jstring text);
std::string FromJavaBytes(JNIEnv* env, jbyteArray bytes);

/// The text of a C function's argument: null when it is null in Java.
class JavaTextArgument {
  public:
    JavaTextArgument(JNIEnv* env, jstring text) : text_(FromJavaText(env, text)), isNull_(!text) {}
    operator const char*() const { return isNull_ ? nullptr : text_.c_str(); }

  private:
    std::string text_;
    bool isNull_;
};

// --------------------------------------------------------------------------------------------------------------- Calls

/// What Java threw, as its toString tells it.
class JavaError : public std::exception {
  public:
    static constexpr int kFailed = -305;

    explicit JavaError(std::string text, int code = kFailed) : text_(std::move(text)), code_(code) {}
    const char* what() const noexcept override { return text_.c_str(); }
    /// For people: without the name of the class when that is MException, which whoever has words for them throws.
    const char* Words() const;
    /// That of an MException, kFailed for all others.
    int Code() const { return code_; }

  private:
    std::string text_;
    int code_;
};

/// Gives the class, or null with nothing pending. The names have slashes: java/lang/String.
using JavaClassFinder = jclass(JNIEnv* env, const char* name);
jclass FindJavaClass(JNIEnv* env, const char* name);

/// The JNI functions of each type of value.
template <class Type>
struct JavaValue;

class JavaFrame {
  public:
    /// Throws when `env` is null: there is no Java here.
    explicit JavaFrame(JNIEnv* env, JavaClassFinder* finder = FindJavaClass);
    JavaFrame(const JavaFrame&) = delete;
    ~JavaFrame();

    JNIEnv* Env() const { return env_; }
    /// Ends the frame and gives the reference to the one around it.
    template <class Reference>
    Reference Leave(Reference reference) {
        return static_cast<Reference>(Pop(reference));
    }

    jclass Class(const char* name);
    /// Valid as long as the object's class is loaded.
    jmethodID Method(jobject object, const char* name, const char* signature) {
        return Checked(env_->GetMethodID(env_->GetObjectClass(Require(object)), name, signature));
    }
    template <class... Values>
    jobject New(jclass type, const char* signature, const Values&... values);

    /// Result: void, bool, jint, jlong, std::string, jobject or one of its kinds.
    template <class Result = void, class... Values>
    Result Call(jobject object, const char* method, const char* signature, const Values&... values);
    /// For methods that are called very often.
    template <class Result = void, class... Values>
    Result Call(jobject object, jmethodID method, const Values&... values);
    template <class Result = void, class... Values>
    Result CallStatic(jclass type, const char* method, const char* signature, const Values&... values);

    template <class Result>
    Result Get(jobject object, const char* field, const char* signature);
    template <class Value>
    void Set(jobject object, const char* field, const char* signature, const Value& value);

    jstring ToJava(std::string_view text) { return Checked(ToJavaText(env_, text)); }
    jstring ToJava(std::u16string_view text) { return Checked(ToJavaText(env_, text)); }
    jbyteArray BytesToJava(std::string_view bytes) { return Checked(ToJavaBytes(env_, bytes)); }

    /// What the last JavaError of this frame was made of; null when Java threw nothing.
    jthrowable Thrown() const { return thrown_; }
    /// Throws what is pending, as a JavaError.
    void Check() {
        if (env_->ExceptionCheck()) Throw();
    }
    template <class Value>
    Value Checked(Value value) {
        Check();
        return value;
    }

  private:
    [[noreturn]] void Throw();
    jobject Pop(jobject result);
    jobject Require(jobject object);

    // A call's values as JNI takes them.
    jvalue Pack(bool value) { return {.z = value}; }
    jvalue Pack(jbyte value) { return {.b = value}; }
    jvalue Pack(jint value) { return {.i = value}; }
    jvalue Pack(jlong value) { return {.j = value}; }
    jvalue Pack(jobject value) { return {.l = value}; }
    jvalue Pack(std::nullptr_t) { return {.l = nullptr}; }
    jvalue Pack(std::string_view text) { return {.l = ToJava(text)}; }
    jvalue Pack(const char* text) { return {.l = text ? ToJava(std::string_view(text)) : nullptr}; }
    jvalue Pack(const std::string& text) { return {.l = ToJava(std::string_view(text))}; }
    jvalue Pack(const std::u16string& text) { return {.l = ToJava(std::u16string_view(text))}; }

    template <class Result, class Invoke>
    Result Run(Invoke invoke);

    JNIEnv* env_;
    JavaClassFinder* finder_;
    jthrowable thrown_ = nullptr;
    bool isOpen_ = false;
};

// ----------------------------------------------------------------------------------------------------------- Templates

#define WEFT_JAVA_VALUE(Type, Name)                                         \
    template <>                                                             \
    struct JavaValue<Type> {                                                \
        static constexpr auto kCall = &JNIEnv::Call##Name##MethodA;         \
        static constexpr auto kStatic = &JNIEnv::CallStatic##Name##MethodA; \
        static constexpr auto kGet = &JNIEnv::Get##Name##Field;             \
        static constexpr auto kSet = &JNIEnv::Set##Name##Field;             \
    };
WEFT_JAVA_VALUE(bool, Boolean)
WEFT_JAVA_VALUE(jbyte, Byte)
WEFT_JAVA_VALUE(jshort, Short)
WEFT_JAVA_VALUE(jint, Int)
WEFT_JAVA_VALUE(jlong, Long)
WEFT_JAVA_VALUE(jobject, Object)
#undef WEFT_JAVA_VALUE
template <>
struct JavaValue<void> {
    static constexpr auto kCall = &JNIEnv::CallVoidMethodA;
    static constexpr auto kStatic = &JNIEnv::CallStaticVoidMethodA;
};
/// Texts and the other kinds of references travel as objects.
template <class Type>
struct JavaValue : JavaValue<jobject> {};

template <class Result, class Invoke>
Result JavaFrame::Run(Invoke invoke) {
    if constexpr (std::is_void_v<Result>) {
        invoke();
        Check();
    } else if constexpr (std::is_same_v<Result, std::string>) {
        return FromJavaText(env_, static_cast<jstring>(Checked(invoke())));
    } else {
        return static_cast<Result>(Checked(invoke()));
    }
}

template <class... Values>
jobject JavaFrame::New(jclass type, const char* signature, const Values&... values) {
    const jmethodID constructor = Checked(env_->GetMethodID(type, "<init>", signature));
    const jvalue packed[] = {Pack(values)..., jvalue{}};
    return Checked(env_->NewObjectA(type, constructor, packed));
}

template <class Result, class... Values>
Result JavaFrame::Call(jobject object, const char* method, const char* signature, const Values&... values) {
    return Call<Result>(object, Method(object, method, signature), values...);
}

template <class Result, class... Values>
Result JavaFrame::Call(jobject object, jmethodID method, const Values&... values) {
    const jvalue packed[] = {Pack(values)..., jvalue{}};
    return Run<Result>([&] { return (env_->*JavaValue<Result>::kCall)(object, method, packed); });
}

template <class Result, class... Values>
Result JavaFrame::CallStatic(jclass type, const char* method, const char* signature, const Values&... values) {
    const jmethodID id = Checked(env_->GetStaticMethodID(type, method, signature));
    const jvalue packed[] = {Pack(values)..., jvalue{}};
    return Run<Result>([&] { return (env_->*JavaValue<Result>::kStatic)(type, id, packed); });
}

template <class Result>
Result JavaFrame::Get(jobject object, const char* field, const char* signature) {
    const jfieldID id = Checked(env_->GetFieldID(env_->GetObjectClass(Require(object)), field, signature));
    return Run<Result>([&] { return (env_->*JavaValue<Result>::kGet)(object, id); });
}

template <class Value>
void JavaFrame::Set(jobject object, const char* field, const char* signature, const Value& value) {
    const jfieldID id = Checked(env_->GetFieldID(env_->GetObjectClass(Require(object)), field, signature));
    if constexpr (std::is_arithmetic_v<Value>) {
        (env_->*JavaValue<Value>::kSet)(object, id, value);
    } else {
        env_->SetObjectField(object, id, Pack(value).l);
    }
}

}  // namespace weft
