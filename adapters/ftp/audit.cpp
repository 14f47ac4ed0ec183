/*
 * Writes a run's table of transferred files to its audit log: a head, then a row per file. Both
 * use one row template, so the columns line up. A flag on the run keeps the head from coming again
 * when a fetch is tried anew.
 */
#include "adapters/ftp/audit.h"

#include <utility>

#include "host/texts.h"

namespace weft::ftp {
namespace {

constexpr std::string_view kRow = "%-32.32s  %-10.10s  %-4.4s  %5.5s";

/// A number in the largest unit that it fills.
struct Amount {
    uint64_t number;
    char unit;

    // Divides only while the number exceeds the step, and drops the remainder: 5000 bytes become 4
    // K, 60 seconds stay 60s, and 61 give 1m.
    Amount(uint64_t count, uint64_t step, std::string_view units) : number(count), unit(units[0]) {
        for (units.remove_prefix(1); number > step && !units.empty(); units.remove_prefix(1)) {
            number /= step;
            unit = units[0];
        }
    }
};

}  // namespace

void WriteAuditHead(FtpRun& run, std::string_view purpose) {
    if (std::exchange(run.hasAuditHead, true)) return;
    const std::string line(32, '-');
    const auto write = [&](const std::string& text) { run.audit->Write(adapters::TraceLevel::Normal, text); };
    write(FormatTemplate("%s Host: %s\n", purpose, run.Complete(SplitFtpUrl(run.settings.url)).host));
    write(FormatTemplate(kRow, "Filename", " Filesize", "Time", "Retry"));
    write(FormatTemplate(kRow, line, line, line, line));
}

void WriteAuditRow(const FtpRun& run, std::string_view name, uint64_t size, std::chrono::seconds duration) {
    const Amount bytes(size, 1024, " KMG"), time(static_cast<uint64_t>(duration.count()), 60, "smh");
    run.audit->Print(adapters::TraceLevel::Normal, kRow, name,
                     FormatTemplate("%3.3d %cBytes", bytes.number, bytes.unit),
                     FormatTemplate("%3.3d%c", time.number, time.unit), FormatTemplate("%d  ", run.retries));
}

}  // namespace weft::ftp
