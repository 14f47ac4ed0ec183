// The data log of a burst: a part of the caller's audit log that lists the audited objects of each card.
//
//     <DataLog>
//      <input card="1">
//      <object index="1"           level="2"   size="5"          status="E02">Quantity Line</object>
//      <count  total="12"          level="2">Line Order</count>
//      </input>
//      </DataLog>

#pragma once

#include "engine/run/run.h"

namespace weft::engine {

/// Also reads audited output cards again with `validate`, as a partner would: kMapOutputInErrorWarn,
/// kMapOutContainsErrWarn or kMapUnknownInOutWarn when that finds faults. kMapDiskWriteError when the log cannot be
/// written.
RunCode WriteAudit(Run& run, RunCode (*validate)(Run&, Card&));

}  // namespace weft::engine
