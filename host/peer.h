// Who is at the other end of a connection: a port that only this machine reaches is still open to all who use it.
#pragma once

#include <cstdint>

#include "host/sockets.h"

namespace weft {

enum class Peer : uint8_t {
    OwnUser,    ///< a process of the same user or of root, on this machine
    OtherUser,  ///< on this machine; also whoever has closed the connection, as the system no longer tells whose it was
    OtherMachine,
};

Peer PeerOf(const Socket& socket);

/// Whether all who listen at the port are users other than this one and root.
bool IsPortOfOtherUser(uint16_t port);

}  // namespace weft
