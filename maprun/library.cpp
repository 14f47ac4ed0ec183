// What the process keeps between calls, and the functions that begin and end its use.

#include <atomic>

#include "host/immortal.h"
#include "host/texts.h"
#include "maprun/run_files.h"
#include "maprun/run_names.h"

namespace weft::maprun {
namespace {

// Everything here is read and written under `lock`, except that `hasNames` may be read without it.
struct Library {
    std::mutex lock;
    // Calls of InitPAPI that no ExitPAPI has matched yet. The drop from 1 to 0 lets go of all that
    // is kept here.
    int32_t uses = 0;
    std::shared_ptr<ResourceNames> names;
    std::atomic<bool> hasNames = false;  ///< so that many threads need not take turns to find none
    std::shared_ptr<void> resources;
};
Library& TheLibrary() {
    static Immortal<Library> library;
    return *library;
}

}  // namespace

CriticalSection& LibraryLock() {
    static Immortal<CriticalSection> lock;
    return *lock;
}

// The names may go between the look at the flag and the lock, so null can come back either way. A
// caller's shared pointer keeps the table alive past the last ExitPAPI.
std::shared_ptr<const ResourceNames> LibraryNames() {
    Library& library = TheLibrary();
    if (!library.hasNames) return nullptr;
    const std::lock_guard guard(library.lock);
    return library.names;
}

// Without a counted use the table is not kept, as no ExitPAPI would come to let it go.
void KeepResources(const std::shared_ptr<void>& table) {
    Library& library = TheLibrary();
    const std::lock_guard guard(library.lock);
    if (library.uses > 0) library.resources = table;
}

}  // namespace weft::maprun

using namespace weft;
using namespace weft::maprun;

extern "C" {

int32_t InitPAPI(const char* resourceNames) {
    Library& library = TheLibrary();
    const std::lock_guard guard(library.lock);
    // Counted before anything can fail, so a call that answers 1 needs its ExitPAPI too.
    ++library.uses;
    if (!resourceNames || !*resourceNames) return 0;
    if (library.names) return library.names->Refresh(resourceNames) ? 0 : 1;
    library.names = ResourceNames::Load(resourceNames);
    library.hasNames = library.names != nullptr;
    return library.names ? 0 : 1;
}

void ExitPAPI(void) {
    Library& library = TheLibrary();
    std::shared_ptr<void> resources;  // closed without the lock, as that may take a while
    // Declared after `resources` and so destroyed before it, which frees the lock before the table
    // closes.
    const std::lock_guard guard(library.lock);
    if (library.uses == 0 || --library.uses != 0) return;
    library.hasNames = false;
    library.names.reset();
    DumpExit::Forget();
    resources.swap(library.resources);
}

int32_t QuilInitAPI(void) {
    return InitPAPI(nullptr);
}
void QuilExitAPI(void) {
    ExitPAPI();
}

int32_t RefreshResourceNames(const char* resourceNames) {
    Library& library = TheLibrary();
    const std::lock_guard guard(library.lock);
    return resourceNames && library.names && library.names->Refresh(resourceNames) ? 0 : 1;
}

void GetResourceAlias(const char* name, char* buffer, void* user) {
    // The buffer comes without a size, so it must hold the name's length plus this: 266 bytes for
    // a name of ten characters.
    constexpr size_t kSpare = 256;
    if (!name || !buffer) return;
    const RunCall* call = user ? RunFiles::Of(user).Call() : nullptr;
    RunCall own;
    own.names = call ? call->names : LibraryNames();
    const std::string_view given(name);
    const std::string resolved = ResolveNames(own, std::string(given));
    CopyText(buffer, given.size() + kSpare, resolved);
}

}  // extern "C"
