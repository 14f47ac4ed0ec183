#include "maprun/exits/exit_hook.h"

#include <cxxabi.h>

#include <algorithm>

#include "formats/adapters.h"
#include "formats/run_codes.h"
#include "formats/sealed_paths.h"
#include "formats/sealed_values.h"
#include "host/blocks.h"
#include "host/call_messages.h"
#include "host/paths.h"
#include "host/texts.h"
#include "maprun/exits/outside_call.h"
#include "maprun/host_calls.h"
#include "maprun/outcome.h"
#include "maprun/run_files.h"
#include "maprun/run_names.h"

namespace weft::maprun {
namespace {

/// What the engine counts beyond the data that it sends.
constexpr uint32_t kSpareRoom = 256;
constexpr size_t kLongestShown = 32;  ///< of the name of what is called

/// Which arguments of a rule name who is called. The others are data, which nobody else has to see.
enum class Callee : uint8_t { Unnamed, First, FirstTwo };

struct ExitKind {
    uint16_t callType;
    bool (*answer)(OutsideCall& call);
    int32_t hostKind, hostPhase;
    const char* function;  ///< as rules have it
    Callee callee;
    const char* joint = " ";  ///< between the two names
};
/// No service of this machine answers it.
bool AskService(OutsideCall& call) {
    return NotFound(call);
}
constexpr ExitKind kExits[] = {
    {EXIT_CALL_EXIT, CallExitEntry, HOST_EXIT_TARGET, HOST_AT_PUT, "EXIT", Callee::FirstTwo},
    {EXIT_CALL_RUN, RunMapOfRule, HOST_EXIT_RUN, HOST_AT_RUN, "RUN", Callee::First},
    {EXIT_CALL_GET, GetForRule, HOST_EXIT_SOURCE, HOST_AT_EXIT, "GET", Callee::First},
    {EXIT_CALL_PUT, PutForRule, HOST_EXIT_TARGET, HOST_AT_PUT, "PUT", Callee::First},
    {EXIT_CALL_FUNCTION_LIBRARY, CallLibraryFunction, HOST_EXIT_TARGET, HOST_AT_PUT, "function", Callee::FirstTwo,
     "->"},
    {EXIT_CALL_JAVA, CallJavaExit, HOST_EXIT_TARGET, HOST_AT_PUT, "JEXIT", Callee::FirstTwo, "."},
    {EXIT_CALL_DBQUERY, AskDatabase, HOST_EXIT_DBQUERY, HOST_AT_EXIT, "DBQUERY", Callee::Unnamed},
    {EXIT_CALL_DBLOOKUP, AskDatabase, HOST_EXIT_DBLOOKUP, HOST_AT_EXIT, "DBLOOKUP", Callee::Unnamed},
    {EXIT_CALL_DDEQUERY, AskService, HOST_EXIT_SOURCE, HOST_AT_EXIT, "DDEQUERY", Callee::Unnamed},
};

std::string ShownName(std::string_view name) {
    if (name.size() <= kLongestShown) return std::string(name);
    return std::string(CutText(name, kLongestShown)) + "...";
}

/// "PUT FTP failed", "PUT failed" for a file, "DBLOOKUP failed", "function mine->initials failed".
std::string NameOfFailure(const ExitKind& kind, const std::string& callee, const std::string& name, uint16_t adapter) {
    const bool isAlone = kind.callee == Callee::Unnamed || PlaceOfData(adapter) == DataPlace::File;
    std::string text = std::string(kind.function) + (isAlone ? "" : " " + callee);
    if (kind.callee == Callee::FirstTwo) text.append(kind.joint).append(ShownName(name));
    return text + " failed";
}

/// Returned data belong to the engine, which frees them as a block. An exit may also have given memory of its own.
void OwnAnswer(EXITPARAM& parameters) {
    const void* data = parameters.lpDataFromApp;
    if (!data || BlockSize(data) != 0) return;
    parameters.lpDataFromApp =
        parameters.dwFromLen == 0 ? nullptr : Block::CopyOf(data, parameters.dwFromLen).Release();
}

/// Whether a failure may cost data of a source, as whoever is called was to keep them.
bool SendsData(const OutsideCall& call) {
    constexpr std::string_view kQuestion = "SELECT";
    if (call.type == EXIT_CALL_GET) return !call.Data().empty();
    if (call.type != EXIT_CALL_DBLOOKUP) return call.type != EXIT_CALL_DDEQUERY;
    const size_t begin = std::min(call.command.find_first_not_of(" \t\r\n"), call.command.size());
    return !EqualFolded(std::string_view(call.command).substr(begin, kQuestion.size()), kQuestion);
}

bool HasSucceeded(const OutsideCall& call, bool worked) {
    const int32_t code = call.parameters.nReturn;
    return worked && (call.type == EXIT_CALL_RUN ? Classify(static_cast<uint16_t>(code), 0).succeeded : code >= 0);
}

/// Whether whoever is called may have read files that rules have written. Files themselves know who reads them.
bool MayReadFiles(uint16_t type, uint16_t adapter) {
    if (type == EXIT_CALL_DBQUERY || type == EXIT_CALL_DBLOOKUP) return false;
    if (type == EXIT_CALL_PUT) return AdptTestCondition(adapter, AdapterAbility::RunsPrograms);
    return type != EXIT_CALL_GET || PlaceOfData(adapter) != DataPlace::File;
}

/// True when the answer comes from a recording.
bool PlayBack(OutsideCall& call) {
    if (!call.map.IsDumped() || !call.run.dump->PlaysBack()) return false;
    DumpExit& dump = *call.run.dump;
    if (call.type == EXIT_CALL_PUT) {
        dump.TakePut(call.map.dump, call.Data());
    } else {
        const std::optional<std::string> answer = dump.FindAnswer(call.map.dump, call.type);
        if (!answer) return false;
        call.parameters.lpDataFromApp = Block::CopyOf(answer->data(), answer->size()).Release();
        call.parameters.dwFromLen = static_cast<uint32_t>(answer->size());
    }
    Tell(call.parameters, 0, "Dump exit playback successful.");
    return true;
}

/// What the call was given, and what it answered.
class Recording {
  public:
    explicit Recording(OutsideCall& call) : call_(call), isOn_(call.map.IsDumped() && !call.run.dump->PlaysBack()) {
        constexpr uint16_t kAskOnly[] = {EXIT_CALL_DBQUERY, EXIT_CALL_DBLOOKUP, EXIT_CALL_GET};
        if (isOn_ && std::ranges::find(kAskOnly, call.type) == std::end(kAskOnly))
            call.run.dump->KeepSent(call.map.dump, call.type,
                                    call.type == EXIT_CALL_RUN ? CommandLineOfRun(call) : std::string(call.Data()));
    }
    void End() {
        if (!isOn_) return;
        const EXITPARAM& answer = call_.parameters;
        const std::string_view data(static_cast<const char*>(answer.lpDataFromApp),
                                    answer.lpDataFromApp ? answer.dwFromLen : 0);
        if (call_.type != EXIT_CALL_PUT) call_.run.dump->KeepReceived(call_.map.dump, call_.type, data);
        call_.run.dump->TellCall(call_.map.dump, call_.type, call_.command,
                                 TextView(answer.szErrMsg, sizeof answer.szErrMsg), answer.nReturn);
    }

