// Files that a map of the system's own makes of others: ConvertFile("port/FromScript", "trade.qts~", "trade.qts").
#pragma once

#include <string>

#include "formats/quoted_path.h"
#include "host/blocks.h"
#include "host/paths.h"
#include "host/process.h"
#include "maprun/maprun.h"

namespace weft {

/// The map lies in the home folder and has one input and one output card. False unless all went well.
inline bool ConvertFile(const std::string& map, const std::string& from, const std::string& to) {
    const std::string folder = CurrentFolder();  // the map would look for files beside itself
    std::string command = QuotedPath(JoinPath(HomeFolder(), map + ".qmc")) + " -IF1 " +
                          QuotedPath(AbsolutePath(from, folder)) + " -OF1 " + QuotedPath(AbsolutePath(to, folder));
    EXITPARAM call{};
    call.dwSize = EXITPARAM_SIZE;
    call.lpDataToApp = command.data();
    call.dwToLen = static_cast<uint32_t>(command.size() + 1);
    RunMap(&call);
    BlockFree(call.lpDataFromApp);
    return call.nReturn == 0;
}

}  // namespace weft
