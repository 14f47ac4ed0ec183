// Variables of the environment. Whoever changes them and whoever reads them take turns.

#include <unistd.h>

#include <cstdlib>
#include <mutex>

#include "host/environment_lock.h"
#include "host/immortal.h"
#include "host/process.h"

namespace weft {

// Guards only against code that takes it too; a bare setenv elsewhere does not wait.
std::mutex& EnvironmentLock() {
    static Immortal<std::mutex> lock;
    return *lock;
}

std::optional<std::string> GetVariable(const std::string& name) {
    std::lock_guard guard(EnvironmentLock());
    // Copied before the lock goes, as a later setenv or unsetenv may change or free what getenv
    // points to.
    const char* value = getenv(name.c_str());
    return value ? std::optional<std::string>(value) : std::nullopt;
}

std::vector<std::string> Variables() {
    std::lock_guard guard(EnvironmentLock());
    std::vector<std::string> entries;
    for (char** entry = environ; entry && *entry; ++entry) entries.emplace_back(*entry);
    return entries;
}

void SetVariable(const std::string& name, const std::optional<std::string>& value) {
    std::lock_guard guard(EnvironmentLock());
    // An empty text sets the variable to nothing, while null removes it; 1 replaces a value that
    // is there.
    if (value) {
        setenv(name.c_str(), value->c_str(), 1);
    } else {
        unsetenv(name.c_str());
    }
}

}  // namespace weft
