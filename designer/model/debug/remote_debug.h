// Debugging a map that runs on another machine, through a Java peer that is no part of the system. The peer calls back
// natives of its class RemoteDebug, which tell the same four things as the engine here.
#pragma once

#include <memory>

#include "designer/model/base/outcome.h"
#include "designer/model/debug/held_run.h"
#include "designer/model/debug/run_plan.h"

namespace weft::designer {

/// On a thread of its own: it calls the peer until the run is over. `result` is what the peer says then; may be empty.
/// Refused: Java, the peer or the other machine is missing.
Outcome DebugRemotely(const RunPlan&, const std::shared_ptr<HeldRun>&, QString* result);

}  // namespace weft::designer
