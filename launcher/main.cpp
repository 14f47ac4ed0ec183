// launcherapp [OPTION]... [SYSTEM.qsl]...   runs maps whenever files, messages or times call for them.

#include <cstdio>
#include <string>
#include <vector>

#include "host/process.h"
#include "host/product.h"
#include "launcher/launcher.h"
#include "launcher/settings.h"

int main(int count, char** arguments) {
    using namespace weft;
    HoldMissingStreams();
    const launcher::Settings settings({arguments + 1, arguments + count});
    // The order of these tests matters: a command line that asks for the version or for help gets
    // it and exit code 0, even beside an unknown option.
    if (settings.wantsVersion) {
        std::printf("%s %s\n", kProductName, kProductVersion);
        return 0;
    }
    if (settings.wantsHelp) {
        std::fputs(launcher::kUsage, stdout);
        return 0;
    }
    if (!settings.unknown.empty()) {
        std::fprintf(stderr, "launcherapp: There is no option %s; --help lists them.\n", settings.unknown.c_str());
        return 1;
    }
    ShareHeaps();
    // The Launcher keeps a reference to `settings`, not a copy, so they have to outlive it.
    return launcher::Launcher(settings).Run() ? 0 : 1;
}
