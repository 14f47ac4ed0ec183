// The summary log: what the Launcher runs, how it started, which maps failed, and what came of it all, for whoever is
// responsible for it. Written in the user's language; each start begins a new log.

#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "host/files.h"
#include "launcher/run_record.h"
#include "launcher/start_errors.h"
#include "launcher/statistics.h"
#include "launcher/watch.h"

namespace weft::launcher {

class SummaryLog {
  public:
    /// Each setting adds sections by letter: C configuration, S start, E errors, W warnings, H exit; "=" begins the
    /// file's path. Without any section there is no log, and standard error tells which maps failed or lost something;
    /// so it does while the log cannot be written.
    explicit SummaryLog(const std::vector<std::string>& settings);

    bool IsOn() const { return sections_ != 0; }
    /// Where it is told what fails.
    std::string Place() const { return IsOn() ? file_ : "/dev/stderr"; }

    void Configuration(const Watches& watches);
    void Started(const Watches& watches);
    void NotStarted(const StartErrors& errors);
    void RunEnds(const RunRecord& run);
    /// Something does not answer, and is tried again after this time.
    void RunWaits(const RunRecord& run, std::chrono::seconds time, std::string_view why);
    void HasWaited(const Watch& watch, int64_t seconds);
    /// Tells when that begins and ends.
    void JournalFails(bool fails);
    void Exits(const Figures& figures);
    /// Lines that others found worth telling.
    void Add(std::string_view text);

  private:
    enum Section : uint8_t { kErrors = 1, kWarnings = 2, kConfiguration = 4, kStart = 8, kExit = 16 };

    void Read(std::string_view setting);
    void KeepOld() const;
    void Header();
    bool Has(Section section) const { return (sections_ & section) != 0; }
    /// False when the log has not taken it.
    bool Write(const std::string& text);
    void TellWrongData(const RunRecord& run);
    void WriteLine(std::string_view now, const std::string& text);

    uint8_t sections_ = 0;
    std::string file_;
    File begun_;  ///< emptied and locked by who has it first; another Launcher with this log adds to it
    std::mutex lock_;
    std::atomic<bool> lacksJournal_ = false;
    bool isFailureTold_ = false;  ///< that it cannot be written, once
};

/// "0.1234": seconds with four decimals.
std::string RunTimeText(int64_t nanoseconds);
/// "1:01:01:01", "1:01:01" or "1:01": days, hours, minutes and seconds.
std::string DurationText(int64_t seconds);

}  // namespace weft::launcher
