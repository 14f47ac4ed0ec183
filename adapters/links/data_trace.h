// Data on their way, in traces that show every detail.
#pragma once

#include <string_view>

#include "adapters/common/trace_log.h"

namespace weft::links {

/// Lines of 64 bytes, hexadecimal and as text, behind the sign of their direction: ">" received, "<" sent.
void TraceData(adapters::TraceLog& trace, char direction, std::string_view data);

}  // namespace weft::links
