#include "launcher/trace.h"

#include "host/immortal.h"
#include "host/paths.h"
#include "host/texts.h"

namespace weft::launcher {

TraceLog& TheTrace() {
    static Immortal<TraceLog> log;
    return *log;
}

void Trace(int32_t number, const std::string& text, int32_t instance, std::source_location where) {
    const PathParts<std::string_view> file = SplitPath(std::string_view(where.file_name()));
    TheTrace().Write(number, text, instance, file.base, static_cast<int32_t>(where.line()));
}

int32_t TraceLine(int32_t number, const char* text, int32_t instance, const char* module, int32_t line) {
    return TheTrace().Write(number, TextView(text), instance, TextView(module), line);
}

}  // namespace weft::launcher
