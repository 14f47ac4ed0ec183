// The files that one watch has been told of, so that each is told once.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <unordered_map>

namespace weft::fileadapter {

/// A file at one time. What gets its name later is another file; created tells two apart that had one number.
struct FileState {
    uint64_t device = 0, number = 0;
    int64_t created = 0, modified = 0;  ///< nanoseconds since 1970

    bool IsSameFile(const FileState& other) const {
        return device == other.device && number == other.number && created == other.created;
    }
};

class KnownFiles {
  public:
    /// False for a file that was told and not written anew. What is written within the settle time is new once it has
    /// rested as long, unless a run reads it.
    bool IsNew(const std::string& name, const FileState& file, std::chrono::seconds settle) const;
    void Tell(const std::string& name, const FileState& file);
    /// True the first time that a known file is passed over.
    bool NoteMiss(const std::string& name);
    void Forget(const std::string& name) { files_.erase(name); }
    void BeginRun(const std::string& name);
    /// The run has read the file as it was written at this time; 0 when it did not come to that.
    void EndRun(const std::string& name, int64_t modified);
    void ForgetIf(const std::function<bool(const std::string& name)>& isGone);

  private:
    struct Known {
        FileState state;
        bool wasMissed = false;
        int runs = 0;  ///< that read it now
    };
    std::unordered_map<std::string, Known> files_;
};

}  // namespace weft::fileadapter
