/* Trace files: lines with process and thread, indented by the depth of calls.
 *
 *     QPIOBJ* trace = qpiTraceCreateEx("/tmp/http.log", QPI_TRACE_APPEND, QPI_TRACE_INFO);
 *     qpiTraceEntry(trace, "Connect");
 *     qpiTracePrintfEx(trace, QPI_TRACE_DETAIL, "host %s", host);
 *     qpiTraceExit(trace, "Connect", 0);
 *     qpiTraceDestroy(trace);
 *
 * All trace objects of a process that name the same file (ignoring case) share it. A trace never disturbs its caller:
 * a file that cannot be opened, or a handle that is no trace, gets no lines, and no last error is set. Formats are
 * those of printf, except that %p gives 16 upper-case digits without "0x", and %S takes a UTF-16 text.
 */
#pragma once

#include <stdarg.h>

#include "host/export.h"
#include "platform/objects.h"

enum { QPI_TRACE_REPLACE = 0, QPI_TRACE_APPEND = 1 }; /* modes */
enum {                                                /* levels: a trace takes lines up to its own */
       QPI_TRACE_ERRORS = 20,
       QPI_TRACE_WARNINGS = 30,
       QPI_TRACE_INFO = 40,
       QPI_TRACE_DETAIL = 100
};

#ifdef __cplusplus
extern "C" {
#endif

WEFT_EXPORT QPIOBJ* qpiTraceCreate(void);
/* Opens the file with the first line. A null name is standard output. */
WEFT_EXPORT QPIOBJ* qpiTraceCreateEx(const char* name, int mode, int level);
WEFT_EXPORT int qpiTraceDestroy(QPIOBJ* trace);
/* 1 or 0. */
WEFT_EXPORT int qpiTraceOpen(QPIOBJ* trace, const char* name, int mode, int level);
WEFT_EXPORT void qpiTraceClose(QPIOBJ* trace);
WEFT_EXPORT void qpiTraceEntry(QPIOBJ* trace, const char* function);
WEFT_EXPORT void qpiTraceExit(QPIOBJ* trace, const char* function, int code);
WEFT_EXPORT void qpiTracePrintf(QPIOBJ* trace, const char* format, ...);
WEFT_EXPORT void qpiTraceVPrintf(QPIOBJ* trace, const char* format, va_list arguments);
WEFT_EXPORT void qpiTraceWriteBin(QPIOBJ* trace, const void* data, unsigned length);
WEFT_EXPORT void qpiTracePrintfEx(QPIOBJ* trace, int level, const char* format, ...);
WEFT_EXPORT void qpiTraceVPrintfEx(QPIOBJ* trace, int level, const char* format, va_list arguments);
WEFT_EXPORT void qpiTraceWriteBinEx(QPIOBJ* trace, int level, const void* data, unsigned length);
/* Non-zero when lines of this level are written. */
WEFT_EXPORT int qpiTraceCheckLevel(QPIOBJ* trace, int level);

#ifdef __cplusplus
}

#include <optional>
#include <string>

namespace weft::platform {
class TraceFile;
}

class WEFT_EXPORT CQpiTrace : public CQpiBase {
  public:
    CQpiTrace();
    CQpiTrace(const char* name, int mode, int level);
    ~CQpiTrace() override;

    int Open(const char* name, int mode, int level);
    void Close();
    int CheckLevel(int level) const { return level_ >= level; }

    void Entry(const char* function);
    void Exit(const char* function, int code);
    void Printf(const char* format, ...);
    void Printf(int level, const char* format, ...);
    void VPrintf(const char* format, va_list arguments);
    void VPrintf(int level, const char* format, va_list arguments);
    void WriteBin(const void* data, unsigned length);
    void WriteBin(int level, const void* data, unsigned length);

  private:
    /// The file, opened now when that was put off; null when there is none.
    weft::platform::TraceFile* File();

    struct Deferred {
        std::string name;
        int mode;
    };
    std::optional<Deferred> deferred_;
    weft::platform::TraceFile* file_ = nullptr;
    int level_ = 0;
};

/// Writes an error line at the end of a scope that failed.
class CQpiTraceFunc {
  public:
    CQpiTraceFunc(CQpiTrace* trace, const char* function, int code = 0)
        : function_(function), code_(code), trace_(trace) {}
    CQpiTraceFunc(const CQpiTraceFunc&) = delete;
    ~CQpiTraceFunc() {
        if (trace_ && code_ < 0) trace_->Printf("*ERR: in %s (%d)", function_, code_);
    }
    void SetRC(int code) { code_ = code; }

  private:
    const char* function_;
    int code_;
    CQpiTrace* trace_;
};

#endif
