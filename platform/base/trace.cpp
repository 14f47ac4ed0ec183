#include "platform/trace.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <vector>

#include "host/files.h"
#include "host/immortal.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/threads.h"
#include "platform/base/entry.h"
#include "platform/base/log.h"
#include "platform/base/printf.h"

namespace weft::platform {

// --------------------------------------------------------------------------------------------------------------- Files

/// One file, shared by all traces that name it. An empty name is standard output.
class TraceFile {
  public:
    /// Where a line stands among those that begin and end a call.
    enum class LineKind { Within, Begin, End };

    explicit TraceFile(std::string name) : name_(std::move(name)) {}

    const std::string& Name() const { return name_; }
    /// Starting anew empties the file for everyone.
    void Open(bool isNew, bool append) {
        std::lock_guard guard(lock_);
        if (name_.empty() || (!isNew && append && file_)) return;
        file_ = File(name_, append ? FileMode::Append : FileMode::Create);
    }

    void WriteLine(std::string_view text, LineKind kind) {
        std::lock_guard guard(lock_);
        uintptr_t depth = reinterpret_cast<uintptr_t>(depth_.Get());
        if (kind == LineKind::End && depth) SetDepth(--depth);
        Write(LineStart(depth).append(text).append("\n"));
        if (kind == LineKind::Begin) SetDepth(depth + 1);
    }

    void WriteBytes(ByteView bytes) {
        std::string start = LineStart(reinterpret_cast<uintptr_t>(depth_.Get()));
        std::string out;
        size_t at = 0;
        do {
            out += start + FormatTemplate("%p  ", static_cast<const void*>(bytes.data() + at));
            if (at < bytes.size()) out += HexRow(bytes.subspan(at));
            out += "\n";
            at += kRow;
        } while (at < bytes.size());
        std::lock_guard guard(lock_);
        Write(out);
    }

  private:
    static constexpr size_t kRow = 16, kHalfRow = 8;

    static std::string HexRow(ByteView bytes) {
        std::string hex, characters;
        for (size_t i = 0; i < kRow; ++i) {
            bool isThere = i < bytes.size();
            hex += isThere ? FormatTemplate("%02X ", bytes[i]) : "?? ";
            bool isControl = isThere && (bytes[i] < ' ' || bytes[i] == 0x7F);
            characters += !isThere ? '?' : isControl ? '.' : static_cast<char>(bytes[i]);
            if ((i + 1) % kHalfRow == 0) hex += " ";
            if (i + 1 == kHalfRow) characters += " ";
        }
        return hex + characters;
    }
    std::string LineStart(uintptr_t depth) const {
        std::string start = LinePrefix();
        while (depth--) start += "|\t";
        return start;
    }
    void SetDepth(uintptr_t depth) { depth_.Set(reinterpret_cast<void*>(depth)); }
    void Write(std::string_view text) {
        if (!name_.empty()) {
            file_.Write(text);
            return;
        }
        std::fwrite(text.data(), 1, text.size(), stdout);
        std::fflush(stdout);
    }

    const std::string name_;
    std::mutex lock_;  ///< taken after the one of all files
    File file_;
    TlsSlot depth_;  ///< calls that the thread is in
};

namespace {

/// The open files of the process and how many traces use each.
class TraceFiles {
  public:
    TraceFile* Open(const std::string& name, bool append) {
        std::lock_guard guard(lock_);
        auto same = [&](const Shared& shared) { return EqualFolded(shared.file->Name(), name); };
        auto found = std::find_if(files_.begin(), files_.end(), same);
        bool isNew = found == files_.end();
        if (isNew) found = files_.insert(found, {std::make_unique<TraceFile>(name), 0});
        found->file->Open(isNew, append);
        ++found->users;
        return found->file.get();
    }
    void Close(TraceFile* file) {
        std::lock_guard guard(lock_);
        auto found = std::find_if(files_.begin(), files_.end(), [&](const Shared& s) { return s.file.get() == file; });
        if (--found->users == 0) files_.erase(found);
    }

  private:
    struct Shared {
        std::unique_ptr<TraceFile> file;
        int users;
    };
    std::mutex lock_;
    std::vector<Shared> files_;
};

TraceFiles& AllFiles() {
    static Immortal<TraceFiles> files;
    return *files;
}

}  // namespace
}  // namespace weft::platform

using namespace weft;
using namespace weft::platform;

// -------------------------------------------------------------------------------------------------------------- Traces

CQpiTrace::CQpiTrace() : CQpiBase(QPI_KIND_TRACE) {}

CQpiTrace::CQpiTrace(const char* name, int mode, int level) : CQpiBase(QPI_KIND_TRACE), level_(level) {
    deferred_ = {name ? name : "", mode};
}

CQpiTrace::~CQpiTrace() {
    Close();
}

