// Watches folders and tells of files that have arrived whole.
//
// One thread does it all: the system names what arrives, and the folders are looked through, too, a few files at a
// time, for what the system does not tell (folders of other machines, files that were there before). The callback runs
// on that thread, without any lock held: it may pause and continue watches.
#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "adapters/file/trace_file.h"
#include "adapters/file/watches.h"
#include "formats/calls/exit_param.h"
#include "host/files.h"
#include "host/folder_watch.h"
#include "host/threads.h"

namespace weft::fileadapter {

struct TriggerSettings {
    size_t listenCount = 25;  ///< files looked at in one go; 0 all
    std::chrono::milliseconds sleep{50};
    std::chrono::seconds settle{3};
    bool watchesHidden = false;
};

class FileTriggers {
  public:
    using Callback = void (*)(EXITPARAM* batch);

    explicit FileTriggers(TraceFile& trace) : trace_(trace) {}

    /// Only before the first Add.
    void Configure(const TriggerSettings& settings) { settings_ = settings; }
    /// Begins to watch, or watches these, too. False when watches of one folder have different marks; nothing changes.
    bool Add(std::vector<Watch> watches, Callback callback);
    size_t Count() const;
    /// The file that it is told of just now may still come.
    void Remove(uint32_t watch, uint16_t card);

    /// Null: all watches. False when there is no watch of this number.
    bool Pause(std::optional<uint32_t> watch);
    bool Continue(std::optional<uint32_t> watch);

    /// The thread ends at its next step.
    void Stop();
    /// No event comes once it returns, unless the callback itself calls. Watches can be added again.
    void End();

    /// This file goes: the next one of its path is new.
    void Forget(const std::string& path, const FileState& file);
    /// A run of the watch reads this file. What is written meanwhile, and the run does not see, is told later.
    void BeginRun(uint32_t watch, const std::string& path);
    /// As KnownFiles::NoteOpened.
    bool NoteOpened(uint32_t watch, const std::string& path, const FileState& file);
    /// As KnownFiles::EndRun.
    void EndRun(uint32_t watch, const std::string& path, int64_t modified);

  private:
    struct Folder {
        std::string path;                ///< with its last separator
        std::optional<int> watched;      ///< its number, while the system names what arrives
        std::vector<std::string> names;  ///< of the present pass, sorted
        size_t next = 0;
        bool isUrgent = true;  ///< the next pass looks at all files in one go
        bool isNew = true;     ///< no pass has begun yet
    };
    /// A file whose writer cannot be asked for: it is whole when it has stood still.
    struct Stillness {
        uint64_t size = 0;
        int64_t modified = 0;
        std::chrono::steady_clock::time_point since;
    };

    template <class Change>
    void ForEachKnown(const std::string& path, std::optional<uint32_t> watch, Change change);
    void Run();
    void TakeEvents(const std::vector<FolderEvent>& events);
    void LookThrough(Folder& folder);
    void BeginPass(Folder& folder);
    void LookAt(const std::string& folder, const std::string& name, bool isClosed = false);
    bool IsWanted(const std::string& folder, const std::string& name, const FileState& file);
    bool IsWhole(const std::string& folder, const std::string& name, const FileState& file);
    void Deliver(const std::string& folder, const std::string& name, const FileState& file);
    void WaitWhilePaused();
    void Wake();

    TraceFile& trace_;
    TriggerSettings settings_;
    Event wake_;  ///< ends a wait for anything but the system
    Thread thread_;
    std::atomic<bool> isPaused_ = false, stops_ = false;
    std::atomic<bool> isUrgent_ = false;  ///< of all folders

    mutable std::mutex lock_;              ///< of these
    std::unique_ptr<FolderWatch> system_;  ///< null when it has no room; stays as long as the thread
    std::vector<Watch> watches_;
    std::set<uint32_t> pausedWatches_;
    Callback callback_ = nullptr;

    // Of the thread alone.
    std::vector<Folder> folders_;
    std::set<std::pair<std::string, std::string>> closing_;  ///< folder and name of files to look at again soon
    std::map<std::string, Stillness> unsure_;
    std::set<std::pair<std::string, std::string>> unfit_;  ///< folder and name of files that stay, which is told once
};

}  // namespace weft::fileadapter
