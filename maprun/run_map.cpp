// RunMap and its kin: one call, one command line.

#include <span>

#include "formats/run_codes.h"
#include "host/blocks.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/texts.h"
#include "maprun/command_line.h"
#include "maprun/command_parser.h"
#include "maprun/outcome.h"
#include "maprun/progress_window.h"
#include "maprun/runner.h"

namespace weft::maprun {
namespace {

// Runs the maps of one command line for callers from C. RunMap, DebugMap and ProfileMap differ
// only in what they hand to Run, which answers through the caller's EXITPARAM; ServeMaps goes
// through Serve, which answers through callbacks. Both ways fill a RunCall, let the command line
// add its maps and switches to it, and then give the maps to RunOneMap in order. The code of the
// last map that ran is the result of the call. Exceptions thrown during a run are turned into run
// codes here.
constexpr size_t kLongestMessage = 90;

/// Fills the call from what the caller hung on its record.
void TakeCaller(const EXITPARAM& parameters, RunCall& call) {
    // Several flags may be set at once, so the order of the tests decides: RUN goes before the
    // launcher, and the launcher before the command server.
    const uint8_t flags = parameters.byCallerFlags;
    call.caller = flags & EXIT_CALLER_RUN              ? Caller::RunFunction
                  : flags & EXIT_CALLER_LAUNCHER       ? Caller::Launcher
                  : flags & EXIT_CALLER_COMMAND_SERVER ? Caller::CommandServer
                                                       : Caller::Program;
    call.platform = call.caller == Caller::RunFunction     ? " RUN Function for Linux"
                    : call.caller == Caller::CommandServer ? " Command Server for Linux"
                                                           : " Platform API for Linux";
    // Only these flags say that lpv points to a RunCallerRecord; without them it is not read.
    const bool hasRecord = flags & (EXIT_CALLER_RUN | EXIT_CALLER_LAUNCHER | EXIT_CALLER_MAP_GIVEN);
    const auto* caller = hasRecord ? static_cast<const RunCallerRecord*>(parameters.lpv) : nullptr;
    call.names = LibraryNames();
    call.dump = DumpExit::Find(false);
    call.mapInstance = static_cast<int32_t>(parameters.dwMapInstance);
    if (!caller) return;
    call.prepared = caller->lpMapEntry;
    // The function may still be null here: then OpenWindow puts that of a window in its place.
    if (flags & EXIT_CALLER_MAP_GIVEN && caller->bOwnStatus) {
        call.status = caller->lpfnStatus;
        call.statusRecord = caller->lpStatus;
    }
    // Only a RUN shares the files and the lock of the map that called it. For others both stay
    // null.
    if (call.caller != Caller::RunFunction) return;
    call.parent = static_cast<RunFiles*>(caller->lpParentRun);
    call.lock = static_cast<CriticalSection*>(caller->lpLock);
}

// A length other than 0 counts as it is, so the text may hold zero bytes; with 0 it ends at its
// first one. The view borrows the caller's buffer, which must not be null.
std::string_view CommandLineOf(const EXITPARAM& parameters) {
    const auto* text = static_cast<const char*>(parameters.lpDataToApp);
    return parameters.dwToLen != 0 ? std::string_view(text, parameters.dwToLen) : TextView(text);
}

/// `unnamed`: a window whose title nobody has chosen; null: none.
int32_t RunCommandLine(const EXITPARAM& parameters, RunCall& call, ProgressWindow* unnamed) {
    if (!parameters.lpDataToApp) return kMapNoCmdLine;
    // This code is returned only when there is no map to run. Otherwise each map replaces it: a
    // map that fails followed by one that returns 0 gives 0.
    int32_t code = ReadMaps(CommandLineOf(parameters), call);
    for (MapRun& map : call.maps) {
        if (unnamed) unnamed->Name("Map: " + map.name);
        code = RunOneMap(call, map);
    }
    return code;
}

/// For callers who want to see the run and have no function of their own for it.
std::unique_ptr<ProgressWindow> OpenWindow(const EXITPARAM& parameters, RunCall& call) {
    const auto* caller = static_cast<const RunCallerRecord*>(parameters.lpv);
    // The flag has to be tested first, since lpv is a record only with it.
    const bool isWanted = parameters.byCallerFlags & EXIT_CALLER_MAP_GIVEN && caller->bOwnStatus && !caller->lpfnStatus;
    if (!isWanted) return nullptr;
    const std::string_view title = TextView(caller->lpszTitle);
    std::unique_ptr<ProgressWindow> window = ProgressWindow::Open(title.empty() ? "Running Map" : std::string(title));
    // Without a window the run goes on unseen.
    if (!window) return nullptr;
    // Borrowed: Run owns the window and keeps it until all maps are done.
    call.statusUser = window.get();
    // Answers 1 to go on and 0 once the user has cancelled, even when there is no status to show.
    call.status = [](void* user, const char* text, MAPSTATUS* status) {
        auto& own = *static_cast<ProgressWindow*>(user);
        if (status) own.Show(TextView(text), *status);
        return int32_t{!own.IsCancelled()};
    };
    return window;
}

// Returns the length of the data for the caller, not the run code, which is in nReturn. So 0 may
// mean a failure or a run without such data.
uint32_t Run(EXITPARAM* parameters, DebugSession* debug, const ProfileSettings* profile) {
    if (!parameters) return 0;
    const auto tell = [&](std::string_view text) {
        CopyText(parameters->szErrMsg, sizeof parameters->szErrMsg, CutText(text, kLongestMessage));
    };
    // Nothing is run for a record of another size; it gets the expected size and -1.
    if (parameters->dwSize != EXITPARAM_SIZE) {
        parameters->dwSize = EXITPARAM_SIZE;
        parameters->nReturn = -1;
        tell("invalid exitparam");
        return 0;
    }
    // Made while there is memory.
    static const std::string noMemory = ReturnText(kMapRunNoMemory);
    try {
        RunCall call;
        TakeCaller(*parameters, call);
        call.debug = debug;
        call.profile = profile;
        // Comes after TakeCaller, whose status function it replaces when the window opens.
        const std::unique_ptr<ProgressWindow> window = OpenWindow(*parameters, call);
        // A window exists only if OpenWindow found a record, so lpv can be read as one here.
        const bool hasTitle =
            window && !TextView(static_cast<const RunCallerRecord*>(parameters->lpv)->lpszTitle).empty();
        parameters->nReturn = RunCommandLine(*parameters, call, hasTitle ? nullptr : window.get());
        tell(ReturnText(parameters->nReturn, call.wrong));
        if (window) {
            const WindowSwitches& wanted = call.switches.window;
            // With both switches set, a run that ends with any code but kMapCompleted leaves the
            // window open, unless bCloseDialog of the caller's record closes it anyway.
            const bool closes = wanted.bClose && (!wanted.bOnlyOnSuccess || parameters->nReturn == kMapCompleted);
            window->End(ReturnText(parameters->nReturn, call.wrong),
                        closes || static_cast<const RunCallerRecord*>(parameters->lpv)->bCloseDialog != 0);
        }
        // The copy belongs to the caller from here on, as call.echo ends with this block.
        parameters->lpDataFromApp =
            call.echo.empty() ? nullptr : Block::CopyOf(call.echo.data(), call.echo.size()).Release();
        parameters->dwFromLen = static_cast<uint32_t>(call.echo.size());
        return parameters->dwFromLen;
    } catch (const std::bad_alloc&) {
        // Has to be caught before std::exception, its base, or it would be told as an internal
        // error.
        parameters->nReturn = kMapRunNoMemory;
        tell(noMemory);
    } catch (const std::exception& thrown) {  // by a function of the caller
        parameters->nReturn = kMapInternalError;
        tell(Explained(kMapInternalError, thrown.what()));
    }
    return 0;
}

// The list ends with a null pointer, which is not counted. The list itself must not be null.
std::span<const char* const> ArgumentsOf(const MapServer& server) {
    size_t count = 0;
    while (server.lpArguments[count]) ++count;
    return {server.lpArguments, count};
}

int32_t Serve(const MapServer& server) {
    // Reports count in tenths of a millisecond: 1,000,000,000 / 10,000 = 100,000 ns, so a run of
    // 2.5 s is told as 25,000.
    constexpr int64_t kUnit = kNanosecondsPerSecond / 10'000;
    constexpr uint32_t kFaultsOfWindow = 1000;
    RunCall call;
    // Without a map the reason becomes part of the message; with one it is told in a field of its
    // own.
    const auto report = [&](const MapRun* map, int32_t code, const std::string& reason, int64_t elapsed) {
        const std::string message = ReturnText(code, map ? "" : reason);
        std::string faults;
        if (map && map->mostFaults != 0)
            for (const std::string& fault : map->invalid.Lines()) faults += fault + '\n';
        // The texts are locals of this call or belong to the map, so onReport must copy what it
        // wants to keep.
        const MapReport report{map ? map->path.c_str() : nullptr,
                               code,
                               message.c_str(),
                               map ? reason.c_str() : "",
                               elapsed / kUnit,
                               call.switches.showsElapsed,
                               map ? faults.c_str() : nullptr};
        if (server.onReport) server.onReport(server.user, &report);
    };
    call.caller = Caller::CommandServer;
    call.platform = "Command Server for Linux";
    call.names = LibraryNames();
    call.server = &server;
    call.dump = DumpExit::Find(true);
    call.resourceSettings = TextView(server.lpszSettings);
    call.profile = server.lpProfile;
    call.debug = server.lpDebug;
    if (server.lpPrepared) call.prepared = server.lpPrepared->lpMapEntry;
    call.status = server.onStatus;
    call.statusUser = server.user;
    // A list of arguments takes precedence over a command line in one piece.
    int32_t code = server.lpArguments ? ReadArguments(ArgumentsOf(server), call)
                                      : ReadMaps(TextView(server.lpszCommandLine), call);
    // This does not end the call: maps that were read in spite of the error still run.
    if (code != 0) report(nullptr, code, call.wrong, 0);
    // Told after reading, which sets the switches, and before the first map starts.
    if (server.onSwitches) server.onSwitches(server.user, &call.switches.window);
    for (MapRun& map : call.maps) {
        if (server.onMap) server.onMap(server.user, map.path.c_str(), call.switches.refreshPeriod);
        // Has to be set before the run, which collects the faults. A server without onSwitches
        // gets no list of them.
        map.mostFaults = server.onSwitches ? kFaultsOfWindow : 0;
        code = RunOneMap(call, map);
        // Nobody fetches the echo here, and it would grow from map to map.
        call.echo.clear();
        if (call.switches.writesResult) {
            // The extension of the map stays: "a.x" gives "a.x.res".
            const std::string file = map.path + ".res";
            // A file that cannot be written does not change the run code. NoteTrouble keeps it
            // only if nothing was noted before.
            if (const std::error_code error = WriteFileSafely(file, "return = " + std::to_string(code)))
                map.NoteTrouble(file, error.message());
        }
        report(&map, code, map.Reason(code, MapRun::LetPass::Told), SteadyNanoseconds() - map.started);
        // Other failures let the next map run. The test follows the report, so that the aborted
        // map is reported, too.
        if (code == kMapUserAborted) break;
    }
    return code;
}

}  // namespace
}  // namespace weft::maprun

