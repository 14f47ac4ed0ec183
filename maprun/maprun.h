/* Runs compiled maps over files, data in memory and adapters.
 *
 *     EXITPARAM call = {.dwSize = EXITPARAM_SIZE};
 *     call.lpDataToApp = "/data/Orders.qmc -IF1 monday.txt -AE";
 *     RunMap(&call);             // call.nReturn, call.szErrMsg; call.lpDataFromApp holds data returned in memory
 *     BlockFree(call.lpDataFromApp);
 *
 * The command line names one or more maps, each followed by its options, as that of `lumo`. A value with blanks stands
 * in single quotes, with those inside doubled: -IF1 'O''Brien & Co.txt'. Names of maps may be relative to the current
 * folder; names of card files are relative to the map's folder. What a run lost that went well is told by ServeMaps and
 * RunMapInstance, not by RunMap.
 *
 * A program that runs a map again and again loads it once as a map set and makes an instance of it for each thread:
 *
 *     RunCallerRecord* set = LoadMapSet("/data/Orders.qmc", &options, &cards, &cardCount, &error, NULL, 0);
 *     MapInstanceRecord* instance = LoadMapInstance(set);
 *     uint16_t code = RunMapInstance(instance, NULL, options, cards, cardCount, &in, &out, message, sizeof message);
 *
 * Any thread may call; an instance serves one run at a time. Blocks that a caller receives come from BlockAlloc, and it
 * frees them with BlockFree unless a function here does it.
 */
#pragma once

#include <stdint.h>

#include "formats/calls/card_info.h"
#include "formats/calls/debug_session.h"
#include "formats/calls/exec_options.h"
#include "formats/calls/exit_param.h"
#include "formats/calls/map_environment.h"
#include "formats/calls/map_status.h"
#include "host/export.h"
#include "maprun/run_host.h"

