// The small files beside the program that lead its processes to their common table, and list them.
//
// "rmsemshm.cfg" holds the lines sem=NUMBER, shm=NUMBER and one pid=NUMBER a process.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "host/files.h"

namespace weft::tally {

struct ProcessFile {
    int64_t guard = 0, table = 0;  ///< by which numbers the shared memory is named
    std::vector<uint32_t> processes;
};

/// While it lives, no other process reads or changes the files.
class ProcessList {
  public:
    /// The folder of the running program, or of the user's settings when that may not be written.
    static std::string Folder();
    explicit ProcessList(const std::string& folder);
    ~ProcessList();
    ProcessList(const ProcessList&) = delete;

    bool IsLocked() const { return lock_.IsOpen(); }
    std::optional<ProcessFile> Read() const;
    /// Without processes the file goes.
    bool Write(const ProcessFile& file) const;

  private:
    std::string folder_;
    File lock_;
};

}  // namespace weft::tally
