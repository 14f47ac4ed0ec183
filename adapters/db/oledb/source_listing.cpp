// The list of data sources. Two variables are for machines where it takes long.
//
//     KYX_OLEDB_LISTING_TIMEOUT_IN_SECONDS=5    after a listing that took so long the process keeps its result
//     KYX_OLEDB_LISTING_TRACE_FILENAME=FILE     tells what was listed, and how long it took

#include <chrono>
#include <mutex>
#include <optional>

#include "adapters/db/framework/driver.h"
#include "adapters/db/odbc/handles/handles.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/process.h"
#include "host/texts.h"

namespace weft::db {
namespace {

std::string Timestamp() {
    constexpr int kCentury = 100;
    const CalendarTime now = LocalNow();
    return FormatTemplate("%02d/%02d/%02d %02d:%02d:%02d", now.month, now.day, now.year % kCentury, now.hour,
                          now.minute, now.second);
}

}  // namespace

int ListSources(std::vector<std::string>& names) {
    using Clock = std::chrono::steady_clock;
    static std::mutex lock;
    static std::optional<std::vector<std::string>> kept;
    static int calls = 0;
    const std::lock_guard guard(lock);
    const int timeout = atoi(GetVariable("KYX_OLEDB_LISTING_TIMEOUT_IN_SECONDS").value_or("5").c_str());
    const std::optional<std::string> path = GetVariable("KYX_OLEDB_LISTING_TRACE_FILENAME");
    File trace = path ? File(*path, ++calls > 1 ? FileMode::Append : FileMode::Create) : File();
    const auto tell = [&](const char* text, const auto&... values) {
        if (trace) trace.Write(FormatTemplate(text, values...) + "\n");
    };
    tell("Enter SQL Server database listing.");
    tell("Timestamp = %s, Invocation Count = %d, Requery Timeout (in secs) = %d", Timestamp(), calls, timeout);
    if (kept) {
        tell("Re-using the previous listing results of %d entries.", kept->size());
        names = *kept;
    } else {
        const Clock::time_point begin = Clock::now();
        names = DataSources();
        const auto elapsed = Clock::now() - begin;
        tell("The SQL Server Database listing elapsed time in millisecs: %d, end time: %s",
             std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count(), Timestamp());
        if (elapsed >= std::chrono::seconds(timeout)) kept = names;
    }
    if (!names.empty()) tell("The SQL Server Listing follows: ");
    for (const std::string& name : names) tell("   %s", name);
    tell("Exiting = %s", Timestamp());
    return 0;
}

}  // namespace weft::db
