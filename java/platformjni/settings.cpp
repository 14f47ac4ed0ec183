#include "java/platformjni/settings.h"

#include "host/files.h"
#include "host/process.h"
#include "java/platformjni/class_loaders.h"
#include "java/platformjni/errors.h"
#include "platform/api.h"

namespace weft::binding {
namespace {

constexpr size_t kLongestPath = 4096;
constexpr char kPathSeparator = ':';

std::vector<std::string> ReadList(const IniFile& ini, const char* section, const std::string& key) {
    constexpr int kMost = 128;
    std::vector<std::string> list;
    for (int i = 1; i <= kMost; ++i) {
        std::string value = ini.Get(section, key + std::to_string(i), "");
        if (!value.empty()) list.push_back(std::move(value));
    }
    return list;
}

/// "y" or "n"; `otherwise` when the key is missing.
std::string ReadLetter(const IniFile& ini, const char* section, const char* key, const std::string& otherwise) {
    const std::optional<std::string> value = ini.Get(section, key);
    if (!value) return otherwise;
    return EqualFolded(*value, "yes") ? "y" : "n";
}

bool IsOn(const IniFile& ini, const char* section) {
    return EqualFolded(ini.Get(section, "switch", ""), "On");
}

/// An empty element would be the current folder, whatever lies there.
void AddElements(std::string& path, std::string_view elements) {
    while (!elements.empty()) {
        const size_t end = std::min(elements.find(kPathSeparator), elements.size());
        if (end > 0 && !path.empty()) path += kPathSeparator;
        path += elements.substr(0, end);
        elements.remove_prefix(std::min(end + 1, elements.size()));
    }
}

}  // namespace

Settings::Settings(const IniFile& ini) {
    constexpr const char *kDebug = "JVM Debug Options", *kTrace = "JNI Layer Trace";
    jars = ReadList(ini, "External Jar Files", "jar");
    options = ReadList(ini, "JVM Options", "option");
    waitsForDebugger = IsOn(ini, kDebug);
    debugServer = ReadLetter(ini, kDebug, "server", debugServer);
    debugSuspend = ReadLetter(ini, kDebug, "suspend", debugSuspend);
    debugPort = ini.Get(kDebug, "port", debugPort);
    isTraced = IsOn(ini, kTrace);
    traceFile = ini.Get(kTrace, "file", "");
    if (ini.Get(kTrace, "level")) traceLevel = static_cast<int>(ini.GetNumber(kTrace, "level", 0));
}

std::string QjpiGetInstallDir() {
    char folder[kLongestPath];
    if (qpiGetHomeDir(folder, sizeof folder) != QPI_SUCCESS) Fail(kNoHomeFolder, "QjpiGetInstallDir");
    return folder;
}

Settings ReadSettings() {
    char path[kLongestPath] = "";
    const bool isKnown = qpiGetVRXINI(path, sizeof path) == QPI_SUCCESS && *path;
    const std::optional<IniFile> ini = IniFile::Load(isKnown ? path : QjpiGetInstallDir() + "vrx.ini");
    return ini ? Settings(*ini) : Settings();
}

std::string QjpiGetClassPath(const Settings& settings, std::string_view extra) {
    constexpr std::string_view kEnding = "jar";
    std::string path;
    if (!UsesStudioLoader()) AddElements(path, GetVariable("CLASSPATH").value_or(""));
    const std::string home = QjpiGetInstallDir();
    for (const std::string& name : ListFolder(home).value_or(std::vector<std::string>()))
        if (name.size() >= kEnding.size() && EqualFolded(std::string_view(name).substr(name.size() - 3), kEnding))
            AddElements(path, home + name);
    for (const std::string& jar : settings.jars) AddElements(path, jar);
    AddElements(path, extra);
    return path;
}

}  // namespace weft::binding
