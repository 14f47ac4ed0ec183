// The trace of the OpenPGP adapter: all that happens, or errors only.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "host/texts.h"
#include "platform/trace.h"

namespace weft::pgp {

class PgpTrace {
  public:
    /// False when the file cannot be written.
    bool Open(const std::string& path, bool appends, bool errorsOnly);
    bool IsOpen() const { return trace_ != nullptr; }

    template <class... Values>
    void Line(std::string_view text, const Values&... values) {
        if (trace_ && !errorsOnly_) Write(FormatTemplate(text, values...));
    }
    template <class... Values>
    void Error(std::string_view text, const Values&... values) {
        if (trace_) Write(FormatTemplate(text, values...));
    }

    /// Writes the lines around a method. Of one that failed, an errors-only trace gets the name, too.
    void Enter(const char* method);
    void Leave(const char* method, int code);

  private:
    void Write(const std::string& line) { trace_->Printf("%s", line.c_str()); }

    std::unique_ptr<CQpiTrace> trace_;
    bool errorsOnly_ = false;
};

}  // namespace weft::pgp
