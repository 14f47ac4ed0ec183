// Watches folders and tells of files that have arrived whole.
//
// One thread does it all: the system names what arrives, and the folders are looked through, too, a few files at a
// time, for what the system does not tell (folders of other machines, files that were there before). The callback runs
// on that thread, without any lock held: it may pause and continue watches.
//
// A file is told at once when it stays. One that goes with its run lies for the settle time first, as its sender may
// still ask for it, give it another name or another time, or begin it anew. So does one that is empty, or that has a
// name with a dot in front. What runs have put there is whole, and nobody has to be waited for.
#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "adapters/file/known_files.h"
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

    /// This file goes, whatever its name.
    void Forget(const std::string& path, const FileState& file);
    /// A run of the watch reads this file. What is written meanwhile, and the run does not see, is told later.
    void BeginRun(uint32_t watch, const std::string& path);
    /// As KnownFiles::NoteOpened.
    bool NoteOpened(uint32_t watch, const std::string& path, const FileState& file);
    /// As KnownFiles::EndRun.
    void EndRun(uint32_t watch, const std::string& path, bool isVoid);
    /// A run has put this file there.
    void NotePlaced(const std::string& path);

  private:
    struct Folder {
        std::string path;                ///< with its last separator
        std::optional<int> watched;      ///< its number, while the system names what arrives
        int64_t watchedSince = 0;        ///< nanoseconds since 1970
        std::vector<std::string> names;  ///< of the present pass, sorted
        size_t next = 0;
        bool isUrgent = true;  ///< the next pass looks at all files in one go
        bool isNew = true;     ///< no pass has begun yet
    };
    using Clock = std::chrono::steady_clock;
    /// A file whose writer cannot be asked for: it is whole when it has stood still.
    struct Stillness {
        uint64_t size = 0;
        int64_t modified = 0;
        Clock::time_point since;
    };
    using Place = std::pair<std::string, std::string>;       ///< folder and name
    using FileId = std::tuple<uint64_t, uint64_t, int64_t>;  ///< device, number, birth: numbers are used again
    /// A file that has to lie for a while.
    struct Resting {
        Clock::time_point since;  ///< it was whole
        Place place;
        uint64_t size = 0;
    };
    enum class Look : uint8_t { Passing, Appeared, Closed };

    template <class Change>
    void ForEachWatch(const std::string& folder, std::optional<uint32_t> watch, Change change);
    void Run();
    void TakeEvents(const std::vector<FolderEvent>& events);
    void NoteClosed(const std::string& folder, const std::string& name, bool isWritten);
    void LookAgain(bool isTime);
    void LookThrough(Folder& folder);
    void BeginPass(Folder& folder);
    void LookAt(const std::string& folder, const std::string& name, Look look);
    bool IsWanted(const FoundFile& file);
    bool IsWhole(const FoundFile& file);
    Clock::time_point WholeSince(const FoundFile& file, Clock::time_point found);
    void Deliver(const FoundFile& file);
    void TellOnce(const Place& place, const std::string& what);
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
    std::set<Place> asked_;    ///< files to look at soon
    std::set<FileId> placed_;  ///< by runs, and not told yet

    // Of the thread alone.
    std::vector<Folder> folders_;
    std::map<Place, Clock::time_point> later_;  ///< files to look at again, and when
    std::map<std::string, Stillness> unsure_;
    std::map<FileId, Resting> resting_;
    std::map<Place, FileId> lastAt_;  ///< of these, by the names that they had
    std::set<Place> unfit_;           ///< what stays, which is told once
};

}  // namespace weft::fileadapter
