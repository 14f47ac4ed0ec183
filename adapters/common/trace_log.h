// The text files that an adapter's run writes: its trace, with lines of several levels, and its audit.
//
//     TraceLog trace;
//     trace.Open("/tmp/ftp.qtr", {.isNew = true, .detail = true});
//     trace.Print(TraceLevel::Normal, "Read %d bytes from %s.", size, name);
//     trace.Close(CloseMode::Completed);
//
// Logs may share a file, in other threads and processes, too: every line comes out whole, and a log that is begun anew
// is empty for all. Texts from outside are values of a template, never the template.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "host/files.h"
#include "host/texts.h"

namespace weft::adapters {

enum class TraceLevel {
    Normal,
    Detail,   ///< with -verbose
    Summary,  ///< without -verbose
    Error,
    Debug,     ///< with -pgmr, in brackets
    Extended,  ///< with -extended
};

struct TraceOptions {
    bool isNew = false;  ///< else lines are added to what is there
    bool detail = false, debug = false, extended = false;
    bool errorsOnly = false;  ///< the file is made for the first error
    bool visual = false;      ///< every line is also a notice
    bool date = false, time = false, processId = false, threadId = false;
};

/// How a run ends; the number is told when nobody knows it.
enum class CloseMode {
    Silent = 0,
    Deferred = 1,  ///< completed, its cleanup follows: the log stays open
    Completed = 2,
    Terminated = 100,
};

class TraceLog {
  public:
    /// The module is the caption of notices.
    explicit TraceLog(std::string_view module = {}) : module_(module) {}

    /// False when the file cannot be written.
    bool Open(const std::string& path, const TraceOptions& options);
    bool IsOpen() const {
        const std::lock_guard guard(lock_);
        return file_.IsOpen();
    }
    const TraceOptions& Options() const { return options_; }

    /// The line as it is.
    void Write(TraceLevel level, std::string_view line);
    template <class... Values>
    void Print(TraceLevel level, std::string_view text, const Values&... values) {
        if (Takes(level)) Write(level, FormatTemplate(text, values...));
    }

    void Close(CloseMode mode);
    CloseMode LastClose() const { return lastClose_; }
    /// For who lends this log's connection and must know how its last use ended.
    void NoteClose(CloseMode mode) { lastClose_ = mode; }

  private:
    bool Takes(TraceLevel level) const;
    bool OpenFile();
    std::string Prefix() const;

    mutable std::recursive_mutex lock_;
    std::string module_;
    std::string path_;  ///< of a log that waits for its first error
    File file_;
    TraceOptions options_;
    CloseMode lastClose_ = CloseMode::Silent;
};

/// The log to which the thread's debug lines go when they belong to no run: the last one registered that is still
/// open and takes such lines, else the debug file. Never null.
std::shared_ptr<TraceLog> CurrentTrace();
void SetCurrentTrace(const std::shared_ptr<TraceLog>& log);

/// A log for the whole process, named by the variable SS_DEBUG_FILE, or else SS_DEBUG_FILE_X, which also wants the
/// parameter records of all calls.
struct DebugFile {
    std::shared_ptr<TraceLog> log;
    bool takesRecords = false;
};
const DebugFile& TheDebugFile();

/// "12/31/26" and "23:59:59.123", by the machine's clock.
std::string TraceDate();
std::string TraceTime();

}  // namespace weft::adapters
