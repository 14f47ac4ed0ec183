// RUN("part.qmc", "-IE1 'some data' -OE1"): a rule runs another map and gets what that one gives back.
//
// The maps of such a chain share what RunChain holds, so that a map is loaded once however often it is called. Each run
// has an instance of its own: a map may call itself.

#include <algorithm>

#include "formats/run_codes.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/paths.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "host/threads.h"
#include "maprun/command_line.h"
#include "maprun/exits/outside_call.h"
#include "maprun/host_calls.h"
#include "maprun/next_attempt.h"
#include "maprun/outcome.h"
#include "maprun/runner.h"

namespace weft::maprun {
namespace {

constexpr size_t kLongestName = 260;

constexpr int32_t kDeepest = 100;  ///< nested runs; a map that calls itself for ever is no crash

/// Relative names start at the folder of the calling map; one without an extension gets that of maps.
std::string PathOf(const OutsideCall& call) {
    std::string name = call.command;
    name.erase(std::min(name.size(), std::max<size_t>(name.find_last_not_of(" \t\r\n") + 1, 1)));
    if (SplitPath(std::string_view(name)).extension.empty()) name += ".qmc";
    return IsAbsolutePath(name) ? name : JoinPath(call.map.folder, name);
}

std::string_view ArgumentsOf(const OutsideCall& call) {
    /// Blanks in front of the data, room for a command that is not needed here.
    constexpr size_t kFront = 264;
    const std::string_view data = call.Data();
    return data.substr(std::min(kFront, data.size()));
}

/// What the run gives back, and its code.
bool Answer(OutsideCall& call, int32_t code, std::string_view wrong, std::string_view echo) {
    constexpr size_t kLongestMessage = 90;
    EXITPARAM& parameters = call.parameters;
    Tell(parameters, code, CutText(ReturnText(code, wrong), kLongestMessage));
    parameters.lpDataFromApp = echo.empty() ? nullptr : Block::CopyOf(echo.data(), echo.size()).Release();
    parameters.dwFromLen = static_cast<uint32_t>(echo.size());
    return true;
}
bool Refuse(OutsideCall& call, int32_t code, std::string_view wrong = {}, std::string reason = {}) {
    call.reason = WithoutStop(reason.empty() ? ReturnText(code, wrong) : std::move(reason));
    TellTrace(call.run, kTraceNoMap, call.command + " - return code " + std::to_string(code));
    return Answer(call, code, wrong, std::to_string(code));
}

/// Whether what the map makes for the card goes elsewhere than to the rule.
bool IsTarget(const RunCard& card) {
    const DataPlace place = PlaceOfData(card.adapter);
    return !card.input && place != DataPlace::Memory && place != DataPlace::Nowhere;
}

/// Whether somebody may want back what the map was given.
bool HasTargets(const MapRun& map) {
    return map.cards.empty() || std::ranges::any_of(map.cards, IsTarget);
}

/// Whether some of that stays when the caller fails. Adapters tell by themselves what cannot be taken back.
bool KeepsTargets(const MapRun& map) {
    return std::ranges::any_of(map.cards, [](const RunCard& card) {
        const bool isTakenBack = PlaceOfData(card.adapter) == DataPlace::Adapter && card.rollback;
        return IsTarget(card) && !isTakenBack;
    });
}

/// How it ended, in one line.
std::string Describe(const MapRun& map, int32_t code) {
    std::string text = WithoutStop(ReturnText(code)) + " (" + std::to_string(code) + ")";
    const std::string reason = map.Reason(code);
    if (!reason.empty()) text += reason.starts_with('\n') ? ":" : ": ";
    return text + reason;
}

}  // namespace

std::string CommandLineOfRun(const OutsideCall& call) {
    return "'" + PathOf(call) + "' " + std::string(ArgumentsOf(call));
}

bool RunMapOfRule(OutsideCall& call) {
    if (!call.reason.empty()) return Refuse(call, kMapOpenMapFailed, {}, call.reason);
    if (call.command.size() > kLongestName) {
        Tell(call.parameters, kMapOpenMapFailed, ReturnText(kMapOpenMapFailed));
        return true;
    }
    if (call.command.empty() || call.command.size() == kLongestName)
        return Refuse(call, kMapInvalidMapName, std::string(CutText(call.command, 90)) + "...");
    const std::string path = PathOf(call);
    if (!FileExists(path))
        return Refuse(call, kMapOpenMapFailed, {}, WithoutStop(ReturnText(kMapOpenMapFailed)) + ": " + path);
    if (call.run.depth >= kDeepest)
        return Refuse(call, kMapRunNoMemory, {},
                      "Maps call each other more than " + std::to_string(kDeepest) + " deep");
    if (StackEnd::OfThread().IsNear(&path))
        return Refuse(call, kMapRunNoMemory, {}, "The stack of the thread has no room for another map");

    if (!call.run.chain) call.run.chain = std::make_shared<RunChain>();
    OwnedEntry& entry = call.run.chain->maps[path];
    uint16_t error = 0;
    if (!entry) entry = TakeEntry(path, error);
    if (!entry) return Refuse(call, error);

    RunCall child;
    child.caller = Caller::RunFunction;
    child.platform = " RUN Function for Linux";
    child.names = call.run.names;
    child.lock = call.run.lock;
    child.parent = &call.files;
    child.prepared = entry.get();
    child.dump = call.run.dump;
    child.resourceSettings = call.run.resourceSettings;
    child.host = call.run.host;
    child.depth = call.run.depth + 1;
    child.firstYear = call.map.firstYear;
    child.chain = call.run.chain;
    child.branch = call.run.branch + std::to_string(++child.chain->runs) + '/';
    child.firstTransaction = child.chain->transactions.size();
    int32_t code = ReadMaps(ArgumentsOf(call), child, path);
    ShowStatus(call.files, Text("MappingRunFunction").c_str(), call.map.status);
    if (code == kMapCompleted) call.sendsData = false;
    for (MapRun& map : child.maps) {
        code = RunOneMap(child, map);
        call.map.sent.isStored |= map.sent.isStored || KeepsTargets(map);
        call.map.sent.hasAsked |= map.sent.hasAsked;
        if (map.remarks.stored == Remarks::Stored::Part) StoringPart().Keep();
        if (const CardOption::Retry next = NextAttempt(map); next.attempts != 0) call.map.next.retry = next;
        // A failure is for the caller's rule to deal with.
        if (Classify(static_cast<uint16_t>(code), 0).succeeded) {
            call.map.sent.isLost |= map.sent.isLost;
            call.map.remarks.Add(map.remarks, map.name + ": ");
            if (code != kMapCompleted) TellLoss("RUN " + map.name, Describe(map, code));
        } else {
            call.sendsData |= map.sent.isLost || HasTargets(map);
            call.map.remarks.conflicts += map.remarks.conflicts;
            call.reason = Describe(map, code);
        }
    }
    ShowStatus(call.files, "", call.map.status);
    call.parameters.wCharset = child.echoCharset.Code();
    if (child.echoHoldsBytes) call.parameters.wCharset |= EXIT_CHARSET_WITH_BYTES;
    return Answer(call, code, child.wrong, child.echo);
}

}  // namespace weft::maprun
