// What the table tells in traces.
#pragma once

#include "formats/trace_event.h"

namespace weft::tally {

enum class TallyEvent : uint8_t {
#define TRACE_EVENT(name, number, values) name,
#include "resources/tally/trace_events.def"
};

inline constexpr TraceForm kTallyForms[] = {
#define TRACE_EVENT(name, number, values) {number, values},
#include "resources/tally/trace_events.def"
};

}  // namespace weft::tally
