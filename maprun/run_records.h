// One call of the run library and the maps that it runs, from the command line to the audit log.

#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "engine/values/shared_charset.h"
#include "formats/adapters.h"
#include "formats/resource_names.h"
#include "host/files.h"
#include "host/remarks.h"
#include "host/run_note.h"
#include "host/source_file.h"
#include "host/threads.h"
#include "maprun/dump_exit.h"
#include "maprun/exits/put_texts.h"
#include "maprun/map_entries.h"
#include "maprun/map_object.h"
#include "maprun/maprun.h"
#include "maprun/noted_objects.h"

namespace weft::maprun {

class AdapterRun;
class AuditLog;
class OpenWork;
class RunFiles;

/// What an option of the command line says of one card; what it leaves open stays as the map has it.
struct CardOption {
    bool input = false;
    uint16_t number = 0;  ///< from 1 among the input or the output cards
    uint16_t adapter = CARD_ADAPTER_FILE;
    std::string text;  ///< file name or adapter command; empty or ".": the card's own
    std::optional<bool> reusesWorkFile, appends, rollback, isWhole, backup;
    std::optional<OnSuccess::Action> success;
    struct Retry {
        int32_t attempts = 0, interval = 0;  ///< seconds

        bool operator==(const Retry&) const = default;
    };
    std::optional<Retry> retry;
    std::optional<uint16_t> scope;
    std::optional<uint32_t> fetchUnit;
    std::optional<int32_t> fetchAs;
    std::optional<uint8_t> verification;
    std::optional<std::string> metadata;
    CharsetCode charset = kCharsetNative;  ///< of a text that a rule hands over in a part of its file
    bool backupOnError = false, appendsBackup = false, uniqueBackup = false, backupInMapFolder = false;
    std::string backupFile;

    bool operator==(const CardOption&) const = default;
    bool ChangesNothing() const { return *this == CardOption{.input = input, .number = number}; }
};

/// A piece of what goes back to the caller.
struct EchoPlace {
    size_t start = 0, size = 0;
};

/// A card whose data come from the caller or go back to it.
struct MemoryCard {
    bool input = false;
    uint16_t number = 0;                    ///< as in CardOption
    std::optional<std::string_view> given;  ///< the caller's data, which outlive the run
    std::string own;                        ///< else the data
    bool isSkipped = false;                 ///< the caller does not want them
    bool isSized = false;                   ///< their length is told in front
    bool isNumber = false;                  ///< told as a number

    EchoPlace place;  ///< after the run

    std::string_view Data() const { return given ? *given : std::string_view(own); }
};

/// How a card fared in a run.
struct CardCourse {
    int32_t handle = ENV_NO_HANDLE;        ///< in the RunFiles, once it was opened
    bool isOpened = false;                 ///< tried to be
    bool isDone = false;                   ///< the engine has finished it, at least for one burst
    uint64_t bytes = 0;                    ///< of all bursts
    uint64_t reportedBytes = 0;            ///< of the whole file, once the run is settled and somebody wants to know
    uint32_t burstBytes = 0;               ///< of the current one
    int32_t adapterReturn = 0;             ///< below 0 a failure
    uint16_t code = 0;                     ///< the engine's run code
    std::string message;                   ///< of a failure
    bool isBackedUp = false;               ///< at least the data of one burst
    File unstored;                         ///< the only copy of earlier bursts, of which not all is stored yet
    std::string losses;                    ///< a line for each of the first values that are not whole
    int64_t time = 0;                      ///< nanoseconds since 1970; of the data
    std::vector<SourcePart> parts;         ///< of a source that an adapter has put together; empty for one piece
    std::optional<FileState> source;       ///< the plain file that was opened for an input
    std::shared_ptr<SourceFile> followed;  ///< the same, where it matters whether others write or take it
    bool isWritten = false;                ///< that they do
    std::optional<FileState> dataOfRules;  ///< what a rule, or a map that it ran, wrote where an output's data go
    std::string recordEnd;                 ///< that an output lacks to which more is added
    bool isUnread = false;                 ///< data of a source that was to go were left
    uint32_t wrongRecords = 0;             ///< of an input, in all bursts
    bool isSent = false;                   ///< what an adapter took cannot be undone any more
    bool hasInvalid = false;  ///< the run went on without what is not valid in it, which nobody has allowed
};

/// A card of a running map.
struct RunCard : CardCourse {
    bool input = false;
    uint16_t number = 0;  ///< as in CardOption
    uint16_t adapter = CARD_ADAPTER_FILE;
    std::string text;                      ///< a file's absolute path, else the adapter's command
    std::string database;                  ///< for people, in place of a database card's text
    MemoryCard* memory = nullptr;          ///< of a card in memory
    CharsetCode charset = kCharsetNative;  ///< as in CardOption
    std::string handedText;                ///< ... in the set of the card
    bool hasArrived = false;               ///< a file that others put there, and may still replace

