// Memory for much data: the system gives and clears it page by page when somebody writes there first, which takes
// longer than to read a file into it. Large pages take a fifth of that.
#pragma once

#include <cstddef>

namespace weft {

/// For memory that nobody has touched yet and that is filled soon. Asks for nothing where large pages do not fit in, or
/// where the system has none.
void WantLargePages(char* memory, size_t size);

}  // namespace weft
