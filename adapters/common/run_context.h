// One run of an adapter: what its caller says of it, the options that all adapters share, its logs and work files.
//
// An adapter derives its own run from RunContext, adds its options to the common ones and works in it:
//
//     struct BatchRun : RunContext {
//         explicit BatchRun(CallFacts facts) : RunContext(kModule, std::move(facts)) {}
//         std::string command;
//     };
//     auto run = std::make_shared<BatchRun>(FactsOf(*call, Direction::Get));
//     std::vector<OptionEntry> options = {{.name = "-cmd", .shortName = "-c", .value = &run->command}};
//     AddCommonOptions(options, *run);
//     ParseAdapterCommand(*run, options);                    // also opens the trace and the audit file
//     ...
//     CloseAdapterLog(*run, CloseMode::Completed);           // also ends its work files
//     SetAdapterError(call, 0, "OK");
//
// A run whose connection others use lends them its trace, too: logs and runs are shared pointers.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/common/options.h"
#include "adapters/common/trace_log.h"
#include "formats/calls/card_info.h"
#include "formats/calls/exit_param.h"
#include "platform/objects.h"

namespace weft::adapters {

/// What an adapter library says of itself.
struct ModuleFacts {
    std::string_view name;  ///< of its library, without "lib": its option files, variable and default logs are named so
    std::string_view fileVersion;
    std::string_view description;
};

enum class Direction { Get, Put };

/// The values of the map's common trace setting that open a file; any other opens none.
enum class CommonTrace : uint16_t { Own = 1, Shared = 3 };

/// What the caller says of a run, whichever way it calls.
struct CallFacts {
    EXITPARAM* call = nullptr;  ///< of an adapter of the old form
    QPIOBJ* adapter = nullptr;  ///< of one with objects
    std::string command;
    std::string mapFolder;  ///< with its last separator; empty when not told
    uint32_t retryCount = 0, retryInterval = 0;
    bool rollsBack = false;
    uint32_t fetchUnit = 0;
    bool inBursts = false, fromRule = false, isSource = false;
    size_t dataSize = 0;
    uint16_t successAction = 0;  ///< bits of OnSuccess
    CommonTrace commonTrace = {};
    std::string commonTraceFile;
};

/// Without a command the data of a get are the command, never those of a put.
CallFacts FactsOf(EXITPARAM& call, Direction direction);
CallFacts FactsOf(QPIOBJ* adapter);

struct RunContext {
    RunContext(const ModuleFacts& module, CallFacts facts);
    virtual ~RunContext() = default;

    const ModuleFacts module;
    CallFacts facts;

    std::shared_ptr<TraceLog> trace, audit;  ///< never null
    std::shared_ptr<TraceLog> ownerTrace;    ///< of the run whose connection is used here; null when it is our own

    /// Deleted at the end of the run unless they are to be kept.
    std::string workFile, secondWorkFile;
    bool keepsLocal = false;   ///< the work files
    bool keepsServer = false;  ///< the copy at the other end
    bool filesAreHandedOver = false;

    std::string echoData;
    bool hasEchoData = false;
    bool wantsHelp = false;
    std::string helpText;

    // As the common options say.
    bool traces = false, audits = false, keeps = false;
    bool traceAppends = false, auditAppends = false, auditDetail = false;
    std::string traceFile, auditFile, keepText;
    TraceOptions traceOptions;
};

/// Behind the adapter's own, so that those win where both have a short form.
void AddCommonOptions(std::vector<OptionEntry>& options, RunContext& run);

struct StartHooks {
    std::function<void()> traceStarted;  ///< writes what the adapter tells of itself
    std::function<void()> auditStarted;
    std::string_view auditName = {};  ///< in place of the module's
};

/// Reads the options from the variable <MODULE>_OPT, the files <module>.ini beside the library and beside the map, and
/// the adapter's command, each of which may be "@" and a file; later ones count. Then opens the logs. False, with the
/// thread's recorded error, when no option takes a word of them: nothing may be done then.
[[nodiscard]] bool ParseAdapterCommand(RunContext& run, const std::vector<OptionEntry>& options,
                                       const StartHooks& hooks = {});

/// Ends the run's work files and logs. With CloseMode::Deferred its trace stays open for the cleanup call.
void CloseAdapterLog(RunContext& run, CloseMode mode);

void KeepOrDeleteFile(TraceLog& trace, bool keep, const std::string& path);

/// The pause between two attempts; `why` the last one failed. False when the run is to end in it.
/// One whom the server did not let in goes on as soon as an idle connection to it could be ended.
bool WaitForRetry(const RunContext& run, std::string_view why, bool isKeptOut = false);

/// Tells whoever watches the map. Nothing for an empty text.
void ReportAdapterStatus(const RunContext& run, const std::string& text);

/// "***" in place of the value of variables that hold secrets, and of passwords in option variables.
std::string MaskedVariable(std::string_view entry);

// ------------------------------------------------------------------------------------------------------------- Results

/// The text, as results are told between programs: "Incorrect_Arguments".
struct AdapterError {
    int32_t code = 0;
    std::string message;
};

/// Remembers what went wrong, for the result that the thread's run gives: the first failure stays.
void RecordThreadError(int32_t code, std::string_view message);
void ClearThreadError();
template <class... Values>
void TraceErrorAndRecord(TraceLog& trace, int32_t code, std::string_view text, const Values&... values) {
    const std::string message = FormatTemplate(text, values...);
    trace.Write(TraceLevel::Error, message);
    RecordThreadError(code, message);
}

/// The remembered failure when it is at least as bad, else the given one; nothing is remembered any more.
AdapterError WorstError(int32_t code, std::string_view message);
/// Puts the worst one into the record.
void SetAdapterError(EXITPARAM* call, int32_t code, std::string_view message);

}  // namespace weft::adapters
