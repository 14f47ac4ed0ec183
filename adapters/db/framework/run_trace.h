// The trace of a card's or rule's run against a database.

#pragma once

#include <string_view>

#include "adapters/db/database_adapter.h"
#include "host/texts.h"

namespace weft::db {

class RunTrace {
  public:
    RunTrace() = default;
    explicit RunTrace(const DBSETTINGS& settings) : trace_(settings.hTrace), mode_(settings.dwTraceMode) {}

    template <class... Values>
    void Line(std::string_view text, const Values&... values) const {
        if ((mode_ & kEverything) != 0) Write(FormatTemplate(text, values...));
    }
    /// Also when only errors are traced.
    template <class... Values>
    void Error(std::string_view text, const Values&... values) const {
        if (mode_ != 0) Write(FormatTemplate(text, values...));
    }
    bool ShowsValues() const { return mode_ == kEverything; }

  private:
    static constexpr uint32_t kEverything = 1;

    void Write(const std::string& line) const;

    QPIOBJ* trace_ = nullptr;
    uint32_t mode_ = 0;
};

/// What is asked of the database, and how it ends: the first lines of a run.
void TraceRunDescription(QPIOBJ* adapter, const RunTrace& trace);

}  // namespace weft::db
