// The table of files in a run's audit.
#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>

#include "adapters/ftp/ftp_run.h"

namespace weft::ftp {

/// Once a run.
void WriteAuditHead(FtpRun& run, std::string_view purpose);
void WriteAuditRow(const FtpRun& run, std::string_view name, uint64_t size, std::chrono::seconds duration);

}  // namespace weft::ftp
