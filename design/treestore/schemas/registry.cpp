/*
 * Holds the one Java registry object of the process: it is made under a lock at the first request,
 * and the atomic lets others ask whether it exists without locking.
 */
#include "design/treestore/schemas/registry.h"

#include <atomic>
#include <mutex>

namespace weft::treestore {
namespace {

std::atomic<jobject> registry = nullptr;

}  // namespace

bool HasSchemaRegistry() {
    return registry != nullptr;
}

jobject SchemaRegistry(JavaFrame& java) {
    static std::mutex lock;
    const std::lock_guard guard(lock);
    if (registry) return registry;
    const jclass type = java.Class("com/korvane/skyloom/kyx/typeTree/impl/TypeTreeRegistryImpl");
    const jobject made = java.New(type, "()V");
    // A local reference would end with its frame; the global one stays valid across calls and
    // threads.
    registry = java.Checked(java.Env()->NewGlobalRef(made));
    return registry;
}

}  // namespace weft::treestore
