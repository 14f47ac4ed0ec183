/*
 * Finds functions of three libraries by name at run time and hands them out as structs of function
 * pointers. TheRunLibrary, TheResourceManager and TheEngine each keep a static Binding, whose Get
 * fills the struct under a lock and, once that has succeeded, returns the same struct.
 * HoldResources and LetResourcesGo share one table of the resource manager, opened by the former
 * and closed by the latter.
 */
#include "platform/maps/outer_libraries.h"

#include <mutex>
#include <utility>

#include "host/immortal.h"
#include "host/libraries.h"
#include "platform/base/entry.h"

namespace weft::platform {
namespace {

/// The functions of one library, which stays loaded once all of them were found.
template <class Functions>
class Binding {
  public:
    /// `bind` calls its argument with each function's place and name.
    template <class Bind>
    const Functions& Get(const char* name, Bind bind) {
        const std::lock_guard guard(lock_);
        // library_ is set only after all functions were found, so it also marks functions_ as
        // complete. The lock covers the whole load, so a second thread waits instead of reading a
        // half-filled struct.
        if (library_) return functions_;
        Library library(name);
        bool isComplete = static_cast<bool>(library);
        bind(functions_, [&](auto& function, const char* entry) {
            function = reinterpret_cast<std::decay_t<decltype(function)>>(library.Find(entry));
            isComplete = isComplete && function;
        });
        // Leaving here drops the local library and keeps library_ empty, so whatever functions_
        // holds is not handed out, and the next call binds everything again.
        if (!isComplete) Fail(QPI_LIBRARY_LOAD_FAILED, "CQpiLoadLibraries::EnsureLoaded");
        library_ = std::move(library);
        return functions_;
    }

  private:
    std::mutex lock_;
    Library library_;
    Functions functions_{};
};

}  // namespace

const RunLibrary& TheRunLibrary() {
    static Immortal<Binding<RunLibrary>> binding;
    return binding->Get("mapdriver", [](RunLibrary& run, auto bind) {
        bind(run.LoadMapSet, "LoadMapSet");
        bind(run.FreeMapSet, "FreeMapSet");
        bind(run.MapSetCardCharset, "MapSetCardCharset");
        bind(run.LoadMapInstance, "LoadMapInstance");
        bind(run.LoadMapInstanceEx, "LoadMapInstanceEx");
        bind(run.FreeMapInstance, "FreeMapInstance");
        bind(run.RunMapInstance, "RunMapInstance");
        bind(run.DebugMapInstance, "DebugMapInstance");
        bind(run.FreeEchoData, "FreeEchoData");
        bind(run.InitPAPI, "InitPAPI");
        bind(run.ExitPAPI, "ExitPAPI");
        bind(run.RefreshResourceNames, "RefreshResourceNames");
    });
}

const ResourceManager& TheResourceManager() {
    static Immortal<Binding<ResourceManager>> binding;
    return binding->Get("resourcehub", [](ResourceManager& manager, auto bind) {
        bind(manager.InitTable, "InitTable");
        bind(manager.DestroyTable, "DestroyTable");
        bind(manager.RMCreateAdapterObject, "RMCreateAdapterObject");
        bind(manager.RMDestroyAdapterObject, "RMDestroyAdapterObject");
    });
}

namespace {

struct HeldResources {
    std::mutex lock;
    void* table = nullptr;
};
HeldResources& TheHeldResources() {
    static Immortal<HeldResources> held;
    return *held;
}

}  // namespace

void HoldResources() {
    HeldResources& held = TheHeldResources();
    const std::lock_guard guard(held.lock);
    // The lock is held across InitTable so that two first calls cannot open two tables. If the
    // library cannot be loaded, table stays null and the next call tries again.
    if (!held.table) held.table = TheResourceManager().InitTable(nullptr, nullptr);
}

void LetResourcesGo() {
    HeldResources& held = TheHeldResources();
    const std::lock_guard guard(held.lock);
    // The pointer is cleared as it is taken, so a second call finds null and destroys nothing
    // twice.
    if (void* table = std::exchange(held.table, nullptr)) TheResourceManager().DestroyTable(table);
}

const EngineLibrary& TheEngine() {
    static Immortal<Binding<EngineLibrary>> binding;
    return binding->Get("mapengine", [](EngineLibrary& engine, auto bind) {
        bind(engine.GetData, "GetData");
        bind(engine.GetDebugPosition, "GetDebugPosition");
    });
}

}  // namespace weft::platform