    OnSuccess::Action success = OnSuccess::Keep;  ///< appended to counts as kept
    bool rollback = false;                        ///< after a failed run nothing has happened
    bool appends = false;
    bool inBursts = false;
    /// Those that an adapter gets may be things of their own, as messages are, or go behind each other. Where each
    /// would take the place of the one before, all are sent as one.
    enum class Bursts : uint8_t { Apart, Added, Held };
    Bursts bursts = Bursts::Apart;
    uint16_t scope = CardScope::Map;  ///< CardScope::End
    CardOption::Retry retry;

    enum class Backup : uint8_t { None, Always, OnError };
    Backup backup = Backup::None;
    bool appendsBackup = false;
    std::string backupFile;

    std::string shadow;      ///< written or changed in place of the file, and put there in the end
    std::string shadowName;  ///< that it has, or gets once it is whole
    File held;               ///< a source that rules change is nobody else's until it is in place again; new data of a
                             ///< target have no name before they are whole
    std::shared_ptr<void> turn;  ///< as long as the source is held
    File named;                  ///< holds the lock of new data that have a name, and are not in place yet
    bool backupFailed = false;

    bool IsFile() const { return PlaceOfData(adapter) == DataPlace::File; }
    /// Where the file lies now.
    const std::string& Path() const { return followed ? followed->Path() : text; }
};

/// The bursts of a run so far.
struct BurstCourse {
    uint32_t count = 0;              ///< that are done
    uint32_t restarts = 0;           ///< after bursts that failed
    uint16_t failure = 0;            ///< run code of the first one that failed for good
    uint32_t warnings = 0;           ///< of bursts that are done and count, as flags of dwFailFlags
    uint32_t warningsNow = 0;        ///< all that the current one has: its code is only the first one
    uint64_t losses = 0;             ///< among the remarks of bursts that are done
    std::set<uint16_t> sentByRules;  ///< adapters that have stored some in bursts
    /// A query has taken away rows of later bursts, too. What is done in databases, perhaps in its session, counts at
    /// the end of the map then.
    bool takesRows = false;
};

/// What a run has given to others, who do not give it back when it fails.
struct SentWork {
    /// Somebody has what the run made, or perhaps has it: another attempt would give it to him twice.
    bool isStored = false;
    bool hasAsked = false;  ///< databases, which may have changed something for it
    /// What a rule sent has not arrived, and nobody asked whether it did: sources may have the only copy.
    bool isLost = false;
    bool isUnderWay = false;  ///< to databases and servers

