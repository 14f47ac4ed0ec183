// What is written when a run's thread crashes, put together before: a crash leaves no room for it.

#pragma once

#include <string>

#include "launcher/run_record.h"

namespace weft::launcher {

/// Map, component and cards of the run, for FaultReport.
std::string FaultText(const RunRecord& run);
/// "GPF4711-1767225600.txt" where the system is installed.
std::string FaultFile();

}  // namespace weft::launcher
