// Tells the process where the system is installed, as the settings know it. Java programs load this library before the
// others; native code and programs that they start find VRXHOME in the environment then.

#include <exception>
#include <optional>
#include <string>
#include <type_traits>

#include "com_korvane_skyloam_vrx_ui_studiolink_RegUtil.h"
#include "host/process.h"
#include "host/product.h"
#include "host/settings.h"
#include "java/calls/calls.h"

using namespace weft;

#define NATIVE(name) Java_com_korvane_skyloam_vrx_ui_studiolink_RegUtil_##name

namespace {

std::string ProductKey() {
    return std::string("SOFTWARE/Korvane/") + kProductName + "/" + kProductVersion;
}

std::optional<std::string> InstallFolder() {
    return GetSetting(ProductKey(), "VRXHOME");
}

template <class Body>
std::invoke_result_t<Body> Quietly(Body body) {
    try {
        return body();
    } catch (const std::exception&) {
        return {};
    }
}

/// An environment that has a home already, or no PATH, stays as it is.
[[maybe_unused]] const bool isPrepared = Quietly([] {
    const std::optional<std::string> folder = InstallFolder(), path = GetVariable("PATH");
    if (!folder || !path || GetVariable("VRXHOME")) return false;
    SetVariable("PATH", path->empty() ? *folder : *folder + ":" + *path);
    SetVariable("VRXHOME", folder);
    return true;
});

}  // namespace

/// Empty when the settings do not know it.
jstring NATIVE(getInstallDirectory)(JNIEnv* env, jclass) {
    return Quietly([&] { return ToJavaText(env, InstallFolder().value_or("")); });
}

jboolean NATIVE(getSDKInstallStatus)(JNIEnv*, jclass) {
    return Quietly([] { return HasSettings(ProductKey() + "/Weftmaker SDK"); });
}
