#include "host/large_pages.h"

#include <sys/mman.h>
#include <unistd.h>

namespace weft {

void WantLargePages(char* memory, size_t size) {
    constexpr uintptr_t kPage = uintptr_t{2} << 20;
    const auto start = reinterpret_cast<uintptr_t>(memory);
    const uintptr_t first = (start + kPage - 1) / kPage * kPage, end = (start + size) / kPage * kPage;
    if (first < end) madvise(memory + (first - start), end - first, MADV_HUGEPAGE);
}

uint64_t MachineMemory() {
    static const uint64_t size =
        static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    return size;
}

}  // namespace weft
