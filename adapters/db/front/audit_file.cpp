/*
 * Builds one line from the adapter's properties and the outcome, and opens the file anew for each
 * call to write it. Whether that call empties the file or appends depends on who wrote first: the
 * run, remembered per file for the whole process, or the card or rule, remembered in the caller's
 * hasBegun.
 */
#include "adapters/db/front/audit_file.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "adapters/db/framework/properties.h"
#include "formats/adapters.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/texts.h"

namespace weft::db {
namespace {

/// Whether it is the first time that this run names the file.
bool IsFirstOfRun(int run, const std::string& file) {
    static std::mutex lock;
    static std::map<std::string, int> latest;
    const std::lock_guard guard(lock);
    // Run 7 names a new file: true. Again run 7: the stored 7 is equal, so false. Then run 8:
    // true, and 8 replaces 7.
    const auto [known, isNew] = latest.try_emplace(file, run);
    return isNew || std::exchange(known->second, run) != run;
}

std::string PlaceOf(QPIOBJ* adapter) {
    enum Context : int { kFirstSource = 14, kSource = 15, kTarget = 16 };
    const int context = IntegerOf(adapter, QPI_ADAPT_CONTEXT);
    // Only these contexts belong to a card whose number can be asked for; 16 with card 1 gives
    // "output 1".
    if (context < kFirstSource || context > kTarget) return "rule";
    QPIOBJ* card = nullptr;
    qpiAdaptGetCardObject(adapter, &card);
    return FormatTemplate("%s %d", context == kTarget ? "output" : "input", IntegerOf(card, QPI_CARD_NUMBER));
}

std::string WorkOf(QPIOBJ* adapter) {
    if (const std::string procedure = TextOf(adapter, DB_PROCEDURE); !procedure.empty())
        return "procedure " + procedure;
    if (const std::string table = TextOf(adapter, DB_TABLE); !table.empty()) return "table " + table;
    return TextOf(adapter, DB_STATEMENT);
}

}  // namespace

void WriteAudit(QPIOBJ* adapter, const AuditOptions& options, bool& hasBegun, AuditOutcome outcome) {
    if (options.file.empty()) return;
    QPIOBJ* map = MapOf(adapter);
    // The exchange sets hasBegun even when the file is appended to; with isOfRun it stays
    // untouched.
    const bool isFirst =
        options.isOfRun ? IsFirstOfRun(IntegerOf(map, QPI_MAP_INSTANCE), options.file) : !std::exchange(hasBegun, true);
    File file(options.file, isFirst && !options.appends ? FileMode::Create : FileMode::Append);
    const std::string mapPath = TextOf(map, QPI_MAP_MAP_NAME);
    std::string line =
        FormatTemplate("%s  %s  %s  %s  %s  %d rows  %s", CalendarText(LocalNow()), SplitPath(mapPath).base,
                       PlaceOf(adapter), TextOf(adapter, DB_SOURCE), WorkOf(adapter),
                       outcome == AuditOutcome::Failed ? 0 : IntegerOf(adapter, QPI_ADAPT_NUM_MESSAGES),
                       outcome == AuditOutcome::Done         ? "Success"
                       : outcome == AuditOutcome::RolledBack ? "Rolled back"
                                                             : TextOf(adapter, QPI_ERROR_MSG));
    // Statements and error texts may have several lines, but each call is to take up one.
    std::ranges::replace_if(
        line, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    file.Write(GetAdptMaskedCmd(line) + "\n");
}

}  // namespace weft::db
