/*
 * Starts the trace file and writes its lines; Write takes no lock itself, since Open and Print
 * call it while holding the mutex, which cannot be locked twice.
 */
#include "adapters/file/trace_file.h"

#include "host/clock.h"

namespace weft::fileadapter {

void TraceFile::Open(const std::string& path, std::string_view id) {
    const std::lock_guard guard(lock_);
    file_ = File();
    if (path.empty()) return;
    file_ = File(path, FileMode::Append);
    if (!file_) return;
    file_.Truncate(0);
    Write("FILEADAPTER TRACE ID: " + std::string(id) + "\n\n");
}

void TraceFile::Write(std::string_view line) {
    file_.Write(CalendarText(LocalNow()) + " : " + std::string(line) + "\n");
}

}  // namespace weft::fileadapter
