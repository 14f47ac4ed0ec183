// Entries of libraries that rules name. A library stays loaded once it was used, as it may keep threads and state.

#include <map>
#include <mutex>

#include "host/immortal.h"
#include "host/libraries.h"
#include "host/paths.h"
#include "host/process.h"
#include "java/calls/java_machine.h"
#include "maprun/adapters/adapter_api.h"
#include "maprun/exits/outside_call.h"

namespace weft::maprun {
namespace {

class LoadedLibraries {
  public:
    /// Null when there is no such library or entry; the next call looks again.
    ExitEntry* Find(const std::string& path, const std::string& entry) {
        const std::lock_guard guard(lock_);
        Library& library = libraries_[path];
        if (!library) library = Library(path);
        return library.Find<ExitEntry>(entry);
    }

  private:
    std::mutex lock_;
    std::map<std::string, Library> libraries_;
};

ExitEntry* FindEntry(const std::string& path, const std::string& entry) {
    static Immortal<LoadedLibraries> libraries;
    return libraries->Find(path, entry);
}

bool CallEntry(OutsideCall& call, ExitEntry* entry) {
    if (!entry) return NotFound(call);
    call.parameters.dwMapInstance = call.map.sequence;
    entry(&call.parameters);
    return true;
}

}  // namespace

ExitEntry* FindExitEntry(const MapRun& map, const std::string& library, const std::string& name) {
    const bool isBare = SplitPath(std::string_view(library)).folder.empty();
    ExitEntry* entry = nullptr;
    if (isBare) entry = FindEntry(JoinPath(".", library), name);
    if (isBare && !entry) entry = FindEntry(JoinPath(map.folder, library), name);
    return entry ? entry : FindEntry(library, name);
}

bool CallExitEntry(OutsideCall& call) {
    return CallEntry(call, FindExitEntry(call.map, call.command, call.name));
}

bool CallLibraryFunction(OutsideCall& call) {
    return CallEntry(call, FindEntry(JoinPath(FunctionLibraryFolder(), call.command), call.name));
}

/// The thread stays known to Java until it ends; to enter and leave with every call would cost some 80 µs each.
bool CallJavaExit(OutsideCall& call) {
    // They say where its classes are.
    const std::string& settings = call.run.resourceSettings;
    const AdapterApi* const api = settings.empty() ? nullptr : FindAdapterApi();
    if (api) api->qpiSetVRXINI(settings.c_str());
    EnterJava();
    return CallEntry(call, FindEntry("platformjni", "JExit"));
}

}  // namespace weft::maprun
