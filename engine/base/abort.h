// The one way in which a run ends early.

#pragma once

#include <string_view>

#include "formats/run_codes.h"
#include "host/remarks.h"

namespace weft::engine {

/// Thrown anywhere inside a run and caught by the run driver, which closes all cards and reports the code. It never
/// leaves the engine: callbacks from outside catch it, keep it in the run and fail; Run::Rethrow raises it again.
/// Invalid data is no reason for it: that is recorded and reported with the card.
struct RunAbort {
    RunCode code;
};

[[noreturn]] inline void Abort(RunCode code) {
    throw RunAbort{code};
}

/// With a reason for people.
[[noreturn]] inline void Abort(RunCode code, std::string_view reason) {
    TellRemark(reason);
    Abort(code);
}

}  // namespace weft::engine