    bool MayBeStored() const { return isStored || hasAsked; }
};

/// Unless its sources are right, a run stores nothing, whatever the cards say of failures.
enum class Sources : uint8_t {
    Right,
    Lost,     ///< one is somebody else's by now
    Written,  ///< one was written meanwhile, and so was not whole
};

/// What the whole run waits for when it fails; next_attempt.h tells how long.
struct WaitingFor {
    CardOption::Retry retry;         ///< as a connection broke or a disk was full
    bool hasMissedDatabase = false;  ///< a rule got no session, with all its attempts
};

/// A call of a rule that left the engine.
struct FailedCall {
    std::string what, reason;
    bool sendsData = false;
};

/// A map of a command line, with its settings, its cards and how its run went.
struct MapRun {
    std::string path;                   ///< absolute
    std::string folder;                 ///< the path's
    std::string name;                   ///< the path's, without extension
    EXEOPTS options{};                  ///< the map's own, changed by the command line; parts that are off are cleared
    std::string auditFile;              ///< as set, then absolute, as the next one
    std::string traceFile;              ///< "" and a folder mean the map's own name there
    std::string workFolder;             ///< as set
    std::string workFiles;              ///< the beginning of the names of all work files
    std::string keptWorkFiles;          ///< the same for runs that leave them
    std::string handleInFile;           ///< for the HANDLEIN function
    std::string temporaryAudit;         ///< becomes the audit log in the end; may be empty
    uint8_t unknownCharacters = 0;      ///< bCommandSwitch of MapLoadSettings
    int32_t stopAtCard = 0;             ///< wStopOnError of MapLoadSettings
    std::optional<uint16_t> firstYear;  ///< of the command line: years of two digits begin there, 0 with the century
    CardOption::Retry retry;            ///< for files that cannot be opened

    std::vector<CARDINFO> cardInfo;  ///< empty when the map could not be read
    std::vector<CardOption> cardOptions;
    std::vector<MemoryCard> memoryCards;
    std::string commandText;  ///< its part of the command line, without secrets
    bool returnsNoCode = false;

    // While it runs.
    uint32_t sequence = 0;  ///< number of the run in this process
    int32_t instance = 0;   ///< the run's number for adapters and libraries: maps that it calls have the same one
    DumpPosition dump;      ///< without a map when this one is neither recorded nor played back
    std::vector<RunCard> cards;
    uint16_t inputCount = 0;
    bool hasBursts = false;
    BurstCourse bursts;
    bool hasWarned = false;     ///< its run code so far is not 0, though the map may succeed with it
    int64_t started = 0;        ///< steady nanoseconds
    MAPSTATUS status{};         ///< the latest
    AuditLog* audit = nullptr;  ///< while one is written
    MapObject object;
    std::shared_ptr<AdapterRun> adapterRun;  ///< from the first card or rule on that needs an adapter
    FailTextRecord failText{};
    EchoPlace auditPlace;  ///< of an audit log in memory
    std::string trouble;   ///< the first file that failed and why, for people
    NotedObjects invalid;
    uint32_t mostFaults = 0;  ///< wrong objects that are told one by one; 0: a handful
    Remarks remarks;          ///< whatever has no code of its own
    FailedCall failedCall;    ///< the latest; empty when it only found nothing
    PutTexts putTexts;
    SentWork sent;
    Sources sources = Sources::Right;
    std::shared_ptr<RunNote> note;  ///< from the first burst that stores something, or while files are put in place
    bool hasFlushed = false;        ///< the names of all that it has put in place are on the disk
    WaitingFor next;

