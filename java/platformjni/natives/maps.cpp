// Natives of MMap and MCard.

#include <vector>

#include "com_korvane_skyloom_vrx_vrxpi_MCard.h"
#include "com_korvane_skyloom_vrx_vrxpi_MMap.h"
#include "host/files.h"
#include "java/calls/shown_rules.h"
#include "java/platformjni/machine.h"
#include "java/platformjni/natives/map_events.h"
#include "java/platformjni/natives/native.h"
#include "java/platformjni/natives/owned_objects.h"

using namespace weft;
using namespace weft::binding;

namespace {

/// The Java object and the new map belong to each other until `unload`.
void Adopt(JNIEnv* env, jobject self, std::unique_ptr<CQpiMap> map) {
    map->SetJavaInstance(self);
    QjpiSetObject(env, self, map.get());
    OwnForJava(std::move(map));
}

/// `run` gives a result code.
template <class Run>
void RunForJava(JNIEnv* env, jobject self, Run run, const char* name = __builtin_FUNCTION()) {
    ListenerFailure failure(env);
    int code = QPI_SUCCESS;
    InNative(
        env,
        [&] {
            const ObjectInUse use(env, self);
            code = run(ObjectOf<CQpiMap>(env, self));
        },
        name);
    if (failure.Rethrow() || env->ExceptionCheck()) return;
    InNative(
        env,
        [&] {
            if (code < 0) Refuse(code);
        },
        name);
}

/// Calls a member that takes nothing.
template <auto kMember>
void CallOnMap(JNIEnv* env, jobject self, const char* name = __builtin_FUNCTION()) {
    OnObject<CQpiMap>(
        env, self, [](CQpiMap& map) { (map.*kMember)(); }, name);
}

/// Calls a member that any thread may use at any time, also while another one unloads the map.
template <auto kMember>
void SteerMap(JNIEnv* env, jobject self, const char* name = __builtin_FUNCTION()) {
    InNative(
        env,
        [&] {
            WithLiving(env, self, [](CQpiBase& object) {
                if (const int code = QpiCheckObjectValid(&object, QPI_KIND_MAP)) Refuse(code);
                (static_cast<CQpiMap&>(object).*kMember)();
            });
        },
        name);
}

void Succeed(int code) {
    if (code != QPI_SUCCESS) Refuse(code);
}

const unsigned char* BytesOf(const std::string& code) {
    return reinterpret_cast<const unsigned char*>(code.data());
}

}  // namespace

// ---------------------------------------------------------------------------------------------------------------- Maps

NATIVE(void, MMap__1init__Ljava_lang_String_2, jstring path) {
    InNative(env, [&] {
        if (!path) Refuse(QPI_NULL_ARGUMENT);
        const std::string file = FromJavaText(env, path);
        try {
            Adopt(env, self, std::make_unique<CQpiMap>(file.c_str()));
        } catch (const CQpiException& exception) {
            if (exception.GetRC() != QPI_MAP_LOAD_FAILED) throw;
            const std::error_code error = File(file, FileMode::Read).Error();
            const std::string reason = error ? ": " + error.message() : " is no compiled map that runs here";
            QjpiThrowJavaException(env, exception, std::string(exception.GetText()) + ": " + file + reason);
        }
    });
}

NATIVE(void, MMap__1init__Ljava_lang_String_2Ljava_lang_String_2_3B, jstring name, jstring fileName, jbyteArray image) {
    InNative(env, [&] {
        if (!image) Refuse(QPI_NULL_ARGUMENT);
        const std::string bytes = FromJavaBytes(env, image);
        Adopt(env, self,
              std::make_unique<CQpiMap>(JavaTextArgument(env, name), JavaTextArgument(env, fileName), bytes.data(),
                                        static_cast<unsigned>(bytes.size())));
    });
}

NATIVE(void, MMap_unload) {
    OnObject<CQpiMap>(env, self, [](CQpiMap& map) { EndForJava(map); });
}

/// With qpiMapRun a pause holds the maps that rules call, too.
NATIVE(void, MMap_run) {
    RunForJava(env, self, [](CQpiMap& map) { return qpiMapRun(&map); });
}

NATIVE(void, MMap_debug) {
    RunForJava(env, self, [](CQpiMap& map) {
        struct End {
            ~End() {
                _qjpiJNIMapDebugProcedure(&map, kDebuggerCloses, 0, 0, 0, 0, 0, 0, nullptr, nullptr);
                ShownRules::Forget(&map);
            }
            CQpiMap& map;
        } const end{map};
        map.Debug();
        return static_cast<int>(QPI_SUCCESS);
    });
}

NATIVE(void, MMap_abortRun) {
    SteerMap<&CQpiMap::Abort>(env, self);
}
NATIVE(void, MMap_pauseRun) {
    SteerMap<&CQpiMap::Pause>(env, self);
}
NATIVE(void, MMap_continueRun) {
    SteerMap<&CQpiMap::Continue>(env, self);
}
NATIVE(void, MMap_refresh) {
    CallOnMap<&CQpiMap::Refresh>(env, self);
}
NATIVE(void, MMap_removeAllBreakPoints) {
    CallOnMap<&CQpiMap::RemoveAllBreakPoints>(env, self);
}

STATIC_NATIVE(void, MMap_reloadFile, jstring path) {
    InNative(env, [&] { CQpiMap::Reload(JavaTextArgument(env, path)); });
}

