// The client's end of a connection to a server of this machine, for tests of servers.
//
//     Socket client = ConnectTo(port);
//     ASSERT_TRUE(client.Write("question", 10s) && ReadExactly(client, answer.data(), answer.size(), 10s));

#pragma once

#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <string>

#include "host/sockets.h"

namespace weft::test {

/// Tries all addresses of the host. False when nobody listens there.
inline Socket ConnectTo(uint16_t port, const char* host = "127.0.0.1") {
    const addrinfo wanted{.ai_socktype = SOCK_STREAM};
    addrinfo* addresses = nullptr;
    if (getaddrinfo(host, std::to_string(port).c_str(), &wanted, &addresses) != 0) return {};
    Socket socket;
    for (const addrinfo* address = addresses; address && !socket; address = address->ai_next) {
        const int handle = ::socket(address->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (connect(handle, address->ai_addr, address->ai_addrlen) == 0) {
            socket = Socket::Adopt(handle);
        } else if (handle >= 0) {
            close(handle);
        }
    }
    freeaddrinfo(addresses);
    return socket;
}

/// False when the connection ended or the time ran out before all was there.
inline bool ReadExactly(Socket& socket, char* target, size_t size, SocketLimit limit) {
    for (size_t done = 0; done < size;) {
        const std::optional<size_t> got = socket.Read(target + done, size - done, limit);
        if (got.value_or(0) == 0) return false;
        done += *got;
    }
    return true;
}

}  // namespace weft::test
