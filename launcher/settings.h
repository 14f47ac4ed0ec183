// What the Launcher is told at its start: the sections [Launcher] and [FileAdapter] of its settings file, and the
// command line, which has the last word.

#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace weft::launcher {

struct Ports {
    uint16_t status = 0, monitor = 0;  ///< 0: the system chooses one
    uint16_t control = 2224;
};

struct Settings {
    /// `arguments` are those behind the program's name, one word each as the shell gave them. Relative paths of the
    /// command line count from the current folder, those of the file from where the system is installed.
    explicit Settings(const std::vector<std::string>& arguments);

    bool wantsHelp = false, wantsVersion = false;
    std::string unknown;  ///< the first long option that there is not

    std::string file;      ///< the settings file
    bool hasFile = false;  ///< it can be read
    std::string home;      ///< relative maps are looked for here, and system files in its folder "systems"
    std::vector<std::string> systemFiles;  ///< when some are named, only these are loaded
    std::string resourceNames;             ///< file of names that paths and commands may use; empty: none

    // Runs.
    uint32_t mostRuns = 20;                          ///< at once, of all watches without a limit of their own
    uint32_t mostRunsOfWatch = 20;                   ///< at once, of each watch without a limit of its own
    bool growsWithWatches = false;                   ///< mostRuns becomes mostRunsOfWatch for each watch, and one more
    uint32_t pendingHigh = 0;                        ///< so many runs that wait pause all triggers, 0 never
    uint32_t pendingLow = 0;                         ///< so few let them go on
    std::chrono::milliseconds idle{1};               ///< between two rounds over the watches
    std::chrono::milliseconds timeToFinish{60'000};  ///< for maps when a stop comes, and again when it cancels them
    bool loadsMapEachTime = false;
    bool endsRetriesOnPause = false;
    std::optional<int32_t> cachedMaps;  ///< that RUN calls; null: none are kept, 0: as many as usual
    bool hasJavaOptions = false;

    // What it tells.
    std::string traceFile;
    bool namesTraceFile = false;         ///< somebody wants it there
    std::vector<std::string> summaries;  ///< settings of the summary log, those of the command line last
    bool countsProcess = true;           ///< memory and processor time in the status
    bool adapterTraceOff = false;
    Ports ports;
    std::string networkName;   ///< the ports listen on this name's addresses; empty: on this machine only
    bool sharesTable = false;  ///< the table of resources in use is that of all processes

    // The file adapter.
    std::string journalFolder;  ///< empty: no journal
    std::string adapterTrace;
    uint32_t triggerTime = 3;  ///< seconds that a file lies before its map may take it, and one that is written again
    uint32_t listenCount = 25;
    uint32_t listenSleep = 50;  ///< milliseconds
    bool watchesHidden = true;

    /// What mostRuns comes to with so many watches.
    uint32_t MostRunsOf(size_t watches) const {
        return growsWithWatches ? mostRunsOfWatch * static_cast<uint32_t>(watches) + 1 : mostRuns;
    }

  private:
    void ReadFile();
    void ReadWord(std::string_view word);
    void ReadDebug(std::string_view value);
    void ReadPorts(std::string_view value);
};

/// The program's help.
extern const char* const kUsage;

}  // namespace weft::launcher
