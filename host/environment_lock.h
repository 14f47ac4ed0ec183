// The lock of this process's variables, for host/ itself: reading them while another thread changes them is not safe.
#pragma once

#include <mutex>

namespace weft {

std::mutex& EnvironmentLock();

}  // namespace weft
