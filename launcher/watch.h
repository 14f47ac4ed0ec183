// A map that the Launcher runs by itself, loaded once, with the runs of it that wait.

#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "formats/resource_names.h"
#include "formats/system_file.h"
#include "host/blocks.h"
#include "host/file_state.h"
#include "host/paths.h"
#include "launcher/settings.h"
#include "launcher/start_errors.h"
#include "launcher/waiting_runs.h"
#include "maprun/maprun.h"

namespace weft::launcher {

struct MapSetEnd {
    void operator()(RunCallerRecord* set) const { FreeMapSet(set, nullptr, 0); }
};
using LoadedMap = std::unique_ptr<RunCallerRecord, MapSetEnd>;

/// Where the adapters of a watch's runs write their trace. Set over the control port.
struct AdapterTrace {
    enum Mode : uint8_t { Own = 1, Off = 2, File = 3 };
    uint8_t mode = Own;
    uint8_t second = 1;  ///< kept for those who ask
    std::string file;
};

class Watch {
  public:
    Watch(uint32_t index, std::string system, std::string systemFile, WatchDefinition definition);

    /// Makes all paths complete and reads the map; what is wrong goes to `errors`.
    bool Prepare(const Settings& settings, const ResourceNames* names, StartErrors& errors);
    /// The map for one run; null with the run code.
    RunCallerRecord* Map(LoadedMap& ofThisRun, uint16_t& error) const;
    /// True once when the map was built anew since it was loaded, and its runs go on with the old one.
    bool FindsNewMap();

    uint32_t Index() const { return index_; }
    const std::string& System() const { return system_; }
    const std::string& SystemFile() const { return systemFile_; }
    const WatchDefinition& Definition() const { return definition_; }
    const std::vector<CARDINFO>& Cards() const { return cards_; }
    /// For people: what the card reads or writes in its database, else its file or command, which is `text`.
    std::string ShownCard(size_t card, std::string_view text) const;
    /// One run at a time, as they all use the same work files.
    bool SharesWorkFiles() const { return definition_.options.nWorkFileType == WORK_FILES_OF_MAP; }
    bool HasTriggers() const;
    /// A target that starts the watch again when it is written, so that the runs have no end; empty without one.
    std::string TargetThatTriggers() const;
    /// One that is watched and is not there; empty without one.
    std::string MissingFolder() const;
    /// Such as %ORDERS% in a card's text; empty without one.
    std::string NameWithoutValue() const;

    /// Guards the rest.
    std::mutex lock;
    std::unique_ptr<WaitingRuns> waiting;  ///< from the start on
    uint32_t running = 0;
    uint32_t runsBegun = 0;
    AdapterTrace adapterTrace;
    std::optional<Moment> heldSince;         ///< by a file that another map has still to take; 0 once that was told
    std::weak_ptr<void> turnAfterConflicts;  ///< WaitingRun::turn of the run that has it
    /// Its runs that wait for a server or a file, or have done so. One line tells of each reason, one of the end.
    struct Waits {
        uint32_t runs = 0;
        int64_t since = 0;  ///< seconds since 1970
        std::set<std::string> told;
    } waits;

  private:
    void CompletePaths(const Settings& settings, const ResourceNames* names);
    void CompleteCard(WatchedCard& card, const ResourceNames* names) const;
    void FindDatabase(size_t card);

    uint32_t index_;
    std::string system_, systemFile_;
    WatchDefinition definition_;
    std::string folder_;  ///< the map's
    std::vector<CARDINFO> cards_;
    std::map<size_t, Block> databases_;  ///< by card: what the map knows of its database
    LoadedMap map_;                      ///< null when each run loads it
    std::optional<FileState> mapFile_;   ///< as it was then; null once a new one was found
};

using Watches = std::vector<std::unique_ptr<Watch>>;

/// The watches of all system files that the settings name. With errors, those that are fine are there, too.
Watches LoadWatches(const Settings& settings, const ResourceNames* names, StartErrors& errors);

}  // namespace weft::launcher
