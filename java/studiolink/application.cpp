// Natives of Applicationdb: what the studio's own windows ask for.

#include <array>
#include <string>

#include "com_korvane_skyloom_vrx_application_Applicationdb.h"
#include "host/blocks.h"
#include "host/immortal.h"
#include "host/libraries.h"
#include "host/settings.h"
#include "java/platformjni/platformjni.h"
#include "java/studiolink/native.h"
#include "maprun/maprun.h"

using namespace weft;
using namespace weft::studio;

#define NATIVE(name) Java_com_korvane_skyloom_vrx_application_Applicationdb_##name

namespace {

/// The library with the wizards is not part of the system.
void ShowWizard(const char* entry) {
    WithoutLock([&] {
        const Library wizards("treesync");
        if (auto* const show = wizards.Find<void()>(entry)) show();
    });
}

/// It hears of all maps once it is loaded, and most studios do not need that.
const Library& JavaBinding() {
    static Immortal<Library> library("platformjni");
    return *library;
}

}  // namespace

jstring NATIVE(ConvertTree)(JNIEnv*, jclass) {
    ShowWizard("ShowConvertWizard");
    return nullptr;
}

jstring NATIVE(SynchronizeTree)(JNIEnv*, jclass) {
    ShowWizard("ShowAlignWizard");
    return nullptr;
}

jint NATIVE(IsDoNetFrameWorkInstalled)(JNIEnv*, jclass) {
    return WithoutLock([]() -> jint {
        return GetSetting("Software/Microsoft/.NETFramework/Policy/v1.0", "3705") ||
               GetSetting("Software/Microsoft/NET Framework Setup/NDP/v1.1.4322", "Install") == "1";
    });
}

jint NATIVE(IsKeyDown)(JNIEnv*, jclass, jint) {
    return 0;
}

jboolean NATIVE(enableEclipseClassLoader)(JNIEnv* env, jclass) {
    WithoutLock([&] {
        using Function = decltype(qjpiEnableEclipseClassLoader);
        if (auto* const enable = JavaBinding().Find<Function>("qjpiEnableEclipseClassLoader")) enable(env);
    });
    return true;
}

jstring NATIVE(GetVRXINIClassPath)(JNIEnv* env, jclass) {
    return WithoutLock([&]() -> jstring {
        auto* const getPath = JavaBinding().Find<decltype(qjpiGetINIClassPath)>("qjpiGetINIClassPath");
        const Block path = Block::Adopt(getPath ? getPath() : nullptr);
        return path ? ToJavaText(env, std::string_view(path.As<char>())) : nullptr;
    });
}

jstring NATIVE(GetStatusString)(JNIEnv* env, jclass, jint code) {
    return WithoutLock([&] {
        std::array<char, 260> text;
        MapReturnText(code, text.data(), text.size());
        return ToJavaText(env, std::string_view(text.data()));
    });
}
