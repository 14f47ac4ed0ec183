// Options of an adapter's command that the resource manager reads itself: how long a source listens, for how many
// messages, and which event of a listener it takes.
#pragma once

#include <cstdint>
#include <string>

#include "platform/objects.h"

namespace weft::resources {

class AdapterType;
class Hub;

struct ListenOptions {
    std::string command;     ///< without these options
    int seconds = -1;        ///< -lsn; -1: not told, or as long as it takes
    int quantity = 0;        ///< -qty, 1 when it is not told; 0: without limit
    uint32_t event = 0;      ///< -event
    bool isEndless = false;  ///< all messages, for ever
};

ListenOptions ReadListenOptions(const std::string& command);

/// Lets the adapter read its command. A source that may listen gets it without these options, which are set as its
/// properties. Answers a result code.
int32_t ParseCommand(Hub& hub, const AdapterType& type, QPIOBJ* adapter, bool isSource, ListenOptions& options);

}  // namespace weft::resources
