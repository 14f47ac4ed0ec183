// Where the audit log of a run is written: in memory, or beside the place that it gets in the end. Small pieces are
// gathered. The engine adds to it, too, by its handle.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>

#include "maprun/run_files.h"

namespace weft::maprun {

class AuditFile {
  public:
    explicit AuditFile(RunFiles& files) : files_(files), map_(*files.Map()) {}

    bool Open();
    int32_t Handle() const { return handle_; }
    void Write(std::string_view text);
    void Flush();
    uint64_t Position() const;
    void CutTo(uint64_t position);
    /// False when something could not be written.
    bool Close();
    std::string TakeText() { return std::move(text_); }

  private:
    std::error_code Create(std::unique_ptr<CardFile>& bytes) const;
    OpenFile& Opened() const;

    RunFiles& files_;
    MapRun& map_;
    int32_t handle_ = ENV_NO_HANDLE;
    bool hasFailed_ = false;  ///< something could not be written
    std::string text_;        ///< of a log in memory
};

}  // namespace weft::maprun
