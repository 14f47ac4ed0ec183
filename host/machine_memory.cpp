#include "host/machine_memory.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <sstream>
#include <string>

#include "host/files.h"

namespace weft {
namespace {

/// The least of `most` and of what this process's control groups grant it.
uint64_t GrantedMemory(uint64_t most) {
    const auto look = [&most](const std::string& file) {
        const std::string text = ReadTextFile(file).value_or("");
        uint64_t limit = 0;  // a word stands for none
        if (std::from_chars(text.data(), text.data() + text.size(), limit).ec == std::errc())
            most = std::min(most, limit);
    };
    std::istringstream groups(ReadTextFile("/proc/self/cgroup").value_or(""));
    for (std::string number, kind, path;
         std::getline(groups, number, ':') && std::getline(groups, kind, ':') && std::getline(groups, path);) {
        if (kind != "" && kind != "memory") continue;
        const std::string root = kind.empty() ? "/sys/fs/cgroup" : "/sys/fs/cgroup/memory";
        const std::string name = kind.empty() ? "/memory.max" : "/memory.limit_in_bytes";
        look(root + path + name);
        look(root + name);  // a container's own group is its root
    }
    return most;
}

}  // namespace

uint64_t MachineMemory() {
    static const uint64_t size =
        GrantedMemory(static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE)));
    return size;
}

}  // namespace weft
