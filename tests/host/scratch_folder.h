#pragma once

#include <atomic>
#include <filesystem>
#include <string>

#include "host/process.h"

namespace weft {

/// An empty folder of its own for one test, removed at the end.
class ScratchFolder {
  public:
    ScratchFolder() {
        static std::atomic<int> counter = 0;
        path_ = std::filesystem::temp_directory_path() /
                ("weft_test_" + std::to_string(ProcessId()) + "_" + std::to_string(++counter));
        std::filesystem::remove_all(path_);
        std::filesystem::create_directories(path_);
    }
    /// Programs that still end may remove their files at the same time.
    ~ScratchFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }

    std::string Path() const { return path_.string(); }
    std::string operator/(const std::string& name) const { return (path_ / name).string(); }

  private:
    std::filesystem::path path_;
};

}  // namespace weft
