// Why the Launcher does not start, for the summary log and whoever started it.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace weft::launcher {

struct StartError {
    enum class Kind : uint16_t {
        NoMap = 1,         ///< a compiled map is missing or cannot be read
        NoFolder = 2,      ///< a folder is missing
        WrongVersion = 3,  ///< of a system file
        Adapter = 4,       ///< an adapter or its listener does not start
        InvalidSystem = 5,
        UnreadableSystem = 6,
        MissingSystem = 7,
        NoSystems = 8,  ///< there is nothing to run
        CardCount = 9,  ///< a map has other cards than its watch
        NoSettings = 10,
        PortTaken = 11,
        InUse = 12,     ///< another Launcher has the system file or the journal folder: both would map the same files
        NoNames = 13,   ///< of paths and commands
        Clash = 14,     ///< two maps that cannot run beside each other
        OpenName = 15,  ///< nothing stands for the "*" in it
    };
    Kind kind;
    std::string about;  ///< the file, folder or value
};

using StartErrors = std::vector<StartError>;

/// One line for people.
std::string TextOf(const StartError& error);

}  // namespace weft::launcher
