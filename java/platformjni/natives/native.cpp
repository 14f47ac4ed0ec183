#include "java/platformjni/natives/native.h"

#include "java/platformjni/platformjni.h"

namespace weft::binding {
namespace {

void ThrowPlain(JNIEnv* env, const char* text) {
    const jclass type = FindJavaClass(env, "java/lang/Exception");
    if (type) env->ThrowNew(type, text);
}

}  // namespace

void QjpiThrowJavaException(JNIEnv* env, const CQpiException& exception, std::string_view why) {
    QjpiTraceException(Trace(), exception);
    constexpr const char* kClass = "com/korvane/skyloom/vrx/vrxpi/MException";
    const std::string message = std::string(why.empty() ? exception.GetText() : why) +
                                " - Native function: " + std::string(TextView(exception.GetFunc()));
    try {
        JavaFrame java(env, qjpiFindClass);
        const jobject thrown = java.New(java.Class(kClass), "(Ljava/lang/String;I)V", message, jint(exception.GetRC()));
        env->Throw(static_cast<jthrowable>(thrown));
    } catch (const std::exception& error) {
        Trace().Printf("*ERR: Failed to throw %s: %s", kClass, error.what());
        ThrowPlain(env, exception.GetText());
    }
}

void QjpiThrowUnknownJavaException(JNIEnv* env) {
    ThrowPlain(env, "Unknown exception in QPI");
}

}  // namespace weft::binding
