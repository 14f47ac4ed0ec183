// Natives of MTrace, MEncoder and MJniUtils.

#include "com_korvane_skyloom_vrx_vrxpi_MEncoder.h"
#include "com_korvane_skyloom_vrx_vrxpi_MTrace.h"
#include "com_korvane_skyloom_vrx_vrxpi_tools_MJniUtils.h"
#include "java/platformjni/natives/native.h"
#include "java/platformjni/natives/owned_objects.h"
#include "java/platformjni/settings.h"

using namespace weft;
using namespace weft::binding;

namespace {

void Adopt(JNIEnv* env, jobject self, std::unique_ptr<CQpiTrace> trace) {
    trace->SetJavaInstance(self);
    QjpiSetObject(env, self, trace.get());
    OwnForJava(std::move(trace));
}

}  // namespace

// -------------------------------------------------------------------------------------------------------------- Traces

NATIVE(void, MTrace__1init__) {
    InNative(env, [&] { Adopt(env, self, std::make_unique<CQpiTrace>()); });
}

NATIVE(void, MTrace__1init__Ljava_lang_String_2II, jstring name, jint mode, jint level) {
    InNative(env, [&] { Adopt(env, self, std::make_unique<CQpiTrace>(JavaTextArgument(env, name), mode, level)); });
}

NATIVE(void, MTrace__1fini) {
    OnObject<CQpiTrace>(env, self, [&](CQpiTrace& trace) {
        EndForJava(trace);
        QjpiSetObject(env, self, nullptr);
    });
}

NATIVE(jboolean, MTrace_open, jstring name, jint mode, jint level) {
    return OnObject<CQpiTrace>(env, self, [&](CQpiTrace& trace) -> jboolean {
        return trace.Open(JavaTextArgument(env, name), mode, level) != 0;
    });
}

NATIVE(void, MTrace_close) {
    OnObject<CQpiTrace>(env, self, [](CQpiTrace& trace) { trace.Close(); });
}

NATIVE(jboolean, MTrace_checkLevel, jint level) {
    return OnObject<CQpiTrace>(env, self, [&](CQpiTrace& trace) -> jboolean { return trace.CheckLevel(level) != 0; });
}

NATIVE(void, MTrace_entry, jstring function) {
    OnObject<CQpiTrace>(env, self, [&](CQpiTrace& trace) { trace.Entry(FromJavaText(env, function).c_str()); });
}

NATIVE(void, MTrace_exit, jstring function, jint result) {
    OnObject<CQpiTrace>(env, self, [&](CQpiTrace& trace) { trace.Exit(FromJavaText(env, function).c_str(), result); });
}

NATIVE(void, MTrace_println__ILjava_lang_String_2, jint level, jstring text) {
    OnObject<CQpiTrace>(env, self, [&](CQpiTrace& trace) {
        trace.Printf(static_cast<int>(level), "%s", FromJavaText(env, text).c_str());
    });
}

NATIVE(void, MTrace_println__Ljava_lang_String_2, jstring text) {
    OnObject<CQpiTrace>(env, self, [&](CQpiTrace& trace) { trace.Printf("%s", FromJavaText(env, text).c_str()); });
}

NATIVE(void, MTrace_writeBin__I_3B, jint level, jbyteArray data) {
    OnObject<CQpiTrace>(env, self, [&](CQpiTrace& trace) {
        const std::string bytes = FromJavaBytes(env, data);
        trace.WriteBin(level, bytes.data(), static_cast<unsigned>(bytes.size()));
    });
}

NATIVE(void, MTrace_writeBin___3B, jbyteArray data) {
    OnObject<CQpiTrace>(env, self, [&](CQpiTrace& trace) {
        const std::string bytes = FromJavaBytes(env, data);
        trace.WriteBin(bytes.data(), static_cast<unsigned>(bytes.size()));
    });
}

// ------------------------------------------------------------------------------------------------------------ Encoders

STATIC_NATIVE(jbyteArray, MEncoder_execute, jstring encoder, jbyteArray data, jint offset, jint length,
              jstring parameters) {
    return InNative(env, [&] {
        const std::string name = FromJavaText(env, encoder), bytes = FromJavaBytes(env, data);
        RequireRange(bytes.size(), offset, length);
        struct Answer {
            explicit Answer(const std::string& e) : encoder(e) {}
            ~Answer() {
                if (data) qpiEncoderFreeData(encoder.c_str(), data);
            }
            const std::string& encoder;
            void* data = nullptr;
            int length = 0;
        } answer(name);
        const int code = qpiEncoderExecute(name.c_str(), bytes.data() + offset, length,
                                           JavaTextArgument(env, parameters), &answer.data, &answer.length);
        if (code != QPI_SUCCESS) Refuse(code);
        return GiveBytes(env, {static_cast<const char*>(answer.data), static_cast<size_t>(answer.length)});
    });
}

STATIC_NATIVE(jstring, MEncoder_errorLookup, jstring encoder, jint code) {
    return InNative(env, [&] {
        char text[1024] = "";
        unsigned size = sizeof text;
        qpiEncoderErrorLookup(JavaTextArgument(env, encoder), code, text, &size);
        return GiveText(env, text);
    });
}

// ---------------------------------------------------------------------------------------------------------- The system

STATIC_NATIVE(jstring, tools_MJniUtils_getInstallDir) {
    return InNative(env, [&] { return GiveText(env, QjpiGetInstallDir()); });
}
