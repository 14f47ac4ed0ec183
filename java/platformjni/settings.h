// What the system's INI file tells the binding:
//
//     [External Jar Files]        [JVM Options]        [JVM Debug Options]      [JNI Layer Trace]
//     jar1=/opt/lib/orders.jar    option1=-Xmx512m     switch=On                switch=On
//                                                      port=8000                file=/tmp/java.log
//
// Jars and options have the numbers 1 to 128, with or without gaps. A machine started by someone else gets no options.
#pragma once

#include <string>
#include <vector>

#include "host/settings.h"

namespace weft::binding {

struct Settings {
    Settings() = default;
    explicit Settings(const IniFile& ini);

    std::vector<std::string> jars, options;
    bool waitsForDebugger = false;   ///< one may connect to the port
    std::string debugServer = "y";   ///< the machine is the server of the two
    std::string debugSuspend = "n";  ///< nothing runs before the debugger is there
    std::string debugPort = "8000";
    bool isTraced = false;
    std::string traceFile;
    int traceLevel = 30;
};

/// With a separator at its end.
std::string QjpiGetInstallDir();
Settings ReadSettings();
/// Elements of the variable CLASSPATH, jar files of the home folder, those of the settings, then the extra ones.
std::string QjpiGetClassPath(const Settings& settings, std::string_view extra);

}  // namespace weft::binding
