#include "platform/base/log.h"

#include <mutex>

#include "host/files.h"
#include "host/immortal.h"
#include "host/process.h"
#include "host/threads.h"

namespace weft::platform {
namespace {

File OpenLog() {
    for (const char* variable : {"VRXPI_LOG", "QUILPI_LOG"})
        if (std::optional<std::string> path = GetVariable(variable)) return File(*path, FileMode::Create);
    return {};
}

struct Log {
    std::mutex lock;
    File file = OpenLog();
    const bool isOpen = file.IsOpen();
};

Log& TheLog() {
    static Immortal<Log> log;
    return *log;
}

[[maybe_unused]] const bool openedAtStart = TheLog().isOpen;

}  // namespace

bool IsLogOpen() {
    return TheLog().isOpen;
}

void WriteLog(std::string_view line) {
    std::string whole = LinePrefix().append(line).append("\n");
    std::lock_guard guard(TheLog().lock);
    TheLog().file.Write(whole);
}

std::string LinePrefix() {
    return FormatTemplate("<%03u-%03u>:\t", ProcessId(), ThreadId());
}

}  // namespace weft::platform
