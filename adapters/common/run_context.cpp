/*
 * Turns a caller's request, given as an EXITPARAM record or as a QPIOBJ adapter, into one
 * CallFacts, so that later steps seldom need to ask which way the run was called.
 * ParseAdapterCommand then fills the RunContext through the pointers that AddCommonOptions put
 * into the option table, and opens the trace and the audit. Keep rules, default folders and log
 * settings all read and change that same RunContext. The order is facts, run, option table,
 * parsing, and CloseAdapterLog last, which ends the work files while the trace can still take
 * lines about them.
 */
#include "adapters/common/run_context.h"

#include <algorithm>
#include <utility>

#include "adapters/common/run_start.h"
#include "formats/calls/map_environment.h"
#include "host/bytes.h"
#include "host/process.h"
#include "host/remarks.h"
#include "platform/object_values.h"

namespace weft::adapters {
namespace {

// Only 1 and 3 survive; a setting of 2, for example, becomes the zero value, which StartTrace
// reads as no trace at all.
CommonTrace CommonTraceOf(int32_t number) {
    const auto setting = CommonTrace(number);
    return setting == CommonTrace::Own || setting == CommonTrace::Shared ? setting : CommonTrace{};
}

// The result is only a view, so both FactsOf functions copy it into mapFolder in the same
// statement, while the path it was cut from still lives.
std::string_view FolderOf(std::string_view path) {
    return SplitPath(path).folder;
}

// Its own address tells LibraryFolder which loaded library is meant: the adapter's, not the
// program's. The slash is added so that a file name can follow directly, as it can after
// mapFolder.
std::string AdapterFolder() {
    return LibraryFolder(reinterpret_cast<const void*>(&AdapterFolder)) + "/";
}

// Relative names of option files, traces and audits are all resolved against this folder.
std::string DefaultFolder(const RunContext& run) {
    return run.facts.mapFolder.empty() ? AdapterFolder() : run.facts.mapFolder;
}

/// Without its comments, on one line. Empty when there is no such file.
std::string ReadOptionFile(const std::string& path) {
    const std::string text = ReadTextFile(path).value_or("");
    std::string options;
    for (size_t at = 0; at < text.size();) {
        // The last line may have no line break; min then turns npos into the end of the text.
        const size_t end = std::min(text.find_first_of("\r\n", at), text.size());
        const std::string_view line = std::string_view(text).substr(at, end - at);
        // Without a comment sign, find_first_of gives npos and the whole line is taken. The added
        // space keeps the last word of one line apart from the first of the next; the empty line
        // seen between "\r" and "\n" adds just one more space.
        options.append(line.substr(0, line.find_first_of("#;"))).append(" ");
        at = end + 1;
    }
    return options;
}

/// The command's own folder is the map's.
std::string OptionText(const RunContext& run, const std::string& source) {
    // Only a leading "@" names a file. What the file holds is returned as it is, so an "@" inside
    // it is not followed here.
    if (!source.starts_with('@')) return source;
    return ReadOptionFile(AbsolutePath(std::string_view(source).substr(1), DefaultFolder(run)));
}

// Letters in the keep text choose the side: "s" keeps the server copy, "l" the local files, "sl"
// both, and no letter means local. Flags are only raised here, never lowered, so the function can
// run again after each source of options.
void ApplyKeepRules(RunContext& run) {
    if (!run.keeps) return;
    if (run.keepText.find('s') != std::string::npos) run.keepsServer = true;
    if (run.keepText.find('l') != std::string::npos) run.keepsLocal = true;
    if (!run.keepsServer) run.keepsLocal = true;
}

/// Once all options are read: to them, "-keep" alone means the local files, whatever the card keeps.
void ApplyCardKeep(RunContext& run) {
    const CallFacts& facts = run.facts;
    // The object form has no call record and leaves here, as does a record of another size, for
    // which FactsOf did not read the success action.
    if (!facts.call || facts.call->dwSize != EXITPARAM_SIZE) return;
    // Checked before the card's own bit is applied below, or a card that keeps would bring on the
    // warning about the option.
    if (run.keeps && run.keepsServer)
        run.trace->Write(TraceLevel::Normal,
                         "Warning! 'keep' option is obsolete; select 'Keep Always' in the card options.");
    if (facts.successAction & OnSuccess::Keep) run.keepsServer = true;
}

/// False when the trace is wanted and cannot be written.
bool StartTrace(RunContext& run, const std::vector<OptionEntry>& options, const StartHooks& hooks) {
    // A trace needs both the option and a common trace setting of the map. Without either the
    // answer is still true, because ApplySettings opens the audit only after a true result.
    if (!run.traces || run.facts.commonTrace == CommonTrace{}) return true;
    const std::string folder = DefaultFolder(run);
    if (run.traceFile.empty()) run.traceFile = std::string(run.module.name) + ".qtr";
    run.traceFile = AbsolutePath(std::string_view(run.traceFile), folder);

    // A copy, so that the run's fields stay as the options left them.
    TraceOptions wanted = run.traceOptions;
    wanted.isNew = !run.traceAppends;
    // With errors only, the "Run Started" line is not taken, so each error must carry its own date
    // and time.
    if (wanted.errorsOnly) wanted.date = wanted.time = true;
    if (!run.trace->Open(run.traceFile, wanted)) return false;
    // Registered only once open, so that debug lines of this thread that belong to no run can find
    // it.
    SetCurrentTrace(run.trace);
    TraceRunStart(run, hooks.traceStarted);
    TraceOptionsUsed(*run.trace, options);
    return true;
}

// An audit that cannot be opened is reported in the trace but does not stop the run.
void StartAudit(RunContext& run, const StartHooks& hooks) {
    if (run.auditFile.empty()) run.auditFile = std::string(run.module.name) + ".log";
    run.auditFile = AbsolutePath(std::string_view(run.auditFile), DefaultFolder(run));
    if (run.audit->Open(run.auditFile, {.isNew = !run.auditAppends, .detail = run.auditDetail})) {
        WriteAuditBanner(run, hooks.auditName, hooks.auditStarted);
    } else {
        run.trace->Print(TraceLevel::Error, "Could not open audit log file '%s'.", run.auditFile);
    }
}

void ApplySettings(RunContext& run, const std::vector<OptionEntry>& options, const StartHooks& hooks) {
    // The map's shared trace overrules the command: tracing is on, the file is the map's, and
    // lines are appended, since starting anew would wipe out what other users of the file wrote.
    // This must come before StartTrace reads these fields.
    if (run.facts.commonTrace == CommonTrace::Shared) {
        run.traces = run.traceAppends = true;
        run.traceFile = run.facts.commonTraceFile;
    }
    // A call for help opens no logs; it only prepares the text.
    if (run.wantsHelp) {
        run.helpText = BuildHelpText(options);
        return;
    }
    if (StartTrace(run, options, hooks) && run.audits) StartAudit(run, hooks);
}

// Clearing the path makes a second close harmless: an empty path is neither kept nor deleted
// again.
void EndWorkFile(RunContext& run, std::string& path) {
    if (!path.empty()) KeepOrDeleteFile(*run.trace, run.keepsLocal, path);
    path.clear();
}

}  // namespace

CallFacts FactsOf(EXITPARAM& call, Direction direction) {
    CallFacts facts{.call = &call};
    // A command line that is present but empty still counts as the command; only a null one lets
    // the data of a get take its place.
    if (call.lpszCmdLine) {
        facts.command = call.lpszCmdLine;
    } else if (direction == Direction::Get && call.lpDataToApp) {
        // The data come with a length, so they are copied by count and need no closing zero.
        facts.command.assign(static_cast<const char*>(call.lpDataToApp), call.dwToLen);
    }
    facts.retryCount = call.uRetryCount;
    facts.retryInterval = call.uRetryInterval;
    facts.rollsBack = call.bRollback != 0;
    facts.dataSize = call.lpDataToApp ? call.dwToLen : 0;
    // The fields below belong to the full record only. For any other size they keep their
    // defaults: no map folder, so the adapter's own is used, and no common trace, so StartTrace
    // opens none.
    if (call.dwSize != EXITPARAM_SIZE) return facts;

    if (call.lpszMapDirectory) facts.mapFolder = FolderOf(call.lpszMapDirectory);
    facts.fetchUnit = call.uUnitSize;
    facts.inBursts = call.bBurst != 0;
    facts.fromRule = call.bFromRule != 0;
    facts.isSource = call.bSource != 0;
    facts.successAction = call.wCleanupAction;
    facts.commonTrace = CommonTraceOf(call.wCommonTraceSwitch);
    facts.commonTraceFile = TextView(call.szCommonTraceFile, sizeof call.szCommonTraceFile);
    return facts;
}

CallFacts FactsOf(QPIOBJ* adapter) {
    QPIOBJ* map = MapOf(adapter);
    CallFacts facts{.adapter = adapter};
    facts.command = TextOf(adapter, QPI_ADAPT_COMMAND_LINE);
    facts.mapFolder = FolderOf(TextOf(map, QPI_MAP_MAP_NAME));
    // The number of attempts counts only when retry is switched on; otherwise it stays 0, though
    // the interval is still copied.
    if (IntegerOf(adapter, QPI_ADAPT_RETRY))
        facts.retryCount = static_cast<uint32_t>(IntegerOf(adapter, QPI_ADAPT_RETRY_ATTEMPTS));
    facts.retryInterval = static_cast<uint32_t>(IntegerOf(adapter, QPI_ADAPT_RETRY_INTERVAL));
    facts.rollsBack = IntegerOf(adapter, QPI_ADAPT_ON_FAILURE) == kRollBack;
    facts.fetchUnit = static_cast<uint32_t>(IntegerOf(adapter, QPI_ADAPT_FETCH_UNIT));
    facts.inBursts = IntegerOf(CardOf(adapter), QPI_CARD_MODE) == 0;
    facts.successAction = static_cast<uint16_t>(IntegerOf(adapter, QPI_ADAPT_ON_SUCCESS));
    QPIOBJ* input = nullptr;
    int size = 0;
    // If either call fails, dataSize stays 0 and the trace says nothing about data.
    if (qpiAdaptGetInputStreamObject(adapter, &input) >= 0 && qpiStreamGetSize(input, &size) >= 0)
        facts.dataSize = static_cast<size_t>(size);
    // Without a map folder the common trace setting is not read, and so the run has no trace.
    if (facts.mapFolder.empty()) return facts;
    facts.commonTrace = CommonTraceOf(IntegerOf(map, QPI_MAP_COMMON_TRACE));
    facts.commonTraceFile = TextOf(map, QPI_MAP_COMMON_TRACE_FILE);
    return facts;
}

// Both logs exist from the start but are closed, so code may write to them before the options are
// read; such lines are dropped.
RunContext::RunContext(const ModuleFacts& ofModule, CallFacts given)
    : module(ofModule),
      facts(std::move(given)),
      trace(std::make_shared<TraceLog>(ofModule.name)),
      audit(std::make_shared<TraceLog>(ofModule.name)) {}

// The entries hold plain pointers to fields of the run, so the run must stay in place and outlive
// the table.
void AddCommonOptions(std::vector<OptionEntry>& options, RunContext& run) {
    TraceOptions& trace = run.traceOptions;
    // "-summary" and "-new" have no target: they name what holds anyway when "-verbose" and
    // "-append" are absent.
    const std::vector<OptionEntry> traceDetails = {
        {.name = "-verbose", .shortName = "-v", .help = "verbose", .given = &trace.detail},
        {.name = "-summary", .shortName = "-s", .help = "summary"},
        {.name = "-new", .shortName = "-n"},
        {.name = "-append", .shortName = "-+", .help = "append", .given = &run.traceAppends},
        {.name = "-showtime", .shortName = "-st", .given = &trace.time},
        {.name = "-showdate", .shortName = "-sd", .given = &trace.date},
        {.name = "-visual", .shortName = "-vi", .given = &trace.visual},
        {.name = "-err", .shortName = "-e", .help = "errors only", .given = &trace.errorsOnly},
        {.name = "-pgmr", .shortName = "-9", .given = &trace.debug},
        {.name = "-name", .shortName = "-nm", .value = &run.traceFile},
        {.name = "-extended", .shortName = "-z", .given = &trace.extended},
        {.name = "-showthreadid", .shortName = "-stid", .given = &trace.threadId},
        {.name = "-showprocessid", .shortName = "-spid", .given = &trace.processId}};
    const std::vector<OptionEntry> auditDetails = {
        {.name = "-verbose", .shortName = "-v", .help = "verbose", .given = &run.auditDetail},
        {.name = "-summary", .shortName = "-s", .help = "summary"},
        {.name = "-new", .shortName = "-n"},
        {.name = "-append", .shortName = "-+", .help = "append", .given = &run.auditAppends},
        {.name = "-name", .shortName = "-nm", .value = &run.auditFile}};
    // Short names count only within their parent option: "-s" means the server here, but summary
    // under "-trace" and "-audit".
    const std::vector<OptionEntry> kept = {
        {.name = "-local", .shortName = "-l", .help = "local files", .given = &run.keepsLocal},
        {.name = "-server", .shortName = "-s", .help = "files on the server", .given = &run.keepsServer}};
    // "-trace" and "-debug" share their targets, so either one switches on the same trace.
    const std::vector<OptionEntry> common = {
        {.name = "-audit",
         .shortName = "-a",
         .help = "audit file",
         .given = &run.audits,
         .value = &run.auditFile,
         .subOptions = auditDetails},
        {.name = "-keep",
         .shortName = "-k",
         .help = "keep files",
         .given = &run.keeps,
         .value = &run.keepText,
         .subOptions = kept},
        {.name = "-trace",
         .shortName = "-t",
         .help = "trace file",
         .given = &run.traces,
         .value = &run.traceFile,
         .subOptions = traceDetails},
        {.name = "-debug",
         .shortName = "-d",
         .given = &run.traces,
         .value = &run.traceFile,
         .subOptions = traceDetails},
        {.name = "-help", .shortName = "-?", .help = "this text", .given = &run.wantsHelp},
        {.name = "-echo",
         .help = "data, to the end of the command",
         .given = &run.hasEchoData,
         .value = &run.echoData,
         .takesRest = true}};
    options.insert(options.end(), common.begin(), common.end());
}

bool ParseAdapterCommand(RunContext& run, const std::vector<OptionEntry>& options, const StartHooks& hooks) {
    // An error left by an earlier run on this thread would otherwise be taken for this run's.
    ClearThreadError();
    if (run.facts.call) DumpExitParam(*run.facts.call);
    ResetOptions(options);
    const std::string name(run.module.name);
    // Without a map folder the last two name the same file, which is then read twice.
    const std::string defaults[] = {GetVariable(UpperAscii(name) + "_OPT").value_or(""),
                                    "@" + AdapterFolder() + name + ".ini", "@" + DefaultFolder(run) + name + ".ini"};
    std::string fault;
    const auto parse = [&](const std::string& source) {
        const std::string found = ParseOptions(OptionText(run, source), options);
        // Only the first fault is kept, but parsing goes on, so that a later source can still ask
        // for help or a trace.
        if (fault.empty()) fault = found;
    };
    for (const std::string& source : defaults) {
        parse(source);
        ApplyKeepRules(run);
    }
    parse(run.facts.command);
    // Done even after a fault, since the trace must be open for the error and for the card's
    // warning below.
    ApplySettings(run, options, hooks);
    ApplyKeepRules(run);
    ApplyCardKeep(run);
    if (fault.empty() || run.wantsHelp) return true;
    constexpr int32_t kNoSuchOption = -120;
    // The fault is a value of the template, so percent signs in it are not read as places.
    TraceErrorAndRecord(*run.trace, kNoSuchOption, "%s", fault);
    return false;
}

void CloseAdapterLog(RunContext& run, CloseMode mode) {
    // When the files are handed over, the work files and the audit are left alone; the trace is
    // closed all the same.
    if (!run.filesAreHandedOver) {
        EndWorkFile(run, run.workFile);
        EndWorkFile(run, run.secondWorkFile);
        if (run.audit->IsOpen()) {
            run.audit->Print(TraceLevel::Normal, "\nEND %s AUDIT", AuditName(run.module));
            run.audit->Close(CloseMode::Silent);
        }
    }
    // The lender of a connection learns here how its last use ended, though its own log stays as
    // it is.
    if (run.ownerTrace) run.ownerTrace->NoteClose(mode);
    run.trace->Close(mode);
    // A deferred trace stays registered as well as open, for the cleanup that follows.
    if (mode != CloseMode::Deferred) SetCurrentTrace(nullptr);
}

void KeepOrDeleteFile(TraceLog& trace, bool keep, const std::string& path) {
    const char* text = "Data in %s kept.";
    // RemoveFile's result is true on failure, hence the order of the two texts. A failure is only
    // traced, not recorded as the thread's error.
    if (!keep) text = RemoveFile(path) ? "Could not delete data in %s." : "Data in %s deleted.";
    trace.Print(TraceLevel::Normal, text, path);
}

// The retry interval is taken in seconds.
bool WaitForRetry(const RunContext& run, std::string_view why, bool isKeptOut) {
    const std::chrono::seconds time(run.facts.retryInterval);
    return isKeptOut ? WaitForRoom(time, why) : WaitToRetry(time, why);
}

void ReportAdapterStatus(const RunContext& run, const std::string& text) {
    if (text.empty()) return;
    if (run.facts.adapter) {
        if (QPIOBJ* map = MapOf(run.facts.adapter)) qpiMapReportStatus(map, text.c_str(), nullptr);
        return;
    }
    const EXITPARAM* call = run.facts.call;
    // The callback fields are read only from a full record, and a caller without a callback is
    // told nothing.
    if (!call || call->dwSize != EXITPARAM_SIZE || !call->lpfnMS) return;
    reinterpret_cast<MessageCallback>(call->lpfnMS)(nullptr, text.c_str(), static_cast<MAPSTATUS*>(call->lpMS));
}

}  // namespace weft::adapters
