// Calls of rules that leave the engine, each kind in a source of its own. They answer whether the call was made; what
// came of it they put into the parameters, as a callee would.

#pragma once

#include <string>
#include <string_view>

#include "maprun/run_files.h"

namespace weft::maprun {

struct OutsideCall {
    const uint16_t type;  ///< EXIT_CALL_...
    RunFiles& files;      ///< of the map whose rule calls
    RunCall& run;
    MapRun& map;
    EXITPARAM& parameters;
    std::string command, name{};  ///< without resource names
    std::string reason{};         ///< of a failure, for people; empty: the message of the parameters
    bool sendsData = false;       ///< what fails may have had the only copy
    bool foundNothing = false;    ///< in place of a failure that people should hear of

    std::string_view Data() const {
        return {static_cast<const char*>(parameters.lpDataToApp), parameters.lpDataToApp ? parameters.dwToLen : 0};
    }
};

using ExitEntry = void(EXITPARAM*);
struct FoundEntry {
    ExitEntry* entry = nullptr;
    std::string reason{};    ///< why there is none
    bool isMissing = false;  ///< the whole library
};
/// A library without a folder is looked for beside the system's own, beside the map, then where the machine keeps its
/// libraries.
FoundEntry FindExitEntry(const MapRun& map, const std::string& library, const std::string& name);

void Tell(EXITPARAM& parameters, int32_t code, std::string_view text);
/// The answer when there is nobody to call, or nothing to get or put; `reason` names what and why.
bool NotFound(OutsideCall& call, std::string reason = {});

bool CallExitEntry(OutsideCall& call);        ///< EXIT("library", "entry", data)
bool CallLibraryFunction(OutsideCall& call);  ///< library->function(...)
bool CallJavaExit(OutsideCall& call);
bool RunMapOfRule(OutsideCall& call);
/// The command line that a RUN stands for: "'/maps/Part.qmc' -IE1 x".
std::string CommandLineOfRun(const OutsideCall& call);
bool GetForRule(OutsideCall& call);
bool PutForRule(OutsideCall& call);
bool AskDatabase(OutsideCall& call);  ///< DBQUERY and DBLOOKUP

/// XML cards; a run that has ended may still free what it had there, so that `files` may be null or without a map.
int32_t CallXmlExit(const RunFiles* files, EXITPARAM& parameters);

}  // namespace weft::maprun
