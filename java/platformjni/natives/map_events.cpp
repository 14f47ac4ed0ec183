#include "java/platformjni/natives/map_events.h"

#include <utility>

#include "java/calls/shown_rules.h"
#include "java/platformjni/machine.h"
#include "java/platformjni/platformjni.h"

#define VRXPI "Lcom/korvane/skyloom/vrx/vrxpi/"
#define TEXT "Ljava/lang/String;"

namespace weft::binding {
namespace {

thread_local ListenerFailure* waitingRun = nullptr;

/// Calls the listener in the map's field, if there is one. A run does not end because its listener fails.
template <class Call>
void TellListener(QPIOBJ* object, const char* field, const char* signature, Call call) {
    try {
        if (const int code = QpiCheckObjectValid(object, QPI_KIND_MAP)) Fail(code, "TellListener");
        const jobject map = object->GetJavaInstance();
        JavaFrame java(QjpiThreadJniEnv(), qjpiFindClass);
        const jobject listener = java.Get<jobject>(map, field, signature);
        if (!listener) return;
        try {
            call(java, map, listener);
        } catch (const JavaError& error) {
            if (!java.Thrown() || !ListenerFailure::Keep(java.Env(), java.Thrown())) throw;
        }
    } catch (const std::exception& error) {
        Trace().Printf("*ERR: Exception caught in a listener of the map: %s", error.what());
    }
}

}  // namespace

// ------------------------------------------------------------------------------------------------------------ Failures

ListenerFailure::ListenerFailure(JNIEnv* env) : env_(env), outer_(std::exchange(waitingRun, this)) {}

ListenerFailure::~ListenerFailure() {
    waitingRun = outer_;
    env_->DeleteGlobalRef(first_);
}

bool ListenerFailure::Rethrow() {
    if (!first_) return false;
    env_->ExceptionClear();
    return env_->Throw(first_) == JNI_OK;
}

bool ListenerFailure::Keep(JNIEnv* env, jthrowable thrown) {
    if (!waitingRun) return false;
    if (!waitingRun->first_) waitingRun->first_ = static_cast<jthrowable>(env->NewGlobalRef(thrown));
    return true;
}

// -------------------------------------------------------------------------------------------------------------- Events

void _qjpiJNIMapStatusProcedure(QPIOBJ* map, int event, int value1, int value2) {
    TellListener(map, "m_mapStatusCallback", VRXPI "MMapStatusCallback;",
                 [&](JavaFrame& java, jobject peer, jobject listener) {
                     java.Call(listener, "callback", "(" VRXPI "MMap;III)V", peer, event, value1, value2);
                 });
}

void _qjpiJNIMapDebugProcedure(QPIOBJ* map, int event, int i1, int i2, int i3, int i4, int, int i6, const char* text1,
                               const char* text2) {
    constexpr jint kNoInt = 0;
    constexpr jlong kNoLong = 0;
    const auto place = reinterpret_cast<jlong>(text2);
    if (event == QPI_DEBUG_RULE || event == QPI_DEBUG_BEGINS) ShownRules::Add(map, text2);
    TellListener(
        map, "m_mapDebugCallback", VRXPI "MMapDebugCallback;", [&](JavaFrame& java, jobject peer, jobject listener) {
            const auto tell = [&](const char* method, const char* signature, const auto&... values) {
                java.Call<bool>(listener, method, signature, peer, values...);
            };
            switch (event) {
                case QPI_DEBUG_VALUE:
                    return tell("StartDebugRule", "(" VRXPI "MMap;III" TEXT "I" TEXT ")Z", i1,
                                jint(TextView(text2).size()), i4, text1, i2, text2);
                case QPI_DEBUG_RULE:
                    return tell("StopDebugRule", "(" VRXPI "MMap;III" TEXT "IIJ)Z", i1, i2, i3, text1, i6, i4, place);
                case QPI_DEBUG_RESULT:
                    return tell("StartDebugFunction", "(" VRXPI "MMap;JIJI" TEXT "I" TEXT ")Z", kNoLong, i1, kNoLong,
                                kNoInt, text2, i4, text1);
                case QPI_DEBUG_CALL:
                    return tell("StopDebugFunction", "(" VRXPI "MMap;IJ" TEXT "J)Z", i1, kNoLong, text1, place);
                case QPI_DEBUG_BEGINS:
                    return tell("InitializeStack", "(" VRXPI "MMap;J)Z", place);
                case kDebuggerCloses:
                    return tell("closeDebugger", "(" VRXPI "MMap;)Z");
            }
        });
}

}  // namespace weft::binding
