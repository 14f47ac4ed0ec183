/*
 * Writes the opening lines of a run's trace and audit, and dumps call records and environment
 * variables for fault finding. TraceRunStart and WriteAuditBanner expect logs that the caller has
 * already opened, and run the adapter's hook at a fixed place among their own lines. DumpExitParam
 * instead chooses its own log, because it runs before the trace of the run is open. Command texts
 * and variables go through masking before they reach a log.
 */
#include "adapters/common/run_start.h"

#include <algorithm>
#include <iterator>

#include "formats/adapters.h"
#include "formats/secrets.h"
#include "host/process.h"
#include "host/product.h"

namespace weft::adapters {
namespace {

void TraceModule(RunContext& run) {
    TraceLog& trace = *run.trace;
    trace.Print(TraceLevel::Normal, "%s, Version %s", run.module.description, kProductVersion);
    trace.Print(TraceLevel::Normal, "%s", kProductName);
    trace.Write(TraceLevel::Normal, "Built for LINUX.");
    const std::string program = ProgramPath();
    // The path is kept in a local because the name is a view, which needs its text to stay alive
    // for the comparisons below.
    const std::string_view name = SplitPath(program).base;
    if (EqualFolded(name, "launcherapp")) trace.Print(TraceLevel::Normal, "Event Server is '%s'.", program);
    if (EqualFolded(name, "launcherservice")) trace.Print(TraceLevel::Normal, "Command Server is '%s'.", program);
}

// Shows the facts as FactsOf left them: a record that is not of full size gives a fetch unit of 0
// and "Integral", whatever its caller meant.
void TraceSettings(RunContext& run) {
    const CallFacts& facts = run.facts;
    run.trace->Print(TraceLevel::Normal, "Retry Count is %d. Retry Interval is %d. OnFailure is %s.", facts.retryCount,
                     facts.retryInterval, facts.rollsBack ? "Rollback" : "Commit");
    run.trace->Print(TraceLevel::Normal, "Fetch Unit is %d.  Card Mode is %s.", facts.fetchUnit,
                     facts.inBursts ? "Burst" : "Integral");
    if (facts.dataSize) run.trace->Print(TraceLevel::Normal, "Will process %d bytes of data.", facts.dataSize);
}

void DumpEnvironment(TraceLog& trace) {
    // Print would drop these lines by itself, but only after every variable had been read and
    // masked.
    if (!trace.Options().extended) return;
    trace.Write(TraceLevel::Extended, "Dumping environment block...");
    for (const std::string& entry : Variables()) trace.Print(TraceLevel::Extended, "  %s", MaskedVariable(entry));
    trace.Write(TraceLevel::Extended, "End Dump");
}

}  // namespace

std::string MaskedVariable(std::string_view entry) {
    // These two hold folders. They are tested before IsSecretName, so its opinion of their names
    // does not matter.
    constexpr std::string_view kFolders[] = {"PWD", "OLDPWD"};
    // The first "=" divides name and value, so "A=b=c" has the value "b=c". An entry without one
    // is returned unchanged.
    const size_t end = entry.find('=');
    if (end == entry.npos) return std::string(entry);
    const std::string_view name = entry.substr(0, end), value = entry.substr(end + 1);
    const bool isSecret = std::ranges::find(kFolders, name) == std::end(kFolders) && IsSecretName(name);
    // A secret name hides the whole value. Other values are still treated as commands, since an
    // option variable may carry a password among its options.
    return std::string(name).append("=").append(isSecret ? std::string(kMask) : GetAdptMaskedCmd(value));
}

// StartTrace calls this right after opening the log. With errors only, the hook still runs, but
// lines below error level are dropped.
void TraceRunStart(RunContext& run, const std::function<void()>& hook) {
    TraceModule(run);
    if (hook) hook();
    TraceSettings(run);
    run.trace->Print(TraceLevel::Normal, "Run Started at %s on %s.", TraceTime(), TraceDate());
    DumpEnvironment(*run.trace);
}

std::string AuditName(const ModuleFacts& module) {
    return UpperAscii(module.name);
}

void WriteAuditBanner(RunContext& run, std::string_view name, const std::function<void()>& hook) {
    TraceLog& audit = *run.audit;
    // The default name is a temporary that lives until Print returns, so the view chosen here
    // holds for this call and must not be stored.
    audit.Print(TraceLevel::Normal, "BEGIN %s AUDIT - VERSION %s [%s]", name.empty() ? AuditName(run.module) : name,
                kProductVersion, run.module.fileVersion);
    audit.Print(TraceLevel::Normal, "%s %s", TraceTime(), TraceDate());
    audit.Write(TraceLevel::Normal, "");
    if (hook) hook();
}

void DumpExitParam(const EXITPARAM& call) {
    // The debug file wins when it asks for records. Otherwise the lines go to the trace that an
    // earlier run on this thread registered, if it is open and takes debug lines, else to the
    // debug file. The shared pointer keeps the log alive throughout the dump.
    const std::shared_ptr<TraceLog> log = TheDebugFile().takesRecords ? TheDebugFile().log : CurrentTrace();
    if (!log->IsOpen()) return;
    // Field and place are joined into the template itself, so both must be fixed texts; whatever
    // comes from the caller goes in as the value.
    const auto line = [&log](std::string_view field, std::string_view place, auto value) {
        log->Print(TraceLevel::Debug, "  lpInput->" + std::string(field) + " = " + std::string(place), value);
    };
    const auto number = [&](std::string_view field, auto value) { line(field, "%d", value); };
    const auto address = [&](std::string_view field, const void* value) { line(field, "%p", value); };
    // A null pointer is shown as "(null)" and never reaches the masking.
    const auto text = [&](std::string_view field, const char* value) {
        line(field, "%s", value ? GetAdptMaskedCmd(value) : "(null)");
    };
    log->Write(TraceLevel::Debug, "Dumping EXITPARAM...");
    number("dwSize", call.dwSize);
    number("dwToLen", call.dwToLen);
    number("dwFromLen", call.dwFromLen);
    number("dwMapInstance", call.dwMapInstance);
    address("lpv", call.lpv);
    text("lpszCmdLine", call.lpszCmdLine);
    address("lpDataToApp", call.lpDataToApp);
    address("lpDataFromApp", call.lpDataFromApp);
    number("uRetryCount", call.uRetryCount);
    number("uRetryInterval", call.uRetryInterval);
    number("bRollback", call.bRollback);
    number("bCleanup", call.bCleanup);
    number("nReturn", call.nReturn);
    text("szErrMsg", call.szErrMsg);
    text("szFile", call.szFile);
    // A smaller record ends before these fields, and reading them would run past the caller's
    // memory.
    if (call.dwSize == EXITPARAM_SIZE) {
        address("lpMapHandle", call.lpMapHandle);
        address("lpInternal", call.lpInternal);
        address("lpCmdStruct", call.lpCmdStruct);
        address("lpAdaptParms", call.lpAdaptParms);
        address("lpContext", call.lpContext);
        address("lpWildcard", call.lpWildcard);
        address("lpfnMS", call.lpfnMS);
        address("lpMS", call.lpMS);
        number("dwWildcardSize", call.dwWildcardSize);
        text("lpszMapDirectory", call.lpszMapDirectory);
        number("wCardNum", call.wCardNum);
        // Shown in hexadecimal because the action is a set of bits.
        line("wCleanupAction", "%02x", call.wCleanupAction);
        line("wScope", "%02x", call.wScope);
        number("uUnitSize", call.uUnitSize);
        number("bBurst", call.bBurst);
        number("bFromRule", call.bFromRule);
        number("bSource", call.bSource);
        number("dwRecords", call.dwRecords);
    }
    log->Write(TraceLevel::Debug, "End Dump");
}

}  // namespace weft::adapters
