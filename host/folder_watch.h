// Folders in which files arrive, and whether an arrived file is whole.
//
//     FolderWatch watch;
//     std::optional<int> in = watch.Add("/data/in");
//     for (const FolderEvent& event : watch.Wait(1s))        // event.name appeared, or was closed by its writer
//         if (IsBeingWritten("/data/in/" + event.name) == false) ...
//
// Folders of other machines tell nothing of what those do there: look at them from time to time as well.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/paths.h"

namespace weft {

/// True while anyone, this process included, has the file open for writing. Null when that cannot be told: the file is
/// another user's and this process not root's, it lies on another machine, or it is no ordinary file.
std::optional<bool> IsBeingWritten(const PathArg& path);

/// When the file itself, its name or its settings were changed last, in nanoseconds since 1970 by the clock of the file
/// system: nobody can set this time. 0 when there is no such file.
int64_t LastChange(const PathArg& path);
/// Whether others may write an opened file without this system's knowledge.
bool IsOnOtherMachine(int file);

struct FolderEvent {
    int folder = 0;    ///< as Add gave it
    std::string name;  ///< what appeared or was written; empty: events were lost, look at the whole folder
    /// By its writer, or it was moved here; else it appeared, and its writer may be about to open it.
    bool isClosed = false;
    bool isWritten = false;  ///< by the writer who closed it; else he only opened it, as `touch` does
    bool isFolder = false;
    bool isGone = false;  ///< the folder itself was removed or unmounted and is watched no more
};

class FolderWatch {
  public:
    /// Throws std::system_error when the system has no more room for watches.
    FolderWatch();
    ~FolderWatch();
    FolderWatch(const FolderWatch&) = delete;

    /// A number for the folder, the same for each of its names; null when it cannot be watched.
    std::optional<int> Add(const PathArg& folder);
    /// Whether somebody who began to write the file while it is watched has not closed it yet. That is told of files of
    /// all users. Only for the thread that waits, and before it opens the file itself.
    bool HasWriter(int folder, const std::string& name);

    /// What happened since the last call, in its order, or what happens first; empty when the time ran out or Wake was
    /// called. For one thread at a time; the others may be called beside it.
    std::vector<FolderEvent> Wait(std::optional<std::chrono::milliseconds> time = std::nullopt);
    void Wake();

  private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace weft
