/*
 * Wraps the platform's trace object, creating it only after a trial opening of the file has
 * succeeded, and drops ordinary lines when only errors are wanted.
 */
#include "adapters/pgp/pgp_trace.h"

#include "host/files.h"

namespace weft::pgp {

bool PgpTrace::Open(const std::string& path, bool appends, bool errorsOnly) {
    errorsOnly_ = errorsOnly;
    // A trace object never tells that its file cannot be opened.
    if (!File(path, FileMode::Append)) return false;
    trace_ =
        std::make_unique<CQpiTrace>(path.c_str(), appends ? QPI_TRACE_APPEND : QPI_TRACE_REPLACE, QPI_TRACE_DETAIL);
    // Passes through the same filter, so an errors-only trace starts without it.
    Line("TRACE ON");
    return true;
}

void PgpTrace::Enter(const char* method) {
    if (trace_ && !errorsOnly_) trace_->Entry(method);
}

void PgpTrace::Leave(const char* method, int code) {
    if (code != 0) Error("Error occured in the function - %s", method);
    if (trace_ && !errorsOnly_) trace_->Exit(method, code);
}

}  // namespace weft::pgp