    /// Of all parts of the audit log.
    uint32_t HighestAuditKind() const {
        return std::max({options.dwAuditLog, options.dwDataLog & DATA_AUDIT, options.dwMSAudit, options.dwCSAudit,
                         options.dwBurstAudit});
    }
    bool StoresNothing() const { return sources != Sources::Right; }
    /// As a source was written meanwhile: the files will come again.
    bool IsVoid() const { return sources == Sources::Written; }
    bool IsDumped() const { return !dump.map.empty(); }
    bool AuditInMemory() const { return options.bAuditOn != 0 && options.bMemoryLog != 0; }
    /// Work files of this run alone, which no later run uses.
    bool HasOwnWorkFiles() const { return workFiles != keptWorkFiles; }
    bool WorksInMemory() const { return options.nWorkFileType == WORK_IN_MEMORY; }
    /// By its number as in CardOption; null for none.
    const RunCard* FindCard(bool input, uint32_t number) const {
        const size_t index = number + (input ? 0 : inputCount);
        return number != 0 && index <= (input ? inputCount : cards.size()) ? &cards[index - 1] : nullptr;
    }
    /// Over the whole map, input cards first.
    size_t IndexOf(const RunCard& card) const { return card.number - 1u + (card.input ? 0 : inputCount); }
    const CARDINFO& InfoOf(const RunCard& card) const { return cardInfo[IndexOf(card)]; }
    /// That wrong records may pass is told where nobody else counts them.
    enum class LetPass : uint8_t { Untold, Told };
    /// Why the run ended with this code, for people; a line for each thing when there are several.
    std::string Reason(int32_t code, LetPass records = LetPass::Untold) const;
    /// The code to go on with: a loss in this burst fails it where the map wants that of outputs with errors.
    uint16_t CodeWithLosses(uint16_t code) const;
    void NoteTrouble(std::string_view file, std::string_view reason) {
        if (trouble.empty()) trouble.append(file).append(": ").append(reason);
    }
};

enum class Caller : uint8_t { Program, CommandServer, RunFunction, Launcher };

/// What a run shares with the maps that its rules run, and they with theirs.
struct RunChain {
    /// An adapter's transaction that waits for the end of a run.
    struct Transaction {
        std::shared_ptr<OpenWork> work;
        int32_t depth;  ///< of that run
    };
    std::vector<Transaction> transactions;
    uint64_t runs = 0;                                 ///< that rules have begun
    bool tookSources = false;                          ///< data of one of the maps are no longer where they were
    std::vector<std::shared_ptr<SourceFile>> sources;  ///< of called maps, to go once the outermost one has succeeded
    std::vector<FileState> taken;                      ///< of all maps
    std::set<std::string> folders;  ///< in which called maps put data of which there is no other copy
    std::map<std::string, OwnedEntry, std::less<>> maps;  ///< loaded, by path
};

/// What one call of the library brings with it, and what its command line and its maps add.
struct RunCall {
    Caller caller = Caller::Program;
    std::string platform;  ///< the kind of caller, as the audit log tells it
    std::shared_ptr<const ResourceNames> names;
    CriticalSection* lock = nullptr;  ///< null: the library's own
    RunFiles* parent = nullptr;       ///< of a map that called this one
    MapSetEntry* prepared = nullptr;
    InstanceContext* instance = nullptr;  ///< of the prepared map, where its entry has none
    DebugSession* debug = nullptr;
    const ProfileSettings* profile = nullptr;
    MessageCallback status = nullptr;
    void* statusUser = nullptr;  ///< null: the callback gets the run's own word
    MAPSTATUS* statusRecord = nullptr;
    const MapServer* server = nullptr;
    std::shared_ptr<DumpExit> dump;
    std::string resourceSettings;       ///< of the resource manager; empty: the system's own
    const RunHost* host = nullptr;      ///< watches over the run, see host_calls.h
    int32_t mapInstance = 0;            ///< the caller's number for its runs; 0: each gets one
    int32_t depth = 0;                  ///< of RUN calls that led here
    std::optional<uint16_t> firstYear;  ///< as the calling map has it
    std::string branch;                 ///< as QPI_MAP_BRANCH has it
    std::shared_ptr<RunChain> chain;
    size_t firstTransaction = 0;  ///< among those of the chain: those before it are the callers'

    // From the command line.
    std::vector<MapRun> maps;
    int32_t refused = 0;      ///< the run code of a wrong command line
    std::string wrong;        ///< what is wrong in it, cut short
    std::string idleOptions;  ///< that stand in front of all maps of their text, where they change none
    std::string commandFile;
    std::string commandFileText;
    struct Switches {
        bool writesResult = false;  ///< into a file beside each map
        uint8_t refreshPeriod = 4;  ///< how eagerly the run is shown; 0 not at all
        bool showsElapsed = true;   ///< when it is over
        WindowSwitches window{};
    } switches;

    std::string echo;           ///< what goes back to the caller,
    SharedCharset echoCharset;  ///< ... and the character set of its texts
    bool echoHoldsBytes = false;

    /// Whether texts of cards stand for nothing but themselves.
    bool TextsAreFinal() const { return host && host->bTextsAreFinal && depth == 0; }
};

/// Process-wide; see library.cpp.
CriticalSection& LibraryLock();
std::shared_ptr<const ResourceNames> LibraryNames();
/// Whoever has begun the library's use keeps the resource manager's connections from one run to the next.
void KeepResources(const std::shared_ptr<void>& table);

}  // namespace weft::maprun