  private:
    OutsideCall& call_;
    const bool isOn_;
};

/// While it lives, whoever watches over the run knows whom a rule calls.
class ToldCall {
  public:
    ToldCall(const OutsideCall& call, const ExitKind& kind) : run_(call.run) {
        if (!run_.host) return;
        std::string text = kind.function;
        if (kind.callee != Callee::Unnamed) text += " " + call.command;
        if (kind.callee == Callee::FirstTwo) text += kind.joint + call.name;
        TellCall(run_, kind.callType, text);
    }
    ~ToldCall() { TellCall(run_, 0); }
    ToldCall(const ToldCall&) = delete;

  private:
    const RunCall& run_;
};

/// A statement, or whom the rule calls: values in the name of a map or library lead nowhere else.
void TakeCommand(OutsideCall& call, const ExitKind& kind, std::string_view given) {
    const std::string command = ResolveNames(call.run, std::string(given));
    const bool isStatement = kind.callee == Callee::Unnamed;
    const std::optional<std::string> opened = isStatement ? Opened(command) : OpenPath(command, false);
    if (!opened) call.reason = WhyNoPath(command);
    call.command = opened.value_or("");
}

int32_t Call(RunFiles& files, uint16_t type, const char* command, const char* name, EXITPARAM& parameters) {
    const auto* kind = std::ranges::find(kExits, type, &ExitKind::callType);
    OutsideCall call{type, files, *files.Call(), *files.Map(), parameters};
    if (kind == std::end(kExits)) return NotFound(call);

    parameters.dwToLen -= std::min(parameters.dwToLen, kSpareRoom);
    TakeCommand(call, *kind, TextView(command));
    const bool usesAdapter = type == EXIT_CALL_GET || type == EXIT_CALL_PUT;
    const uint16_t adapter = usesAdapter ? GetAdptFromString(call.command) : kAdapterUnknown;
    call.name = TextView(name);
    if (usesAdapter && !IsFileAdapter(adapter)) call.name = WithOpenBeginning(call.name);
    call.name = ResolveNames(call.run, call.name, GetAdptString(adapter, AdapterText::OwnPlaces));
    if (!usesAdapter) call.name = Opened(call.name);
    if (usesAdapter) TellNamesIn(call.name, GetAdptString(adapter, AdapterText::OwnPlaces));
    // A refused one is told, too.
    const std::string callee = call.command.empty() ? Opened(TextView(command)) : call.command;
    const bool isClass = type == EXIT_CALL_JAVA;  // "shop.Prices"
    const std::string shown = kind->callee == Callee::Unnamed
                                  ? std::string(GetAdptString(CARD_ADAPTER_DATABASE, AdapterText::LongName))
                                  : ShownName(isClass ? callee : SplitPath(callee).base);
    TellPhase(call.run, call.map, kind->hostPhase, nullptr, shown.c_str());
    Recording recording(call);
    call.sendsData = SendsData(call);
    if (MayReadFiles(type, adapter)) call.map.putTexts.ForgetAll();
    // What libraries of others throw ends the call at once.
    call.map.failedCall = {NameOfFailure(*kind, shown, call.name, adapter), {}, call.sendsData};
    const auto answer = [&] {
        const ToldCall told(call, *kind);
        return kind->answer(call);
    };
    const bool worked = PlayBack(call) || HasSucceeded(call, answer());
    OwnAnswer(parameters);
    recording.End();
    if (worked) return true;
    TellExitFailed(call.run, kind->hostKind, parameters.nReturn, shown.c_str());
    if (call.foundNothing) {
        call.map.failedCall = {};
        return false;
    }
    std::string reason = call.reason.empty() ? WholeMessage(parameters.szErrMsg) : call.reason;
    if (reason.empty()) reason = "return code " + std::to_string(parameters.nReturn);
    call.map.failedCall = {NameOfFailure(*kind, shown, call.name, adapter), std::move(reason), call.sendsData};
    return false;
}

}  // namespace

void Tell(EXITPARAM& parameters, int32_t code, std::string_view text) {
    parameters.nReturn = code;
    SetMessage(parameters.szErrMsg, text);
}

bool NotFound(OutsideCall& call, std::string reason) {
    const std::string text = Text("AdptAdaptNotFound");
    Tell(call.parameters, kAdapterNotFound, reason.empty() ? text : text + ": " + reason);
    call.reason = std::move(reason);
    return false;
}

int32_t CallExit(void* user, uint16_t callType, const char* command, const char* name, EXITPARAM* parameters) {
    constexpr uint16_t kXmlExits[] = {EXIT_CALL_XML, EXIT_CALL_XML_SCHEMA, EXIT_CALL_XML_SCHEMA_SECOND};
    RunFiles* files = user ? &RunFiles::Of(user) : nullptr;
    try {
        if (std::ranges::find(kXmlExits, callType) != std::end(kXmlExits)) return CallXmlExit(files, *parameters);
        if (files && files->Map()) return Call(*files, callType, command, name, *parameters);
    } catch (const abi::__forced_unwind&) {
        throw;  // the thread ends
    } catch (...) {
        // Libraries of others throw whatever they like.
    }
    Tell(*parameters, kAdapterNotFound, Text("AdptAdaptNotFound"));
    return 0;
}

}  // namespace weft::maprun