#ifdef __cplusplus
extern "C" {
#endif

WEFT_EXPORT void BlockFree(void* block); /* for programs in C; -lhost */

struct MapContext;
struct InstanceContext;

#define MAP_PATH_SIZE 4096
#define MAP_NAME_LETTERS 32 /* at the most, of a map on a command line */

/* A compiled map that is kept between runs. */
typedef struct MapSetEntry {
    CARDINFO* lpCardInfo; /* nCards of them */
    EXEOPTS ExeOpts;
    struct MapContext* hMap; /* null until the first run needs it */
    struct InstanceContext* hInstance;
    int32_t nInstances; /* made and not yet freed */
    void* hQpiMap;      /* map object of the platform API, or null */
    int32_t nCards;
    int32_t nTableIndex; /* of a map from the run-map table: 1 for the first entry; 0 of all others */
    char szPath[MAP_PATH_SIZE];
    uint64_t qwNoWorkFiles; /* stands for the names of which no kept work files are left; 0 when there may be some */
} MapSetEntry;

/* What a caller hangs on lpv of the EXITPARAM, cleared first. It is also the handle of a map set or prepared map, with
 * lpMapEntry alone. The comments name the bit of byCallerFlags with which RunMap reads a field; all others mean nothing
 * here. */
typedef struct RunCallerRecord {
    void* hwndParent;
    MessageCallback lpfnStatus; /* MAP_GIVEN with bOwnStatus */
    MAPSTATUS* lpStatus;        /* likewise: gets a copy of each status */
    MapSetEntry* lpMapEntry;    /* MAP_GIVEN, LAUNCHER: used when the command line names its path */
    void* lpLaunchRun;
    void* lpfnFindEntry;
    const char* lpszTitle;
    int32_t bCloseDialog;
    int32_t bOwnStatus;
    void* hResourceNames;
    void* hLaunchAliases;
    void* lpfnGetRunMapHandle;
    void* lpfnDecUsage;
    uintptr_t dwLaunchWord;
    void* lpLock;      /* RUN: the parent's lock */
    void* lpParentRun; /* RUN: user word of the parent's MapEnvironment */
    uintptr_t dwDumpWord;
    const char* lpszRunTimeApplication;
    int32_t bEnableTransactions;
    int32_t nDumpMode;
    uintptr_t dwDumpInstance;
    void* lpDumpState;
} RunCallerRecord;

typedef struct MapInstanceRecord {
    MapSetEntry* lpMapEntry;
    struct InstanceContext* hInstance;
    MAPSTATUS Status; /* of its latest run */
} MapInstanceRecord;

/* Data of cards in memory. For input the caller's, which it keeps; for output they lie in lpData, see FreeEchoData. */
typedef struct EchoEntry {
    void* lpData;
    uint32_t dwLength;
    uint16_t wCard; /* from 1 among the input or the output cards; 0 among the outputs is the audit log */
} EchoEntry;
typedef struct EchoData {
    void* lpData;
    EchoEntry* lpEntries;
    uint16_t wCount;
} EchoData;

/* ---- Running command lines. Each gives the number of bytes in lpDataFromApp. */

WEFT_EXPORT uint32_t RunMap(EXITPARAM* parameters);
WEFT_EXPORT uint32_t DebugMap(EXITPARAM* parameters, DebugSession* session);
WEFT_EXPORT uint32_t ProfileMap(EXITPARAM* parameters, const ProfileSettings* profile);
/* Hangs a prepared map on the record, or takes it off; the new byCallerFlags. */
WEFT_EXPORT uint8_t RunMapUsesInstance(EXITPARAM* parameters, RunCallerRecord* map, int32_t set);
/* A prepared map: its cards are read now, it is loaded by the first run. Null when it cannot be read. */
WEFT_EXPORT RunCallerRecord* InitializeRunMapInstance(const char* path);
WEFT_EXPORT int32_t FreeRunMapInstance(RunCallerRecord* map); /* 1 */

/* What a run's code means, for people, as much as the buffer holds. 1 */
WEFT_EXPORT int32_t MapReturnText(int32_t code, char* buffer, uint32_t size);

/* ---- For a program whose own command line is one of maps, such as lumo. */

typedef struct MapReport {
    const char* lpszMap;     /* its path; null when the command line was refused */
    int32_t nReturn;         /* as nReturn of RunMap */
    const char* lpszMessage; /* its text */
    const char* lpszReason;  /* which file or option, and why, also of trouble beside a success; may be empty */
    int64_t nElapsed;        /* in 1/10,000 s */
    int32_t bShowElapsed;    /* unless the option -R0 wants silence; -R0T wants this alone */
    const char* lpszFaults;  /* what was wrong in the data, one a line, and how many more there are: for programs with a
                              * window, which know up to 1,000; null when a map never began */
} MapReport;

/* What the command line wants of a program with a window. */
typedef struct WindowSwitches {
    int32_t bClose;          /* -B: the window closes after the last map */
    int32_t bOnlyOnSuccess;  /* -BI: only when its code is 0 */
    int32_t bConfirmClosing; /* -C: a window that waits asks before it closes */
} WindowSwitches;

typedef struct MapServer {
    const char* lpszCommandLine;
    /* In place of the line, the arguments of a shell with a null behind the last one. Each is one map, option or value,
     * whatever it holds, and needs no quotes. */
    const char* const* lpArguments;
    const char* lpszSettings;         /* INI file of the resource manager; null or empty: the system's own */
    const ProfileSettings* lpProfile; /* null: no profiling */
    int32_t nRuns;                    /* each map runs so often between one load and one unload; 0 once */
    void* user;                       /* first argument of all callbacks, any of which may be null */
    /* A map begins. `refreshPeriod` is that of the option -R, 0 when nobody wants to watch. */
    void (*onMap)(void* user, const char* path, int32_t refreshPeriod);
    MessageCallback onStatus;
    void (*onRun)(void* user); /* one of nRuns is done */
    void (*onReport)(void* user, const MapReport* report);
    /* Once, when the command line was read and before its first map. */
    void (*onSwitches)(void* user, const WindowSwitches* switches);
    DebugSession* lpDebug; /* null: no debugging */
    /* From InitializeRunMapInstance: its map runs with the cards and options of its entry, which the caller may have
     * changed, when the command line names it by its full path. Null: none. */
    RunCallerRecord* lpPrepared;
} MapServer;

/* Runs the maps one after the other until one is cancelled; the last one's code. */
WEFT_EXPORT int32_t ServeMaps(const MapServer* server);
/* What the options of a command line do, for people: some lines for each. */
WEFT_EXPORT const char* MapOptionHelp(void);

/* ---- Start and end of a program that runs maps; RunMap works without them too. 0 on success, 1 on failure. */

WEFT_EXPORT int32_t QuilInitAPI(void);
WEFT_EXPORT void QuilExitAPI(void);
/* `resourceNames` is a file of names that commands and paths may use; null or empty: none. */
WEFT_EXPORT int32_t InitPAPI(const char* resourceNames);
WEFT_EXPORT void ExitPAPI(void);
/* Reads the file again. 0 on success, 1 when no names are open or the file cannot be read. */
WEFT_EXPORT int32_t RefreshResourceNames(const char* resourceNames);
/* The name with values in place of resource names; `buffer` holds its length and 256 more. `user` is the user word of a
 * run's MapEnvironment, or null. */
WEFT_EXPORT void GetResourceAlias(const char* name, char* buffer, void* user);

/* ---- What a compiled map says of itself, as blocks. 1 when there is something; 0, with nothing changed, when the
 * pointer is set already. */

WEFT_EXPORT int32_t GetCardIOs(const char* path, CARDINFO** cards, uint16_t* cardCount, EXEOPTS* options,
                               uint16_t* error);
WEFT_EXPORT int32_t GetDatabaseInfo(const char* path, const char* entry, void** information);
/* Where the latest run by the map's own settings has put one of its logs, as much as the buffer holds. 0 when they want
 * none, or one in memory, or when the map cannot be read. The file need not be there. */
enum { MAP_LOG_TRACE, MAP_LOG_AUDIT };
WEFT_EXPORT int32_t GetMapLogPath(const char* path, int32_t log, char* buffer, uint32_t size);
WEFT_EXPORT int32_t GetRunquilTimingValues(uintptr_t reserved); /* 0 */

/* ---- Map sets and their instances. Run codes are those of formats/run_codes.h; a warning that fails the map is
 * negative, here in 16 bits. */

/* `*options` and `*cards` belong to the map set. With `image` the map lies in memory, and the path only names it. */
WEFT_EXPORT RunCallerRecord* LoadMapSet(const char* path, EXEOPTS** options, CARDINFO** cards, uint16_t* cardCount,
                                        uint16_t* error, const void* image, uint32_t imageSize);
WEFT_EXPORT int32_t FreeMapSet(RunCallerRecord* set, EXEOPTS* options, uintptr_t reserved); /* 1 */
WEFT_EXPORT int32_t MapSetCardCharset(RunCallerRecord* set, uint16_t card, uint8_t charset);
WEFT_EXPORT uint16_t RunMapSet(RunCallerRecord* set, const EXEOPTS* options, const CARDINFO* cards, uint16_t cardCount,
                               const EchoData* input, EchoData* output, char* message, uint16_t messageSize);

WEFT_EXPORT MapInstanceRecord* LoadMapInstance(RunCallerRecord* set);
/* Also hands out what watches the instance's runs, for callers that want to be called through. */
WEFT_EXPORT MapInstanceRecord* LoadMapInstanceEx(RunCallerRecord* set, MessageCallback* callback, MAPSTATUS** status);
WEFT_EXPORT int32_t FreeMapInstance(MapInstanceRecord* instance); /* 1; before its map set */
/* `map` is the map object of the platform API that stands for the run, or null. */
WEFT_EXPORT uint16_t RunMapInstance(MapInstanceRecord* instance, void* map, const EXEOPTS* options,
                                    const CARDINFO* cards, uint16_t cardCount, const EchoData* input, EchoData* output,
                                    char* message, uint16_t messageSize);
WEFT_EXPORT uint16_t DebugMapInstance(MapInstanceRecord* instance, void* map, const EXEOPTS* options,
                                      const CARDINFO* cards, uint16_t cardCount, const EchoData* input,
                                      EchoData* output, char* message, uint16_t messageSize, DebugSession* session);
/* A run that a host watches over; any number of them may share a map set. With bOwnStatus the set's status function and
 * record serve all of them, and that function may cancel runs. */
WEFT_EXPORT uint16_t RunHostedMap(RunCallerRecord* set, void* map, const RunHost* host, const EXEOPTS* options,
                                  const CARDINFO* cards, uint16_t cardCount, char* message, uint16_t messageSize);
/* Frees what a run put into the record; lpEntries stay the caller's. */
WEFT_EXPORT int32_t FreeEchoData(EchoData* data); /* 1 */

/* ---- Hearing of an adapter's events without running a map. Numbers count from 1; the lowest free one comes next. */

/* On a thread of the listener, which may be ended from within. `event` is the card's command or the file that came. */
typedef void (*AdapterEventCallback)(int32_t listener, const char* adapter, const char* event);

/* The first call opens the resource manager and takes its callbacks over. 0, -1 on failure. */
WEFT_EXPORT int32_t InitListeners(void);
WEFT_EXPORT int32_t ExitListeners(void); /* 0; ends all listeners */
/* `adapter` as rules name it, and its command. The listener's number; 0 on failure. */
WEFT_EXPORT int32_t RegisterAdapterListener(const char* adapter, const char* command, AdapterEventCallback callback);
/* 0, -1 for a number that is nobody's. */
WEFT_EXPORT int32_t UnregisterAdapterListener(int32_t listener);
WEFT_EXPORT int32_t PauseAdapterListener(int32_t listener);
WEFT_EXPORT int32_t ResumeAdapterListener(int32_t listener);

/* ---- Loaded maps that all runs of a process share. */

typedef struct MapContext* (*GetRunMapHandleFunction)(const char* path, uint16_t* cardCount, EXEOPTS* options,
                                                      CARDINFO** cards, int32_t* index, uint16_t* error,
                                                      void* reserved);
typedef void (*DecUsageRunMapTableFunction)(int32_t index);

/* The first call makes the table, hands out the two functions below, and gives 1; later ones give 0. `maximum` maps
 * stay loaded while nobody runs them: 10 to 10000, 0 for 300. */
WEFT_EXPORT int32_t InitializeRunMapTable(int32_t maximum, GetRunMapHandleFunction* getHandle,
                                          DecUsageRunMapTableFunction* giveBack);
/* Null, and a run code, when the map cannot be loaded. The cards are the caller's copy. */
WEFT_EXPORT struct MapContext* GetRunMapHandle(const char* path, uint16_t* cardCount, EXEOPTS* options,
                                               CARDINFO** cards, int32_t* index, uint16_t* error, void* reserved);
WEFT_EXPORT void DecUsageRunMapTable(int32_t index);
WEFT_EXPORT int32_t DestroyRunMapTable(void); /* 1 */

#ifdef __cplusplus
}
#endif
