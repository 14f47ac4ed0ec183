#include "adapters/db/framework/run_trace.h"

#include <algorithm>
#include <utility>

#include "adapters/db/framework/driver.h"
#include "adapters/db/framework/properties.h"
#include "host/product.h"
#include "platform/trace.h"

namespace weft::db {
namespace {

using Name = std::pair<int, std::string_view>;

std::string_view Find(std::span<const Name> names, int value) {
    const auto found = std::ranges::find(names, value, &Name::first);
    return found == names.end() ? std::string_view() : found->second;
}

constexpr Name kContexts[] = {
    {14, "Context: Input Card"}, {15, "Context: Input Card(Event)"}, {16, "Context: Output Card"}, {17, "GET Function"},
    {18, "PUT Function"},        {19, "DBLOOKUP Function"},          {20, "DBQUERY Function"}};
constexpr Name kScopes[] = {{CardScope::Map, "Map"}, {CardScope::Burst, "Burst"}, {CardScope::Card, "Card"}};
constexpr Name kFailures[] = {{1, "Rollback"}, {2, "Commit"}};
constexpr Name kSourceSuccesses[] = {
    {OnSuccess::Keep, "Keep"}, {OnSuccess::Delete, "Delete"}, {OnSuccess::WithContent, "Keep On Content"}};
constexpr Name kTargetSuccesses[] = {{OnSuccess::Keep, "Create"},
                                     {OnSuccess::Delete, "Do Not Create"},
                                     {OnSuccess::WithContent, "Create On Content"},
                                     {OnSuccess::Append, "Append"},
                                     {OnSuccess::Update, "Update"}};
constexpr int kTargetCard = 16;

/// How the source is told, by the number of the type; the first one serves all others.
struct SourceLines {
    int type;
    const char *source, *user, *password;
};
constexpr int kSybase = 6;
constexpr const char* kServer = "Server\\\\Database: %s";
constexpr SourceLines kSources[] = {
    {0, "Datasource : %s", "UserID     : %s", "Password   : *****"},
    {5, "Host string: %s", "UserID     : %s", "Password   : *****"},
    {kSybase, kServer, "Userid            : %s", "Password          : *****"},
    {3, "Datalink: %s", "UserId  : %s", "Password: *****"},
    {7, kServer, "UserId          : %s", "Password        : *****"},
    {34, kServer, "UserId          : %s", "Password        : *****"},
};

}  // namespace

void RunTrace::Write(const std::string& line) const {
    if (trace_) qpiTracePrintf(trace_, "%s", line.c_str());
}

void TraceRunDescription(QPIOBJ* adapter, const RunTrace& trace) {
    trace.Line("Database adapter: %s Version %s", kDatabaseName, kProductFullLabel);
    const DBSETTINGS* settings = SettingsOf(adapter);
    const uint32_t flags = settings ? settings->dwFlags : 0;
    const int context = IntegerOf(adapter, QPI_ADAPT_CONTEXT), commitAfter = IntegerOf(adapter, DB_COMMIT_AFTER);
    const std::string scope = (flags & DB_COMMIT_CARD) != 0 ? "Card (-CCARD command was specified)"
                              : (flags & DB_COMMIT_STATEMENTS) != 0
                                  ? FormatTemplate("Statement (-CSTMT command was specified, Count: %d)", commitAfter)
                                  : std::string(Find(kScopes, IntegerOf(adapter, QPI_ADAPT_SCOPE)));
    trace.Line("%s, Transaction scope: %s", Find(kContexts, context), scope);
    if (context <= kTargetCard) {
        const std::span<const Name> successes =
            context == kTargetCard ? std::span<const Name>(kTargetSuccesses) : std::span<const Name>(kSourceSuccesses);
        trace.Line("On Failure: %s, On Success: %s", Find(kFailures, IntegerOf(adapter, QPI_ADAPT_ON_FAILURE)),
                   Find(successes, IntegerOf(adapter, QPI_ADAPT_ON_SUCCESS)));
    }
    const auto has = [&](DatabaseFlag flag) { return (flags & flag) != 0; };
    const auto rows = IntegerOf(adapter, DB_ROW_COUNT);
    const std::string badData = TextOf(adapter, DB_BAD_DATA_FILE);
    if (has(DB_UPDATE)) trace.Line("UPDATE%s mode specified", has(DB_NO_INSERT) ? " ONLY" : "");
    if (rows > 0) trace.Line("Row Count: %d", rows);
    if (const std::string trigger = TextOf(adapter, DB_TRIGGER); !trigger.empty())
        trace.Line("TRIG command specified, value: %s", trigger);
    if (IntegerOf(adapter, QPI_ADAPT_GLOBAL_TX) != 0) trace.Line("Global transaction usage (-GTX was specified)");
    if (const int audit = IntegerOf(adapter, DB_AUDIT); audit != 0) {
        constexpr int kOfRun = 2;
        trace.Line("AUDIT command specified%s%s, file: %s", (audit & kOfRun) != 0 ? ", global mode" : "",
                   IntegerOf(adapter, DB_AUDIT_APPENDS) != 0 ? ", append mode" : "", TextOf(adapter, DB_AUDIT_FILE));
    }
    if (has(DB_KEEP_BAD_DATA)) {
        trace.Line("BADDATA command specified%s, file: %s", has(DB_APPEND_BAD_DATA) ? ", append mode" : "", badData);
    }
    trace.Line("TRACE command specified%s, file: %s", has(DB_APPEND_TRACE) ? ", append mode" : "",
               TextOf(adapter, DB_TRACE_FILE));
    if (has(DB_DELETE_FIRST)) trace.Line("DELETE command specified");
    const auto known = std::ranges::find(kSources, IntegerOf(adapter, DB_TYPE), &SourceLines::type);
    const SourceLines& source = known == std::end(kSources) ? kSources[0] : *known;
    const std::pair<int, const char*> texts[] = {{DB_TABLE, "Table name: %s"},
                                                 {DB_PROCEDURE, "Procedure name: %s"},
                                                 {DB_SOURCE, source.source},
                                                 {DB_USER, source.user}};
    for (const auto& [property, text] : texts) {
        std::string value = TextOf(adapter, property);
        if (property == DB_SOURCE && source.type == kSybase)
            value = TextOf(adapter, DB_SERVER) + "\\\\" + TextOf(adapter, DB_DATABASE);
        if (!value.empty()) trace.Line(text, value);
    }
    trace.Line(source.password);
}

}  // namespace weft::db
