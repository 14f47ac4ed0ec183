/*
 * Writes log files that threads can share, and remembers for each thread which log is current.
 * Open either opens the file at once or, with errorsOnly, just stores the path, which Write opens
 * at the first error. A line is first checked by level and options, then given its prefix, cut to
 * length and written. The methods call one another while holding the lock, so it has to be
 * recursive.
 */
#include "adapters/common/trace_log.h"

#include "host/clock.h"
#include "host/immortal.h"
#include "host/notices.h"
#include "host/per_thread.h"
#include "host/process.h"
#include "host/threads.h"

namespace weft::adapters {
namespace {

// In bytes, counting prefix and brackets but not the line break.
constexpr size_t kLongestLine = 32768;

// A weak pointer, so being current does not keep a finished run's log alive.
std::weak_ptr<TraceLog>& TraceOfThread() {
    return PerThread<std::weak_ptr<TraceLog>>::Get();
}

// The second variable is looked at only when the first is missing or empty, so records are taken
// only through it. With neither set, the log stays closed and drops its lines.
DebugFile OpenDebugFile() {
    DebugFile debug{std::make_shared<TraceLog>()};
    std::string path = GetVariable("SS_DEBUG_FILE").value_or("");
    if (path.empty()) {
        path = GetVariable("SS_DEBUG_FILE_X").value_or("");
        debug.takesRecords = !path.empty();
    }
    if (!path.empty()) debug.log->Open(path, {.debug = true, .date = true, .time = true});
    return debug;
}

}  // namespace

std::string TraceDate() {
    const CalendarTime now = LocalNow();
    return FormatTemplate("%02d/%02d/%02d", now.month, now.day, now.year % 100);
}

std::string TraceTime() {
    const CalendarTime now = LocalNow();
    return FormatTemplate("%02d:%02d:%02d.%03d", now.hour, now.minute, now.second, now.millisecond);
}

bool TraceLog::Open(const std::string& path, const TraceOptions& options) {
    const std::lock_guard guard(lock_);
    // Stored before OpenFile, which reads both the options and the path.
    options_ = options;
    path_ = path;
    return options.errorsOnly || OpenFile();
}

bool TraceLog::OpenFile() {
    file_ = File(path_, FileMode::Append);
    // Cleared even if opening failed: Takes then refuses further lines, and the file is not tried
    // again for each error.
    path_.clear();
    if (!file_) return false;
    // Emptied while open for appending, so other logs that append to the same file go on at its
    // new end.
    if (options_.isNew) file_.Truncate(0);
    Print(TraceLevel::Debug, "[OpenLog: logfile %p opened.]", static_cast<const void*>(this));
    return true;
}

bool TraceLog::Takes(TraceLevel level) const {
    const std::lock_guard guard(lock_);
    if (!file_ && path_.empty()) return false;
    // A log still waiting for its file takes nothing but errors.
    if (options_.errorsOnly || !file_) return level == TraceLevel::Error;
    switch (level) {
        case TraceLevel::Detail:
            return options_.detail;
        case TraceLevel::Summary:
            return !options_.detail;
        case TraceLevel::Debug:
            return options_.debug;
        case TraceLevel::Extended:
            return options_.extended;
        default:
            return true;
    }
}

// With every option on, a prefix looks like "12/31/26 23:59:59.123 1234:5678 ", the process before
// the thread.
std::string TraceLog::Prefix() const {
    std::string prefix;
    if (options_.date) prefix += TraceDate() + " ";
    if (options_.time) prefix += TraceTime() + " ";
    if (options_.processId) prefix += FormatTemplate(options_.threadId ? "%04d:" : "%04d ", ProcessId());
    if (options_.threadId) prefix += FormatTemplate("%04d ", ThreadId());
    return prefix;
}

void TraceLog::Write(TraceLevel level, std::string_view text) {
    const std::lock_guard guard(lock_);
    // Checked again because callers may come here without Print.
    if (!Takes(level)) return;
    if (!file_ && !OpenFile()) return;
    std::string line(text);
    // Lines that bring their own bracket, such as "[OpenLog", are not wrapped twice.
    if (level == TraceLevel::Debug && !text.starts_with('[')) line = "[" + line + "]";
    line = Prefix() + line;
    if (line.size() > kLongestLine) line.resize(CutText(line, kLongestLine).size());
    // Line and break go out in one write, so that lines of other users of the file do not come
    // between them.
    file_.Write(line + "\n");
    if (options_.visual) Notify(module_, line);
}

void TraceLog::Close(CloseMode mode) {
    const std::lock_guard guard(lock_);
    // A log that met no error leaves no file, and after this it cannot open one.
    path_.clear();
    if (!file_) return;
    lastClose_ = mode;
    switch (mode) {
        case CloseMode::Silent:
            break;
        case CloseMode::Deferred:
            Print(TraceLevel::Normal, "Run Completed at %s on %s.  Cleanup deferred.", TraceTime(), TraceDate());
            break;
        case CloseMode::Completed:
            Print(TraceLevel::Normal, "Run Completed at %s on %s.", TraceTime(), TraceDate());
            break;
        case CloseMode::Terminated:
            Print(TraceLevel::Normal, "Run Terminated at %s on %s.", TraceTime(), TraceDate());
            break;
    }
    // Only a deferred close keeps the file open; a later close in another mode ends it.
    if (mode != CloseMode::Deferred)
        Print(TraceLevel::Debug, "[CloseLog: logfile %p closed.]", static_cast<const void*>(this));
    Write(TraceLevel::Normal, " ");
    if (mode != CloseMode::Deferred) file_.Close();
}

std::shared_ptr<TraceLog> CurrentTrace() {
    // Locking gives a share in the log, so it cannot vanish between the tests and the return.
    std::shared_ptr<TraceLog> log = TraceOfThread().lock();
    return log && log->IsOpen() && log->Options().debug ? log : TheDebugFile().log;
}

void SetCurrentTrace(const std::shared_ptr<TraceLog>& log) {
    TraceOfThread() = log;
}

const DebugFile& TheDebugFile() {
    // Set up once, at first use, so later changes to the variables have no effect.
    static Immortal<DebugFile> file(OpenDebugFile());
    return *file;
}

}  // namespace weft::adapters
