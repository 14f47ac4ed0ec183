#include "platform/api.h"

#include <cstdio>
#include <mutex>
#include <string>

#include "host/immortal.h"
#include "host/process.h"
#include "host/product.h"
#include "host/settings.h"
#include "host/texts.h"
#include "platform/base/entry.h"
#include "platform/maps/mapped_values.h"
#include "platform/maps/outer_libraries.h"
#include "platform/maps/pause.h"

using namespace weft;
using namespace weft::platform;

// ------------------------------------------------------------------------------------------ When the library is loaded

namespace {

/// The 32-bit programs' home folder takes the place of the general one.
bool TakeHomeFolder() {
    constexpr const char *kGeneral = "VRX_HOME_DIR", *kOwn = "VRX_HOME_DIR_32";
    const std::optional<std::string> folder = GetVariable(kOwn);
    if (!folder) return false;
    SetVariable(kGeneral, folder);
    if (GetVariable("VRX_DEBUG_HOME_DIR"))
        std::fputs(FormatTemplate("looking for %s\nOn 32 version\nSET CMD:\n>%s=%s<\nwhen I get it:\n>%s<", kOwn,
                                  kGeneral, *folder, GetVariable(kGeneral).value_or("NONE"))
                       .c_str(),
                   stderr);
    return true;
}
[[maybe_unused]] const bool hasOwnHome = TakeHomeFolder();

}  // namespace

// ------------------------------------------------------------------------------------------------------------- Clients

int qpiInitAPI(const char* resourceNames) {
    return Enter(__func__, [&] {
        const RunLibrary& run = TheRunLibrary();
        if (run.InitPAPI(resourceNames) != 0) {
            run.ExitPAPI();
            Refuse(QPI_FUNCTION_FAILED);
        }
        ++ClientCount();
    });
}

int qpiTermAPI(void) {
    return Enter(__func__, [] {
        int clients = ClientCount();
        while (clients > 0 && !ClientCount().compare_exchange_weak(clients, clients - 1)) {
        }
        if (clients == 1) LetResourcesGo();
        if (clients > 0) TheRunLibrary().ExitPAPI();
    });
}

int qpiRefreshResourceNames(const char* resourceNames) {
    return Enter(__func__, [&] {
        if (TheRunLibrary().RefreshResourceNames(resourceNames) != 0) Refuse(QPI_FUNCTION_FAILED);
    });
}

int qpiSetTimeFunction(void) {
    return QPI_SUCCESS;
}

// --------------------------------------------------------------------------------------------------------------- Paths

namespace {

struct IniPath {
    std::mutex lock;
    std::string path;
};
IniPath& TheIniPath() {
    static Immortal<IniPath> path;
    return *path;
}

void CopyWhole(char* buffer, unsigned size, const std::string& text) {
    if (text.size() >= size) Refuse(QPI_DATA_CUT);
    CopyText(buffer, size, text);
}

}  // namespace

int qpiGetHomeDir(char* buffer, unsigned size) {
    return Enter(__func__, [&] {
        Require(size ? buffer : nullptr);
        const std::string key = std::string("SOFTWARE/Korvane/") + kProductName + "/" + kProductVersion;
        std::optional<std::string> folder = GetSetting(key, "VRXHOME");
        if (!folder) folder = GetSetting(key, "VRXHOME_INTL");
        if (!folder) folder = HomeFolder();
        CopyWhole(buffer, size, *folder + SeparatorOf(*folder));
    });
}

int qpiGetVRXINI(char* buffer, unsigned size) {
    return Enter(__func__, [&] {
        Require(buffer);
        const std::lock_guard guard(TheIniPath().lock);
        if (TheIniPath().path.empty()) Refuse(QPI_NO_SUCH_ITEM);
        CopyWhole(buffer, size, TheIniPath().path);
    });
}

int qpiSetVRXINI(const char* path) {
    constexpr size_t kLongestPath = 4096;
    return Enter(__func__, [&] {
        const std::string_view text = TextView(path);
        if (text.empty()) Refuse(QPI_NO_SUCH_ITEM);
        if (text.size() > kLongestPath) Refuse(QPI_DATA_CUT);
        const std::lock_guard guard(TheIniPath().lock);
        TheIniPath().path = text;
    });
}
