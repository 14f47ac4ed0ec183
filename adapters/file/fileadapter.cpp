/*
 * Turns C entries into calls on one adapter object, which holds the trace, the triggers and the
 * journal folder for the whole process. The extras and the journal folder are only stored; the
 * first InitFileTriggers after that opens the trace, replays the journals and then hands the
 * watches to FileTriggers. Runs report back through NoteFileRun and FileDelete, which tell the
 * triggers what was read, placed or removed, and through JournalFileTrigger, which writes the
 * journal. The fields of EXITPARAM change their meaning between entries: dwToLen is a count of
 * records in one and the number of a watch in another.
 */
#include "adapters/file/fileadapter.h"

#include <new>
#include <span>

#include "adapters/file/file_triggers.h"
#include "adapters/file/journal.h"
#include "adapters/file/journal_replay.h"
#include "formats/adapter_config50.h"
#include "formats/triggers.h"
#include "host/call_messages.h"
#include "host/immortal.h"
#include "host/source_file.h"
#include "platform/adapters.h"

using namespace weft;
using namespace weft::fileadapter;

extern "C" {

// Cards and rules read and write files without an adapter; of this one they only choose the settings.
WEFT_EXPORT QPI_ADAPTER_CONFIG fileadapter_config = {.size = QPI_ADAPTER_CONFIG_LAYOUT,
                                                     .TransMode = 25,
                                                     .BurstType = 29,
                                                     .Listener = 1,
                                                     .Retries = 1,
                                                     .SourceScopes = 1,
                                                     .SourceOnSuccess = 7,
                                                     .SourceOnFailure = 3,
                                                     .DefSourceScope = 1,
                                                     .DefSourceOnSuccess = 2,
                                                     .DefSourceOnFailure = 1,
                                                     .TargetScopes = 5,
                                                     .TargetOnSuccess = 31,
                                                     .TargetOnFailure = 3,
                                                     .DefTargetScope = 1,
                                                     .DefTargetOnSuccess = 1,
                                                     .DefTargetOnFailure = 1};

// The entries are found by these texts, so a function that gets another name needs its text
// changed here, too. StopFileTriggers is not among them.
WEFT_EXPORT ADAPTER_CONFIG50 fileadapter_config50 = {.size = ADAPTER_CONFIG50_LAYOUT,
                                                     .lpszInitialise = "InitFileTriggers",
                                                     .lpszDestroy = "DestroyFileTriggers",
                                                     .lpszPause = "PauseFileTriggers",
                                                     .lpszContinue = "ContinueFileTriggers"};
}

namespace {

// A new code must not be -4: KeepJournal returns that one, and JournalFileTrigger hands it on
// unchanged.
enum Result : int32_t {
    kNoMemory = -1,
    kNoJournalFolder = -3,
    kMarksDiffer = -10,
    kWrongRecord = -11,
    kNoSuchWatch = -12,
};

/// What the process has of the file adapter.
struct FileAdapter {
    // Has to stand before triggers: members are made in this order, and FileTriggers keeps a
    // reference to the trace.
    TraceFile trace;
    FileTriggers triggers{trace};
    std::string tracePath, traceId, journalFolder;
    bool hasBegun = false;  ///< the trace is open, and what a crash left behind is settled
};

FileAdapter& TheAdapter() {
    static Immortal<FileAdapter> adapter;
    return *adapter;
}

/// Why the journal folder cannot be used.
std::error_code Begin(FileAdapter& adapter) {
    // The trace comes first, as the failures below are printed to it.
    adapter.trace.Open(adapter.tracePath, adapter.traceId);
    if (!adapter.journalFolder.empty()) {
        if (!CanEnterFolder(adapter.journalFolder)) {
            adapter.trace.Print("Failed to access Journal DIR");
            // FlushFolder is called for its error, which may tell more than that the folder cannot
            // be entered. When it has none, permission_denied takes its place, since an empty code
            // would mean success to InitFileTriggers.
            const std::error_code error = FlushFolder(adapter.journalFolder);
            return error ? error : make_error_code(std::errc::permission_denied);
        }
        // A failed replay is printed, but does not keep the watching from starting.
        if (ReplayJournals(adapter.journalFolder) != 0) adapter.trace.Print("Failed to process Journal file");
    }
    // Not reached when the folder is refused, so the next InitFileTriggers tries all of this
    // again.
    adapter.hasBegun = true;
    return {};
}

int32_t Refuse(EXITPARAM& call, int32_t code, std::string_view message = {}) {
    call.nReturn = code;
    SetMessage(call.szErrMsg, message);
    return code;
}

/// Null for all watches.
std::optional<uint32_t> WatchOf(const EXITPARAM* call) {
    // With three watches, a dwToLen of 3 means all of them when lpDataToApp is set, and the watch
    // number 3 when it is null. Any other count beside lpDataToApp is taken for the number of a
    // watch.
    if (!call || (call->lpDataToApp && call->dwToLen == TheAdapter().triggers.Count())) return std::nullopt;
    return call->dwToLen;
}

}  // namespace

