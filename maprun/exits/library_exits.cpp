// Entries of libraries that rules name. A library stays loaded once it was used, as it may keep threads and state.

#include <map>
#include <mutex>

#include "host/immortal.h"
#include "host/libraries.h"
#include "host/paths.h"
#include "host/process.h"
#include "maprun/exits/outside_call.h"

namespace weft::maprun {
namespace {

using ExitEntry = void(EXITPARAM*);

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

/// A name without a folder is looked for beside the system's libraries, beside the map, then where the machine keeps
/// its libraries.
bool CallExitEntry(OutsideCall& call) {
    const bool isBare = SplitPath(std::string_view(call.command)).folder.empty();
    ExitEntry* entry = nullptr;
    if (isBare) entry = FindEntry(JoinPath(".", call.command), call.name);
    if (isBare && !entry) entry = FindEntry(JoinPath(call.map.folder, call.command), call.name);
    return CallEntry(call, entry ? entry : FindEntry(call.command, call.name));
}

bool CallLibraryFunction(OutsideCall& call) {
    return CallEntry(call, FindEntry(JoinPath(FunctionLibraryFolder(), call.command), call.name));
}

bool CallJavaExit(OutsideCall& call) {
    return CallEntry(call, FindEntry("platformjni", "JExit"));
}

}  // namespace weft::maprun