using namespace weft;
using namespace weft::maprun;

extern "C" {

uint32_t RunMap(EXITPARAM* parameters) {
    return Run(parameters, nullptr, nullptr);
}
uint32_t DebugMap(EXITPARAM* parameters, DebugSession* session) {
    return Run(parameters, session, nullptr);
}
uint32_t ProfileMap(EXITPARAM* parameters, const ProfileSettings* profile) {
    return Run(parameters, nullptr, profile);
}

int32_t ServeMaps(const MapServer* server) {
    if (!server) return kMapNoCmdLine;
    // Leaves the last field of the report, the faults, null.
    const auto fail = [server](int32_t code, const std::string& message, const char* reason) {
        const MapReport report{nullptr, code, message.c_str(), reason, 0, 0};
        if (server->onReport) server->onReport(server->user, &report);
        return code;
    };
    // Declared outside the try block so that the handler can use it, and filled before the run,
    // while there is memory. It is empty if that already failed.
    std::string noMemory;
    try {
        noMemory = ReturnText(kMapRunNoMemory);
        return Serve(*server);
    } catch (const std::bad_alloc&) {
        return fail(kMapRunNoMemory, noMemory, "");
    } catch (const std::exception& thrown) {  // by a function of the caller
        return fail(kMapInternalError, ReturnText(kMapInternalError), thrown.what());
    }
}

// The text is made once and stays the library's: callers must not free it.
const char* MapOptionHelp() {
    static const std::string help = CommandParser::Help();
    return help.c_str();
}

}  // extern "C"