STATIC_NATIVE(void, MMap_reloadMemory, jstring name, jstring fileName, jbyteArray image) {
    InNative(env, [&] {
        if (!image) Refuse(QPI_NULL_ARGUMENT);
        const std::string bytes = FromJavaBytes(env, image);
        CQpiMap::Reload(JavaTextArgument(env, name), JavaTextArgument(env, fileName), bytes.data(),
                        static_cast<unsigned>(bytes.size()));
    });
}

NATIVE(jobject, MMap_getInputCardObject, jint number) {
    return OnObject<CQpiMap>(env, self, [&](CQpiMap& map) { return PeerOf(env, map.GetInputCardObject(number)); });
}

NATIVE(jobject, MMap_getOutputCardObject, jint number) {
    return OnObject<CQpiMap>(env, self, [&](CQpiMap& map) { return PeerOf(env, map.GetOutputCardObject(number)); });
}

NATIVE(jint, MMap_getInputCardCount) {
    return OnObject<CQpiMap>(env, self, [](CQpiMap& map) { return map.GetInputCardCount(); });
}

NATIVE(jint, MMap_getOutputCardCount) {
    return OnObject<CQpiMap>(env, self, [](CQpiMap& map) { return map.GetOutputCardCount(); });
}

NATIVE(jboolean, MMap_reportStatus, jstring text) {
    return OnObject<CQpiMap>(
        env, self, [&](CQpiMap& map) -> jboolean { return map.ReportStatus(JavaTextArgument(env, text)) == 1; });
}

NATIVE(jstring, MMap_getAuditData) {
    return OnObject<CQpiMap>(env, self, [&](CQpiMap& map) -> jstring {
        std::vector<unsigned char> log(map.GetAuditDataLen());
        if (log.empty()) return nullptr;
        map.GetAuditData(log.data());
        return GiveText(env, AsText(log));
    });
}

NATIVE(void, MMap__1registerStatusCallback, jint events) {
    OnObject<CQpiMap>(env, self, [&](CQpiMap& map) { map.RegisterStatusMethod(_qjpiJNIMapStatusProcedure, events); });
}

STATIC_NATIVE(void, MMap_initializeAPI, jstring resourceFile) {
    InNative(env, [&] {
        Succeed(qpiInitAPI(JavaTextArgument(env, resourceFile)));
        QjpiInitialize(nullptr);
    });
}

STATIC_NATIVE(void, MMap_terminateAPI) {
    InNative(env, [] { Succeed(qpiTermAPI()); });
}

// ----------------------------------------------------------------------------------------------------------- Debugging

NATIVE(void, MMap__1registerDebugCallback) {
    OnObject<CQpiMap>(env, self, [](CQpiMap& map) { map.RegisterDebugMethod(_qjpiJNIMapDebugProcedure); });
}

NATIVE(void, MMap_setDebugOffSet, jint offset) {
    OnObject<CQpiMap>(env, self, [&](CQpiMap& map) { map.SetDebugOffSet(offset); });
}

NATIVE(void, MMap_setDebugMode, jint mode) {
    OnObject<CQpiMap>(env, self, [&](CQpiMap& map) { map.setDebugMode(mode); });
}

NATIVE(void, MMap_addBreakPoint, jstring mapName, jint i1, jint i2, jint i3, jint i4, jint i5, jint i6, jint i7,
       jint i8) {
    OnObject<CQpiMap>(env, self, [&](CQpiMap& map) {
        map.AddBreakPoint(JavaTextArgument(env, mapName), i1, i2, i3, i4, i5, i6, i7, i8);
    });
}

NATIVE(jint, MMap_GetStackPos, jlong end, jlong start) {
    return OnObject<CQpiMap>(env, self, [&](CQpiMap& map) {
        const std::optional<std::string> code = ShownRules::CodeAt(
            static_cast<uintptr_t>(start), static_cast<uintptr_t>(end) - static_cast<uintptr_t>(start), &map);
        return code ? CQpiMap::GetStackPos(BytesOf(*code) + code->size(), BytesOf(*code)) : -1;
    });
}

NATIVE(jint, MMap_ObjectIsBreakable, jlong place) {
    return OnObject<CQpiMap>(env, self, [&](CQpiMap& map) {
        const std::optional<std::string> code =
            ShownRules::CodeAt(static_cast<uintptr_t>(place), sizeof(uint16_t), &map);
        return code ? CQpiMap::ObjectIsBreakable(BytesOf(*code)) : -1;
    });
}

// --------------------------------------------------------------------------------------------------------------- Cards

NATIVE(jobject, MCard_getMap) {
    return OnObject<CQpiCard>(env, self, [&](CQpiCard& card) { return PeerOf(env, card.GetMap()); });
}

NATIVE(jobject, MCard_getAdapter) {
    return OnObject<CQpiCard>(env, self, [&](CQpiCard& card) -> jobject {
        try {
            return PeerOf(env, card.GetAdapter());
        } catch (const CQpiException& exception) {
            const char* why = nullptr;
            qpiPropertyGetText(&card, QPI_ERROR_MSG, 0, &why, nullptr);
            QjpiThrowJavaException(env, exception, TextView(why));
            return nullptr;
        }
    });
}

NATIVE(jint, MCard_getAdapterType) {
    return OnObject<CQpiCard>(env, self, [](CQpiCard& card) { return card.GetAdapterType(); });
}

NATIVE(void, MCard_overrideAdapter, jstring adapter, jint type) {
    OnObject<CQpiCard>(env, self, [&](CQpiCard& card) { card.OverrideAdapter(JavaTextArgument(env, adapter), type); });
}
