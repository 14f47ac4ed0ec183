#include "formats/run_codes.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace weft {
namespace {

struct RunCodeInfo {
    uint16_t code;
    Severity severity;
    const char* key;
};

constexpr auto kNone = Severity::None;
constexpr auto kWarning = Severity::Warning;
constexpr auto kError = Severity::Error;
constexpr auto kSevere = Severity::Severe;

// In the order of the codes.
constexpr RunCodeInfo kRunCodes[] = {
    {kMapCompleted, kNone, "MapCompleted"},
    {kMapUserAborted, kSevere, "MapUserAborted"},
    {kMapNoMemory, kSevere, "MapNoMemory"},
    {kMapOpenMapFailed, kError, "MapOpenMapFailed"},
    {kMapReadMapFailed, kError, "MapReadMapFailed"},
    {kMapReadInputFailed, kError, "MapReadInputFailed"},
    {kMapBadMmh, kSevere, "MapBadMmh"},
    {kMapBadCardNo, kError, "MapBadCardNo"},
    {kMapInputInvalid, kError, "MapInputInvalid"},
    {kMapOpenOutputFailed, kError, "MapOpenOutputFailed"},
    {kMapInternalError, kSevere, "MapInternalError"},
    {kMapBuildOutputFailed, kError, "MapBuildOutputFailed"},
    {kMapOpenInputFailed, kError, "MapOpenInputFailed"},
    {kMapOpenWorkFailed, kError, "MapOpenWorkFailed"},
    {kMapOutputInvalid, kWarning, "MapOutputInvalid"},
    {kMapWrongCompiler, kError, "MapWrongCompiler"},
    {kMapDiskWriteError, kError, "MapDiskWriteError"},
    {kMapDiskReadError, kError, "MapDiskReadError"},
    {kMapPageUseCtError, kWarning, "MapPageUseCtError"},
    {kMapNoOptions, kSevere, "MapNoOptions"},
    {kMapReopenFailed, kError, "MapReopenFailed"},
    {kMapInputNoConsumed, kWarning, "MapInputNoConsumed"},
    {kMapPageSizeTooSmall, kError, "MapPageSizeTooSmall"},
    {kMapCantReuseWorkFile, kError, "MapCantReuseWorkFile"},
    {kMapDatabaseError, kError, "MapDatabaseError"},
    {kMapFileAttributeError, kError, "MapFileAttributeError"},
    {kMapOutputInErrorWarn, kWarning, "MapOutputInErrorWarn"},
    {kMapOutContainsErrWarn, kWarning, "MapOutContainsErrWarn"},
    {kMapInContainsErrWarn, kWarning, "MapInContainsErrWarn"},
    {kMapUnknownInOutWarn, kWarning, "MapUnknownInOutWarn"},
    {kMapFailFunction, kSevere, "MapFailFunction"},
    {kMapNeedJapanese, kSevere, "MapNeedJapanese"},
    {kMapBadMih, kSevere, "MapBadMih"},
    {kMapMihInUse, kSevere, "MapMihInUse"},
    {kMapNeedMorePagesW, kWarning, "MapNeedMorePagesW"},
    {kMapNeedMorePagesE, kSevere, "MapNeedMorePagesE"},
    {kMapOpenScratchFailed, kSevere, "MapOpenScratchFailed"},
    {kMapOpNotSupported, kSevere, "MapOpNotSupported"},
    {kMapRunNoMemory, kSevere, "MapNoMemory"},
    {kMapCardOverrideBad, kSevere, "MapCardOverrideBad"},
    {kMapIoInitFailure, kError, "MapIoInitFailure"},
    {kMapOpenAuditFail, kError, "MapOpenAuditFail"},
    {kMapNoCmdLine, kError, "MapNoCmdLine"},
    {kMapRecursiveCmdFile, kError, "MapRecursiveCmdFile"},
    {kMapBadCmdLine, kError, "MapBadCmdLine"},
    {kMapBadCmdLineW, kError, "MapBadCmdLineW"},
    {kMapBadCmdLineB, kError, "MapBadCmdLineB"},
    {kMapBadCmdLineR, kError, "MapBadCmdLineR"},
    {kMapBadCmdLineA, kError, "MapBadCmdLineA"},
    {kMapBadCmdLineP, kError, "MapBadCmdLineP"},
    {kMapBadCmdLineY, kError, "MapBadCmdLineY"},
    {kMapBadCmdLineT, kError, "MapBadCmdLineT"},
    {kMapBadCmdLineG, kError, "MapBadCmdLineG"},
    {kMapBadCmdLineI, kError, "MapBadCmdLineI"},
    {kMapEchoSizeInvalid, kError, "MapEchoSizeInvalid"},
    {kMapInputAdptInvalid, kError, "MapInputAdptInvalid"},
    {kMapBadCmdLineO, kError, "MapBadCmdLineO"},
    {kMapOutputAdptInvalid, kError, "MapOutputAdptInvalid"},
    {kMapCmdLineMemFail, kError, "MapCmdLineMemFail"},
    {kMapBadCmdLineD, kError, "MapBadCmdLineD"},
    {kMapBadCmdLineF, kError, "MapBadCmdLineF"},
    {kMapResourceMgrFail, kError, "MapResourceMgrFail"},
    {kMapBadCmdLineZ, kError, "MapBadCmdLineZ"},
    {kMapInputAdptFail, kError, "MapInputAdptFail"},
    {kMapOutputAdptFail, kError, "MapOutputAdptFail"},
    {kMapInvalidMapName, kError, "MapInvalidMapName"},
    {kMapIdle, kNone, "MapIdle"},
    {kMapRunning, kNone, "MapRunning"},
};

const RunCodeInfo* Find(int code) {
    const auto* found = std::lower_bound(std::begin(kRunCodes), std::end(kRunCodes), code,
                                         [](const RunCodeInfo& info, int wanted) { return info.code < wanted; });
    return found != std::end(kRunCodes) && found->code == code ? found : nullptr;
}

}  // namespace

Severity RunCodeSeverity(int code) {
    const RunCodeInfo* info = code < 0 ? nullptr : Find(code);
    return info ? info->severity : Severity::Error;
}

int Graver(int current, int next) {
    return RunCodeSeverity(next) > RunCodeSeverity(current) ? next : current;
}

const char* RunCodeKey(int code) {
    const RunCodeInfo* info = Find(int(std::abs(int64_t{code})));
    return info ? info->key : "MapUnknownError";
}

}  // namespace weft
