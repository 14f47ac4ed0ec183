#include "host/socket_waits.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <string>

#include "host/files.h"

namespace weft {
namespace {

constexpr long kOfOneFile[] = {SYS_read,   SYS_write,   SYS_readv,   SYS_writev, SYS_recvfrom,
                               SYS_sendto, SYS_recvmsg, SYS_sendmsg, SYS_connect};
constexpr long kOfSeveral[] = {SYS_ppoll,
#ifdef SYS_poll
                               SYS_poll
#endif
};

bool Shut(int file) {
    return shutdown(file, SHUT_RDWR) == 0;
}

/// The list lies in the thread's memory, which may be gone when it is looked at.
bool ShutAll(unsigned long list, unsigned long count) {
    std::array<pollfd, 16> waits;
    const size_t size = std::min<size_t>(count, waits.size()) * sizeof(pollfd);
    iovec here{waits.data(), size}, there{reinterpret_cast<void*>(list), size};
    const ssize_t read = process_vm_readv(getpid(), &here, 1, &there, 1, 0);
    bool isShut = false;
    for (size_t i = 0; read > 0 && i < static_cast<size_t>(read) / sizeof(pollfd); ++i) isShut |= Shut(waits[i].fd);
    return isShut;
}

}  // namespace

bool EndSocketWait(uint32_t threadId) {
    const std::string call =
        ReadTextFile("/proc/self/task/" + std::to_string(threadId) + "/syscall").value_or(std::string());
    long number = -1;
    unsigned long first = 0, second = 0;
    if (std::sscanf(call.c_str(), "%ld %lx %lx", &number, &first, &second) != 3) return false;
    const auto isOneOf = [number](const auto& calls) { return std::ranges::find(calls, number) != std::end(calls); };
    if (isOneOf(kOfOneFile)) return Shut(static_cast<int>(first));
    return isOneOf(kOfSeveral) && ShutAll(first, second);
}

}  // namespace weft
