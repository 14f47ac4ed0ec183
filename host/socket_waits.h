// For calls of other libraries that wait for a server, and have no limit of their own.
#pragma once

#include <cstdint>

namespace weft {

/// Shuts the socket that another thread of this process waits for: its call fails soon, as when the server goes away.
/// False when it waits for none. The caller sees to it that the thread is still in that call.
bool EndSocketWait(uint32_t threadId);

}  // namespace weft