int32_t InitFileTriggers(EXITPARAM* call) {
    if (!call) return 0;
    // nReturn and szErrMsg stay untouched here, since a record of another size may have them
    // elsewhere.
    if (call->dwSize != EXITPARAM_SIZE) return kWrongRecord;
    FileAdapter& adapter = TheAdapter();
    if (const std::error_code error = adapter.hasBegun ? std::error_code() : Begin(adapter)) {
        return Refuse(*call, kNoJournalFolder,
                      "The journal folder cannot be used: " + adapter.journalFolder + ": " + error.message());
    }
    // A call without entries has done its work by now: the trace is open and the journals were
    // replayed, and no watch is added.
    if (call->dwToLen == 0 || !call->lpDataToApp) return 0;
    try {
        const auto* entries = static_cast<const TriggerEntry*>(call->lpDataToApp);
        // lpv is the callback itself here, not a pointer to a record as in SetFileAdapterExtras.
        const bool isWatching = adapter.triggers.Add(std::vector<Watch>(entries, entries + call->dwToLen),
                                                     reinterpret_cast<FileTriggers::Callback>(call->lpv));
        return isWatching ? 0 : Refuse(*call, kMarksDiffer, "Hi - Lo mismatch for watches");
    } catch (const std::bad_alloc&) {
        // Building the vector or adding the watches can run out of memory; the caller gets a code
        // for that instead of an exception.
        return Refuse(*call, kNoMemory);
    }
}

int32_t PauseFileTriggers(EXITPARAM* call) {
    return TheAdapter().triggers.Pause(WatchOf(call)) ? 0 : kNoSuchWatch;
}

int32_t ContinueFileTriggers(EXITPARAM* call) {
    return TheAdapter().triggers.Continue(WatchOf(call)) ? 0 : kNoSuchWatch;
}

// Leaves hasBegun as it is, so that an InitFileTriggers after it neither opens the trace nor
// replays the journals again.
int32_t StopFileTriggers(EXITPARAM*) {
    TheAdapter().triggers.Stop();
    return 0;
}

/// With entries, as they were given to InitFileTriggers, only these end.
int32_t DestroyFileTriggers(EXITPARAM* call) {
    if (call && call->dwToLen != 0 && call->lpDataToApp) {
        for (const TriggerEntry& entry : std::span(static_cast<const TriggerEntry*>(call->lpDataToApp), call->dwToLen))
            TheAdapter().triggers.Remove(entry.wWatch, entry.wCard);
        // The adapter stays begun, even when the last watch has gone this way.
        return 0;
    }
    // Paths and settings outlast this, but the next InitFileTriggers opens the trace and replays
    // the journals once more.
    TheAdapter().triggers.End();
    TheAdapter().hasBegun = false;
    return 0;
}

int32_t SetFileAdapterExtras(EXITPARAM* call) {
    if (!call || !call->lpv) return 0;
    const auto& extras = *static_cast<const FileAdapterExtras*>(call->lpv);
    FileAdapter& adapter = TheAdapter();
    adapter.tracePath = TextView(extras.lpszTrace);
    adapter.traceId = TextView(extras.lpszTraceId);
    // A zero counts as zero and not as the default of TriggerSettings: with dwListenCount 0 all
    // files are looked at in one go, not 25.
    adapter.triggers.Configure({.listenCount = extras.dwListenCount,
                                .sleep = std::chrono::milliseconds(extras.dwSleepMilliseconds),
                                .settle = std::chrono::seconds(extras.dwSettleSeconds),
                                .watchesHidden = extras.bWatchHidden != 0});
    return 0;
}

int32_t SetJournalDir(EXITPARAM* call) {
    // An empty folder turns the journals off: Begin replays nothing, and JournalFileTrigger
    // returns 0 without writing.
    if (call) TheAdapter().journalFolder = TextView(call->lpszMapDirectory);
    return 0;
}

int32_t JournalFileTrigger(EXITPARAM* call) {
    const std::string& folder = TheAdapter().journalFolder;
    if (!call || folder.empty() || !call->lpDataToApp) return 0;
    // KeepJournal also changes the record, leaving the file's handle and the places of the
    // statuses in it. A run therefore has to pass the same record from its first action to its
    // last.
    return KeepJournal(folder, call->dwMapInstance, call->wScope, call->wCardNum,
                       *static_cast<JournalRecord*>(call->lpDataToApp));
}

int32_t FileDelete(EXITPARAM* call) {
    constexpr int32_t kNotRemoved = -1;
    if (!call || !call->lpszCmdLine || !call->lpDataToApp) return kNotRemoved;
    FileAdapter& adapter = TheAdapter();
    const std::string path = call->lpszCmdLine;
    adapter.trace.Print("FADPT: trying to delete %s", path);
    // The run has taken it, so that nobody finds it under its own name any more.
    adapter.triggers.Forget(OwnPathOf(path), *static_cast<const FileState*>(call->lpDataToApp));
    // The triggers have forgotten the file by now, and this is not undone when the removal fails.
    // Only such a failure sets nReturn; a call without a path or FileState returns -1 and leaves
    // it alone.
    if (const std::error_code error = RemoveFile(path)) {
        adapter.trace.Print("FADPT: failed to remove %s err=%d", path, error.value());
        call->nReturn = error.value();
        return kNotRemoved;
    }
    return 0;
}

int32_t NoteFileRun(EXITPARAM* call) {
    if (!call || !call->lpszCmdLine) return 0;
    FileTriggers& triggers = TheAdapter().triggers;
    const std::string path = call->lpszCmdLine;
    switch (call->wScope) {
        case FILE_RUN_BEGINS:
            triggers.BeginRun(call->dwToLen, path);
            return 0;
        case FILE_RUN_OPENS:
            if (!call->lpDataToApp) return 0;
            // The bool becomes 1 or 0. No other case returns anything but 0.
            return triggers.NoteOpened(call->dwToLen, path, *static_cast<const FileState*>(call->lpDataToApp));
        case FILE_RUN_ENDS:
        case FILE_RUN_IS_VOID:
            triggers.EndRun(call->dwToLen, path, call->wScope == FILE_RUN_IS_VOID);
            return 0;
        // This belongs to no watch, and dwToLen is not looked at.
        case FILE_IS_PLACED:
            triggers.NotePlaced(path);
            return 0;
        default:
            return 0;
    }
}
