// The blocks of lines with which every run's trace and audit begin.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "adapters/common/run_context.h"

namespace weft::adapters {

/// What runs, for whom, with which settings; the hook's lines stand in the middle.
void TraceRunStart(RunContext& run, const std::function<void()>& hook);
/// An empty name is the module's.
void WriteAuditBanner(RunContext& run, std::string_view name, const std::function<void()>& hook);
std::string AuditName(const ModuleFacts& module);

/// Every field of a call, for whoever looks for faults: into the debug file that wants them, else the current trace.
void DumpExitParam(const EXITPARAM& call);

}  // namespace weft::adapters
