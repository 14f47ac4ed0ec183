// How a map run ends: its return codes, how grave each is, and the key of its message.
//
// A run keeps the gravest code that it meets, and of equally grave ones the first (`Graver`). The engine knows the
// codes up to 37; from 50 on they come from the run library. Codes travel as plain numbers between modules, hence a
// plain enumeration. A negative code is a warning that the map's settings turned into a failure.

#pragma once

#include <cstdint>

namespace weft {

enum RunCode : uint16_t {
    kMapCompleted = 0,
    kMapUserAborted = 1,
    kMapNoMemory = 2,
    kMapOpenMapFailed = 3,
    kMapReadMapFailed = 4,
    kMapReadInputFailed = 5,
    kMapBadMmh = 6,  ///< the handle of a loaded map is unknown
    kMapBadCardNo = 7,
    kMapInputInvalid = 8,
    kMapOpenOutputFailed = 9,
    kMapInternalError = 10,
    kMapBuildOutputFailed = 11,
    kMapOpenInputFailed = 12,
    kMapOpenWorkFailed = 13,
    kMapOutputInvalid = 14,
    kMapWrongCompiler = 15,
    kMapDiskWriteError = 16,
    kMapDiskReadError = 17,
    kMapPageUseCtError = 18,
    kMapNoOptions = 19,
    kMapReopenFailed = 20,
    kMapInputNoConsumed = 21,
    kMapPageSizeTooSmall = 22,
    kMapCantReuseWorkFile = 23,
    kMapDatabaseError = 24,
    kMapFileAttributeError = 25,
    kMapOutputInErrorWarn = 26,
    kMapOutContainsErrWarn = 27,
    kMapInContainsErrWarn = 28,
    kMapUnknownInOutWarn = 29,
    kMapFailFunction = 30,
    kMapNeedJapanese = 31,
    kMapBadMih = 32,  ///< the handle of a run instance is unknown
    kMapMihInUse = 33,
    kMapNeedMorePagesW = 34,
    kMapNeedMorePagesE = 35,
    kMapOpenScratchFailed = 36,
    kMapOpNotSupported = 37,

    kMapRunNoMemory = 50,
    kMapCardOverrideBad = 51,
    kMapIoInitFailure = 52,
    kMapOpenAuditFail = 53,
    kMapNoCmdLine = 54,
    kMapRecursiveCmdFile = 55,
    kMapBadCmdLine = 56,
    kMapBadCmdLineW = 57,
    kMapBadCmdLineB = 58,
    kMapBadCmdLineR = 59,
    kMapBadCmdLineA = 60,
    kMapBadCmdLineP = 61,
    kMapBadCmdLineY = 62,
    kMapBadCmdLineT = 63,
    kMapBadCmdLineG = 64,
    kMapBadCmdLineI = 65,
    kMapEchoSizeInvalid = 66,
    kMapInputAdptInvalid = 67,
    kMapBadCmdLineO = 68,
    kMapOutputAdptInvalid = 69,
    kMapCmdLineMemFail = 70,
    kMapBadCmdLineD = 71,
    kMapBadCmdLineF = 72,
    kMapResourceMgrFail = 73,
    kMapBadCmdLineZ = 74,
    kMapInputAdptFail = 75,
    kMapOutputAdptFail = 76,
    kMapInvalidMapName = 77,

    kMapIdle = 1000,
    kMapRunning = 1001,
};

enum class Severity : uint8_t { None = 0, Warning = 4, Error = 8, Severe = 16 };

/// An unknown code is an error, and so is a warning that was turned into a failure.
Severity RunCodeSeverity(int code);

/// The code that a run keeps when it has `current` and meets `next`.
int Graver(int current, int next);

/// The key of the code's message in the run library's texts; "MapUnknownError" for an unknown code. A negative code
/// has the message of its absolute value.
const char* RunCodeKey(int code);

}  // namespace weft
