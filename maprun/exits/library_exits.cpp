// Entries of libraries that rules name. A library stays loaded once it was used, as it may keep threads and state.

#include <exception>
#include <map>
#include <mutex>
#include <utility>

#include "formats/opcodes.h"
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
    /// When there is no such library or entry, the next call looks again.
    FoundEntry Find(const std::string& path, const std::string& entry) {
        const std::lock_guard guard(lock_);
        Library& library = libraries_[path];
        if (!library) library = Library(path);
        if (!library) return {nullptr, library.Error(), library.IsMissing()};
        ExitEntry* const found = library.Find<ExitEntry>(entry);
        if (found) return {found};
        return {nullptr, std::string(SplitPath(std::string_view(path)).Name()) + " has no function " + entry};
    }

    /// Tells the ValueKind of what a function of the library gives. Null when the library does not.
    using GetReturnType = int32_t(const char* function);
    GetReturnType* FindReturnTypes(const std::string& path) {
        const std::lock_guard guard(lock_);
        return libraries_[path].Find<GetReturnType>("GetReturnType");
    }

  private:
    std::mutex lock_;
    std::map<std::string, Library> libraries_;
};

LoadedLibraries& TheLibraries() {
    static Immortal<LoadedLibraries> libraries;
    return *libraries;
}

FoundEntry FindEntry(const std::string& path, const std::string& entry) {
    return TheLibraries().Find(path, entry);
}

bool CallEntry(OutsideCall& call, FoundEntry found) {
    if (!found.entry) return NotFound(call, std::move(found.reason));
    call.parameters.dwMapInstance = static_cast<uintptr_t>(call.map.instance);
    try {
        found.entry(&call.parameters);
        return true;
    } catch (const std::exception& thrown) {
        Tell(call.parameters, -1, thrown.what());
        return false;
    }
}

}  // namespace

FoundEntry FindExitEntry(const MapRun& map, const std::string& library, const std::string& name) {
    if (!SplitPath(std::string_view(library)).folder.empty()) return FindEntry(library, name);
    FoundEntry answer{nullptr, "no library " + library + " in " + map.folder + " or beside the system's own", true};
    for (const std::string& place : {JoinPath(".", library), JoinPath(map.folder, library), library}) {
        FoundEntry found = FindEntry(place, name);
        if (found.entry) return found;
        if (answer.isMissing && !found.isMissing) answer = std::move(found);
    }
    return answer;
}

bool CallExitEntry(OutsideCall& call) {
    if (!call.reason.empty()) return NotFound(call, call.reason);
    return CallEntry(call, FindExitEntry(call.map, call.command, call.name));
}

bool CallLibraryFunction(OutsideCall& call) {
    const std::string library = JoinPath(FunctionLibraryFolder(), call.command);
    if (!CallEntry(call, FindEntry(library, call.name))) return false;
    auto* const kindOf = TheLibraries().FindReturnTypes(library);
    if (kindOf && kindOf(call.name.c_str()) == static_cast<int32_t>(ValueKind::Number))
        call.parameters.wCharset |= EXIT_CHARSET_OF_NUMBER;
    return true;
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