int CQpiTrace::Open(const char* name, int mode, int level) {
    constexpr size_t kLongestPath = 2047;
    try {
        std::string path = name && *name ? AbsolutePath(NativePath(std::string(name)), CurrentFolder()) : "";
        if (path.size() > kLongestPath) return 0;
        Close();
        file_ = AllFiles().Open(path, mode == QPI_TRACE_APPEND);
    } catch (const std::bad_alloc&) {
        return 0;
    }
    level_ = level;
    return 1;
}

void CQpiTrace::Close() {
    if (file_) AllFiles().Close(std::exchange(file_, nullptr));
}

TraceFile* CQpiTrace::File() {
    if (!file_ && deferred_ && Open(deferred_->name.c_str(), deferred_->mode, level_))
        deferred_->mode = QPI_TRACE_APPEND;  // lines from before a Close stay
    return file_;
}

void CQpiTrace::Entry(const char* function) {
    if (!function || !File()) return;
    file_->WriteLine(FormatTemplate("[%s]", function), TraceFile::LineKind::Begin);
}

void CQpiTrace::Exit(const char* function, int code) {
    if (!function || !File()) return;
    const char* verdict = code == 0 ? "OK" : code < 0 ? "*** ERROR ***" : "-- warning --";
    file_->WriteLine(FormatTemplate("[%s] (rc = %d) %s", function, code, verdict), TraceFile::LineKind::End);
}

void CQpiTrace::Printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    VPrintf(format, arguments);
    va_end(arguments);
}

void CQpiTrace::Printf(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    VPrintf(level, format, arguments);
    va_end(arguments);
}

void CQpiTrace::VPrintf(const char* format, va_list arguments) {
    if (format && File()) file_->WriteLine(PrintfText(format, arguments), TraceFile::LineKind::Within);
}

void CQpiTrace::VPrintf(int level, const char* format, va_list arguments) {
    if (CheckLevel(level)) VPrintf(format, arguments);
}

void CQpiTrace::WriteBin(const void* data, unsigned length) {
    if (data && File()) file_->WriteBytes({static_cast<const uint8_t*>(data), length});
}

void CQpiTrace::WriteBin(int level, const void* data, unsigned length) {
    if (CheckLevel(level)) WriteBin(data, length);
}

// ---------------------------------------------------------------------------------------------------------------- In C

namespace {

/// Null for a handle that is no trace.
CQpiTrace* ToTrace(QPIOBJ* handle) {
    return QpiCheckObjectValid(handle, QPI_KIND_TRACE) == QPI_SUCCESS ? static_cast<CQpiTrace*>(handle) : nullptr;
}

template <class... Arguments>
QPIOBJ* NewTrace(Arguments... arguments) {
    try {
        return std::make_unique<CQpiTrace>(arguments...).release();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

}  // namespace

QPIOBJ* qpiTraceCreate() {
    return NewTrace();
}

QPIOBJ* qpiTraceCreateEx(const char* name, int mode, int level) {
    return NewTrace(name, mode, level);
}

int qpiTraceDestroy(QPIOBJ* trace) {
    int code = QpiCheckObjectValid(trace, QPI_KIND_TRACE);
    if (!code) std::unique_ptr<CQpiBase> owned(trace);
    return code;
}

int qpiTraceOpen(QPIOBJ* trace, const char* name, int mode, int level) {
    CQpiTrace* own = ToTrace(trace);
    return own && own->Open(name, mode, level);
}

void qpiTraceClose(QPIOBJ* trace) {
    if (CQpiTrace* own = ToTrace(trace)) own->Close();
}

void qpiTraceEntry(QPIOBJ* trace, const char* function) {
    if (CQpiTrace* own = ToTrace(trace)) own->Entry(function);
}

void qpiTraceExit(QPIOBJ* trace, const char* function, int code) {
    if (CQpiTrace* own = ToTrace(trace)) own->Exit(function, code);
}

void qpiTracePrintf(QPIOBJ* trace, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    qpiTraceVPrintf(trace, format, arguments);
    va_end(arguments);
}

void qpiTraceVPrintf(QPIOBJ* trace, const char* format, va_list arguments) {
    if (CQpiTrace* own = ToTrace(trace)) own->VPrintf(format, arguments);
}

void qpiTraceWriteBin(QPIOBJ* trace, const void* data, unsigned length) {
    if (CQpiTrace* own = ToTrace(trace)) own->WriteBin(data, length);
}

void qpiTracePrintfEx(QPIOBJ* trace, int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    qpiTraceVPrintfEx(trace, level, format, arguments);
    va_end(arguments);
}

void qpiTraceVPrintfEx(QPIOBJ* trace, int level, const char* format, va_list arguments) {
    if (CQpiTrace* own = ToTrace(trace)) own->VPrintf(level, format, arguments);
}

void qpiTraceWriteBinEx(QPIOBJ* trace, int level, const void* data, unsigned length) {
    if (CQpiTrace* own = ToTrace(trace)) own->WriteBin(level, data, length);
}

int qpiTraceCheckLevel(QPIOBJ* trace, int level) {
    CQpiTrace* own = ToTrace(trace);
    return own && own->CheckLevel(level);
}
