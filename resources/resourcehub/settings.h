// What the settings file tells the resource manager.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "host/files.h"
#include "host/settings.h"
#include "resources/trace/trace_log.h"

namespace weft::resources {

/// Limits of the connections of one type of adapter. 0 is no limit.
struct ConnectionLimits {
    uint16_t softLimit = 0;  ///< from so many connections on, idle ones are closed
    uint16_t hardLimit = 0;
    uint16_t minimum = 0;      ///< so many idle ones stay
    uint16_t idleSeconds = 0;  ///< an idle connection is then tested before it is used again; kAlwaysTested at once
    uint16_t keep = 0;         ///< only shown
    bool operator==(const ConnectionLimits&) const = default;
};
constexpr uint16_t kAlwaysTested = 65535;

/// Which connections share the thread that runs their calls.
enum class ThreadSharing { None, GlobalTransactions, SameAdapter, AllAdapters };

class Settings {
  public:
    /// The file at the path, else the one of the platform API, else vrx.ini in the home folder. Without a file, every
    /// setting has its default. Throws a text when a setting is not valid.
    explicit Settings(const std::string& path);

    ConnectionLimits LimitsOf(const std::string& adapter) const;

    ConnectionLimits limits;
    bool usesThreads = true;     ///< a connection's calls run on a thread of its own
    bool survivesFaults = true;  ///< else a plug-in that crashes ends the process, as without a resource manager
    ThreadSharing threadSharing = ThreadSharing::None;
    std::chrono::seconds waitLimit{0};  ///< a card that waits for a connection gives up after it; 0 never
    std::chrono::milliseconds pollMinimum{2000}, pollMaximum{10000};

    /// Keys that somebody has set, though they have no effect on this system.
    std::vector<std::string> ignored;

    uint32_t waitingRuns = 0;  ///< at most so many wait for resources at once

    std::string traceFile;
    FileMode traceMode = FileMode::Create;
    TraceLevels traceLevels{};
    bool isDebugged = false;  ///< the variable QUILRMGR_DEBUG names the file for all lines, whoever else wants them

    /// Data of a card that stay in memory; -1 as the platform API has it.
    int streamMemory = -1;
    std::string streamFolder;

  private:
    void ReadStreams();

    IniFile file_;
};

}  // namespace weft::resources
