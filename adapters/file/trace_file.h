// The file adapter's trace: lines with the local time in front.
#pragma once

#include <mutex>
#include <string>
#include <string_view>

#include "host/files.h"
#include "host/texts.h"

namespace weft::fileadapter {

class TraceFile {
  public:
    /// Begins the file anew. An empty path turns the trace off.
    void Open(const std::string& path, std::string_view id);

    template <class... Values>
    void Print(std::string_view text, const Values&... values) {
        const std::lock_guard guard(lock_);
        if (file_) Write(FormatTemplate(text, values...));
    }

  private:
    void Write(std::string_view line);

    std::mutex lock_;
    File file_;
};

}  // namespace weft::fileadapter
