// Lines of the Launcher's trace log. A number tells level and meaning, the text what it is about:
//
//   Trace(2130, FormatTemplate("socket %d", port));
//   Trace(110, watch.Definition().map, run.instance);

#pragma once

#include <cstdint>
#include <source_location>
#include <string>

#include "resources/trace/trace_log.h"

namespace weft::launcher {

/// Of the process, as callbacks of others carry no word of ours.
TraceLog& TheTrace();

void Trace(int32_t number, const std::string& text = {}, int32_t instance = kNoInstance,
           std::source_location where = std::source_location::current());
/// A TraceCallback, for others that write to the same log.
int32_t TraceLine(int32_t number, const char* text, int32_t instance, const char* module, int32_t line);

}  // namespace weft::launcher
