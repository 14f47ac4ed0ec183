// Runs the command of a call, again when it fails, and tells of it in the trace, the audit file and the map's status.
#pragma once

#include "adapters/batch/batch_run.h"

namespace weft::batch {

/// How the data and the command meet.
enum class Route {
    Receive,        ///< the data are what it writes, and what it leaves in the transfer file
    SendInCommand,  ///< they fill their place in the command
    SendOnInput,    ///< it reads them from its standard input
    SendInFile,     ///< it finds them in the transfer file
};

/// With a result other than 0 the run's logs have ended.
CallResult Execute(BatchRun& run, Route route);

}  // namespace weft::batch
