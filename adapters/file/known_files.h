// The files that one watch has been told of, so that each is told once.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <unordered_map>

#include "host/file_state.h"

namespace weft::fileadapter {

class KnownFiles {
  public:
    /// False for a file that was told and not written anew. What is written within the settle time is new once it has
    /// rested as long, unless a run reads it.
    bool IsNew(const std::string& name, const FileState& file, std::chrono::seconds settle) const;
    void Tell(const std::string& name, const FileState& file);
    /// True the first time that a known file is passed over.
    bool NoteMiss(const std::string& name);
    /// The file itself goes: the next one of its name may be known already.
    void Forget(const std::string& name, const FileState& file);
    void BeginRun(const std::string& name);
    /// The run that began has opened this file, which may have come after the one that it was begun for. Such a file is
    /// not told any more; true when it was told already, for a run that would find nothing.
    bool NoteOpened(const std::string& name, const FileState& file);
    /// The run has read the file as it was written at this time; 0 when it did not come to that.
    void EndRun(const std::string& name, int64_t modified);
    void ForgetIf(const std::function<bool(const std::string& name)>& isGone);

  private:
    struct Known {
        FileState state{};
        FileState atBegin{};  ///< of the latest run
        bool wasMissed = false;
        int runs = 0;  ///< that read it now
    };
    std::unordered_map<std::string, Known> files_;
};

}  // namespace weft::fileadapter
