/*
 * Advises large pages for the whole 2 MiB blocks inside a buffer.
 */
#include "host/large_pages.h"

#include <sys/mman.h>

#include <cstdint>

namespace weft {

void WantLargePages(char* memory, size_t size) {
    constexpr uintptr_t kPage = uintptr_t{2} << 20;
    const auto start = reinterpret_cast<uintptr_t>(memory);
    // Start rounds up, end down: 3 to 9 MiB leaves 4 to 8.
    const uintptr_t first = (start + kPage - 1) / kPage * kPage, end = (start + size) / kPage * kPage;
    if (first < end) madvise(memory + (first - start), end - first, MADV_HUGEPAGE);
}

}  // namespace weft
