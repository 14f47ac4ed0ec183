#include "launcher/trace.h"

#include "host/immortal.h"
#include "host/paths.h"

namespace weft::launcher {
namespace {

constexpr TraceForm kForms[] = {
#define TRACE_EVENT(name, number, values) {number, values},
#include "launcher/trace_events.def"
};

}  // namespace

TraceLog& TheTrace() {
    static Immortal<TraceLog> log;
    return *log;
}

bool IsTraced(LauncherEvent event) {
    return TheTrace().Wants(kForms[static_cast<size_t>(event)].number);
}

void WriteTrace(const ToldEvent<LauncherEvent>& told, int32_t instance, std::initializer_list<TemplateValue> values) {
    if (!IsTraced(told.event)) return;
    const TraceForm& form = kForms[static_cast<size_t>(told.event)];
    const PathParts<std::string_view> file = SplitPath(std::string_view(told.where.file_name()));
    TheTrace().Write(form.number, FillTemplate(form.values, values), instance, file.base,
                     static_cast<int32_t>(told.where.line()));
}

int32_t TraceLine(int32_t number, const char* text, int32_t instance, const char* module, int32_t line) {
    return TheTrace().Write(number, TextView(text), instance, TextView(module), line);
}

}  // namespace weft::launcher
