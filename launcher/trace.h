// Lines of the Launcher's trace log, by the names in trace_events.def:
//
//   Trace(LauncherEvent::ClientGoes, socket.Handle());
//   TraceRun(run.instance, LauncherEvent::RunBegins, watch.Definition().map);

#pragma once

#include <cstdint>
#include <string>

#include "formats/trace_event.h"
#include "host/texts.h"
#include "resources/trace/trace_log.h"

namespace weft::launcher {

enum class LauncherEvent : uint8_t {
#define TRACE_EVENT(name, number, values) name,
#include "launcher/trace_events.def"
};

/// Of the process, as callbacks of others carry no word of ours.
TraceLog& TheTrace();
/// Whether lines of the event would be written: worth asking before values are put together.
bool IsTraced(LauncherEvent event);

void WriteTrace(const ToldEvent<LauncherEvent>& told, int32_t instance, std::initializer_list<TemplateValue> values);

template <class... Values>
void TraceRun(int32_t instance, const ToldEvent<LauncherEvent>& told, const Values&... values) {
    WriteTrace(told, instance, {TemplateValue(values)...});
}
template <class... Values>
void Trace(const ToldEvent<LauncherEvent>& told, const Values&... values) {
    WriteTrace(told, kNoInstance, {TemplateValue(values)...});
}

/// A TraceCallback, for others that write to the same log.
int32_t TraceLine(int32_t number, const char* text, int32_t instance, const char* module, int32_t line);

}  // namespace weft::launcher
