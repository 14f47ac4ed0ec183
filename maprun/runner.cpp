/*
 * Takes one map from its preparation to the answer for its caller. RunOneMap builds a Runner for
 * the single run, and a result code passes through preparation, the engine and the settling of
 * cards, where each step may replace it, until Classify decides what counts as success. Clean-up,
 * the word to the host and the echo then depend on that outcome. The steps share the RunCall,
 * which may span several maps, and the MapRun of this one. During the run the engine calls back
 * into TellStatus, which goes through ShowStatus to whoever watches, and a zero answer there asks
 * the engine to stop.
 */
#include "maprun/runner.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>

#include "engine/engine.h"
#include "formats/run_codes.h"
#include "host/blocks.h"
#include "host/clock.h"
#include "host/doubtful_files.h"
#include "host/files.h"
#include "host/notices.h"
#include "host/process.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "maprun/adapters/adapter_api.h"
#include "maprun/audit_log.h"
#include "maprun/card_preparation.h"
#include "maprun/command_line.h"
#include "maprun/exits/exit_hook.h"
#include "maprun/host_calls.h"
#include "maprun/outcome.h"
#include "maprun/run_files.h"
#include "maprun/run_names.h"
#include "maprun/settlement.h"
#include "maprun/source_taking.h"

namespace weft::maprun {
namespace {

// Shared by all threads of the process. It is raised before it is read, so the first run gets 1,
// and 0 can go on meaning "no number given" in FindInstance.
std::atomic<uint32_t> runsOfProcess = 0;

// Serves a single run and holds references to the call and the map, so both have to outlive it.
class Runner {
  public:
    Runner(RunCall& call, MapRun& map) : call_(call), map_(map), files_(&call, &map) {}

    int32_t Run() {
        const RemarksOfThread listening(map_.remarks);
        map_.remarks.waits = WaitsOf(call_, map_);
        const PumpOfThread goingOn([this] { return !map_.object.IsAborted(); });
        map_.started = SteadyNanoseconds();
        map_.sequence = ++runsOfProcess;
        map_.instance = FindInstance();
        // Here kMapCompleted means only that the engine may be called. With any other code the
        // block for settling and removing is skipped, but the reports and the answer below still
        // take place.
        uint16_t code = Prepare();
        const bool hasRun = code == kMapCompleted;
        if (hasRun) {
            map_.object.NumberInstance(map_.instance);
            map_.object.Report(MapEvent::RunBegins);
            WriteTraceBanner(call_, map_, true);
            code = CallEngine();
            if (code == kMapOpenInputFailed) NoteLargeCards();
            // The draft has the code and time of the engine alone. Finish below gets the code
            // after the cards are settled, which may be another one.
            if (map_.audit && call_.host) map_.audit->Draft(code, SteadyNanoseconds() - map_.started);
            code = SettleCards(call_, map_, code);
            // An adapter that gave up its wait for this reason told a failure.
            if (map_.object.IsAborted() && !Classify(code, map_.options.dwFailFlags).succeeded) code = kMapUserAborted;
            WriteTraceBanner(call_, map_, false);
            if (map_.audit || call_.host) AuditLog::ExamineCards(map_);
            if (map_.audit) map_.audit->Finish(code, SteadyNanoseconds() - map_.started);
            map_.audit = nullptr;
            files_.LetGo();
        }
        // From here on there are two codes: the raw one still tells an abort or a warning apart,
        // while the classified one goes to the host, the echo and the caller.
        const Outcome outcome = Classify(code, map_.options.dwFailFlags);
        if (outcome.code == kMapCompleted && code != kMapCompleted) map_.invalid = {};  // it does not count
        if (!outcome.succeeded && code != kMapOutContainsErrWarn)
            map_.remarks.Clear(Remarks::Kind::Value);  // nor does what is not written
        if (hasRun) {
            if (!map_.WorksInMemory() && MayFindWorkFiles() &&
                (map_.options.bDeleteWorkFiles || code == kMapUserAborted))
                RemoveWorkFiles();
            // A failed run drops its note at once. A successful one keeps it until its sources are
            // removed and the chain has ended.
            if (!outcome.succeeded) map_.note.reset();
            if (outcome.succeeded) RemoveUnwantedTargets(map_);
            RemoveSources(call_, map_, outcome.succeeded);
        }
        // The text has to be copied before its block is freed, and the field is emptied afterwards
        // so that nothing frees or reads the block again.
        if (map_.failText.lpszText) map_.trouble.assign(map_.failText.lpszText, map_.failText.dwLength);
        BlockFree(map_.failText.lpszText);
        map_.failText = {};
        TellCardObjects();
        map_.object.Report(MapEvent::RunDone);
        if (call_.depth == 0) EndChain(outcome.succeeded);
        // A map that a rule runs shares the instance of its caller, so ending it at a greater
        // depth would end the adapter run that the caller is still using.
        if (call_.depth == 0) EndAdapterRun(map_.instance);
        for (RunCard& card : map_.cards) card.followed.reset();  // what has not gone gets its name back
        map_.note.reset();
        if (!outcome.succeeded && !map_.IsVoid()) LeavePartlyStored();
        if (isToldToHost_) TellEnd(call_, map_, outcome.code, outcome.succeeded);
        Answer(outcome);
        return outcome.code;
    }

  private:
    /// A map that a rule runs has the number of its caller: neither can wait for a connection of the other.
    int32_t FindInstance() const {
        const MapRun* const caller = call_.parent ? call_.parent->Map() : nullptr;
        if (caller) return caller->instance;
        if (call_.host) return call_.host->nInstance;
        // Zero counts as not given. With 0 from the object and 7 from the call the result is 7;
        // with 0 from both, the sequence of this run is taken.
        for (const int32_t given : {map_.object.Instance(), call_.mapInstance}) {
            if (given != 0) return given;
        }
        return static_cast<int32_t>(map_.sequence);
    }

    // Comes before RunDone is reported, so the object has the errors when it hears of the end. A
    // negative adapter return puts the message of the card in place of the texts on invalid data
    // and losses. Cards without text are passed over.
    void TellCardObjects() {
        if (!map_.object) return;
        for (const RunCard& card : map_.cards) {
            const std::string text = card.adapterReturn < 0 ? card.message : map_.invalid.TextOf(card) + card.losses;
            if (!text.empty()) map_.object.TellError(card.input, card.number, card.code, text);
        }
    }

    /// The engine gives up cards that pass what their positions can count; only those of a burst have to fit.
    void NoteLargeCards() {
        for (const RunCard& card : map_.cards) {
            if (!card.isOpened || !card.IsFile() || !card.input) continue;
            const std::optional<FileInfo> file = GetFileInfo(Exactly(card.text));
            // A file of 4,294,967,295 bytes still passes; one byte more and it gets a note.
            if (!file || file->size <= UINT32_MAX) continue;
            const bool hasBursts = card.inBursts && map_.InfoOf(card).dwFetchUnit != 0;
            map_.NoteTrouble(card.text, hasBursts ? "In bursts, it has to be nothing but records: see bursts.md"
                                                  : "A card of more than 4 GB needs bursts, as -IF1UF1000 has "
                                                    "them: see bursts.md");
        }
    }

    /// A host that maps files by itself would store again what earlier bursts have stored, or databases may have.
    void LeavePartlyStored() const {
        const bool isPart = map_.remarks.stored == Remarks::Stored::Part;
        // Concerns only the outermost map of a host, and only if something was stored although the
        // run failed. Without that, the sources can simply be mapped again.
        if (!call_.host || call_.depth != 0 || !(map_.sent.isStored || isPart)) return;
        // If a part was stored, every input card with a source is in doubt. If data was merely
        // sent and stored by bursts, only the cards of the bursts are.
        for (const RunCard& card : map_.cards)
            if (card.input && (card.inBursts || isPart) && card.source)
                NoteDoubt(card.text, *card.source, StoredPart::Known);
    }

    /// Maps that were called may have changed when the next one of the command line calls them.
    void EndChain(bool succeeded) {
        // The chain leaves the call even after a failure, so a later map cannot pick it up. The
        // sources it names are then left where they are.
        const std::shared_ptr<RunChain> chain = std::move(call_.chain);
        if (chain && succeeded) RemoveSourcesOfChain(call_, map_, *chain);
    }

    // Returns kMapCompleted when the engine may be called, otherwise the reason why not. The host
    // is told after cards and file names are ready, and the audit log begins last, so a refusal by
    // the host leaves no log begun.
    uint16_t Prepare() {
        SetRunFolder(map_);
        if (!call_.prepared && !CanEnterFolder(map_.folder)) {
            map_.NoteTrouble(map_.folder, "The folder cannot be entered");
            return kMapOpenMapFailed;
        }
        // Card information that is already there is used as it is; only an empty list is read from
        // the map.
        if (uint16_t error = 0; map_.cardInfo.empty() && !ReadMapInformation(map_, error)) {
            // Opened just to learn the message of the system, as the error code alone does not say
            // why the file cannot be read.
            if (const File map(map_.path, FileMode::Read); !map) map_.NoteTrouble(map_.path, map.Error().message());
            if (error == kMapReadMapFailed) map_.NoteTrouble(map_.path, "buildmap makes compiled maps");
            if (error == kMapCardOverrideBad) {
                map_.NoteTrouble(map_.path, "The command of a card has more than 2,050 bytes");
                TellTrace(call_, kTraceBadCards, map_.path);
            }
            return error;
        }
        PrepareCards(call_, map_);
        BuildRunFileNames(call_, map_);
        BeginDump();
        if (call_.host) {
            NameNewFiles(call_, map_);
            // Set before the host is asked, so that a host that refuses the run still hears of its
            // end.
            isToldToHost_ = true;
            if (const uint16_t refusal = TellBegin(call_, map_)) return refusal;
        }
        if (!map_.options.bAuditOn) return kMapCompleted;
        return audit_.Begin() ? kMapCompleted : kMapOpenAuditFail;
    }

    void BeginDump() {
        if (!call_.dump || !call_.dump->IsSelected(map_.name)) return;
        const MapRun* caller = call_.parent ? call_.parent->Map() : nullptr;
        map_.dump.map = map_.name;
        // Maps that rules run inherit the number of the outermost map, which ties their dumps
        // together. They also get a run instance, which tells repeated calls apart.
        map_.dump.mapInstance = caller ? caller->dump.mapInstance : static_cast<int32_t>(map_.sequence);
        if (caller) map_.dump.runInstance = call_.dump->NextRunInstance(map_.path);
        if (call_.dump->PlaysBack()) return;
        for (const CARDINFO& card : map_.cardInfo)
            call_.dump->KeepMetadata(std::string(TextView(card.szMetaDataLocation, CARDINFO_TEXT_SIZE)), map_.folder);
    }

    // Loads the map or takes the prepared one, runs it as often as the server asks, and settles
    // sources, new data and adapters after each run. Without a map it returns the error of
    // loading.
    uint16_t CallEngine() {
        MapLoadSettings settings = LoadSettingsOf(map_);
        settings.lpProfile = call_.profile;
        if (map_.options.dwDataLog & DATA_AUDIT) settings.hAudit = audit_.Handle();

        uint16_t error = kMapCompleted;
        MapSetEntry* prepared = call_.prepared;
        // The prepared entry holds for one path only. If this run has another map, it is loaded
        // here and unloaded again at the end.
        if (prepared && map_.path != TextView(prepared->szPath, MAP_PATH_SIZE)) prepared = nullptr;
        MapContext* map = prepared ? LoadPrepared(*prepared, settings, error) : Load(settings, error);
        if (!map) return error;
        if (call_.debug) SetBreakpoints(map);
        InstanceContext* instance = nullptr;  // one for this run
        if (prepared) instance = call_.instance ? call_.instance : prepared->hInstance;
        uint16_t code = kMapCompleted;
        const MapServer* server = call_.server;
        // Counts down and stops after 1, so 0 and 1 both run the map once, while 3 gives the runs
        // 3, 2 and 1. The server is told after each of these, but not for 0. An abort by the user
        // ends the loop early.
        for (int32_t run = server ? server->nRuns : 0; run >= 0; --run) {
            files_.BeginRun();
            code = RunLoaded(map, instance, settings);
            // For the engine a warning that fails the map is still one, which graver ones of other bursts hide.
            if (map_.bursts.failure != 0 && Classify(code, map_.options.dwFailFlags).succeeded)
                code = map_.bursts.failure;
            code = CodeThatCounts(code, map_.bursts.warnings, map_.options.dwFailFlags);
            TellPhase(call_, map_, HOST_AT_END, nullptr);
            // Each step gets the code of the one before: a failure in taking the sources reaches
            // the new data, and either failure reaches the adapters, which are settled last.
            code = TakeSources(call_, map_, code, true);
            code = SecureNewData(call_, map_, code);
            code = files_.SettleAdapters(code, true);
            const bool isStored = Classify(code, map_.options.dwFailFlags).succeeded;
            // A failure after data was stored leaves the note at Sending, so it can be told from
            // one that stored nothing.
            const auto failed = map_.sent.isStored ? RunNote::State::Sending : RunNote::State::Begun;
            if (map_.note) map_.note->Tell(isStored ? RunNote::State::Done : failed);
            if (run != 0 && server->onRun) server->onRun(server->user);
            if (run <= 1 || code == kMapUserAborted) break;
        }
        // A prepared map stays loaded in its entry for the next run.
        if (!prepared) UnLoadQuilMap(map, &files_.Slots());
        return code;
    }

    MapContext* Load(MapLoadSettings settings, uint16_t& error) {
        // The settings are a copy, so this does not touch those of the caller. RunLoaded hands
        // over the cards with each run instead.
        settings.lpCardInfo = nullptr;
        settings.nCards = 0;
        return LoadQuilMap(map_.path.c_str(), TellStatus, &settings, &files_.Slots(), CallExit, &error);
    }
    /// Its first run loads it; others that begin at the same time wait for that.
    MapContext* LoadPrepared(MapSetEntry& prepared, const MapLoadSettings& settings, uint16_t& error) {
        // The handle is a plain field, so whatever may run at the same time has to reach it
        // through an atomic_ref as well.
        const std::atomic_ref loaded(prepared.hMap);
        if (MapContext* const map = loaded.load()) return map;
        // One lock serves all prepared maps, so the first loads of different maps also wait for
        // each other.
        static std::mutex loading;
        const std::lock_guard guard(loading);
        // Checked again, as another thread may have loaded it during the wait. If loading fails
        // the handle stays null, and the next run tries anew.
        if (!loaded.load()) loaded = Load(settings, error);
        return loaded;
    }

    uint16_t RunLoaded(MapContext* map, InstanceContext* instance, const MapLoadSettings& settings) {
        // A server runs the map several times, and each run may leave a text. The one from before
        // is freed here, the last one by Run.
        BlockFree(map_.failText.lpszText);
        map_.failText = {};
        MapEnvironment* slots = &files_.Slots();
        if (instance)
            return RunInstance(instance, settings.lpCardInfo, settings.nCards, settings.lpszWorkPrefix, settings.hAudit,
                               slots, &map_.failText, &settings);
        return RunQuilMap(map, settings.lpCardInfo, settings.nCards, settings.lpszWorkPrefix, settings.hAudit, slots,
                          &map_.failText, &settings);
    }

    void SetBreakpoints(MapContext* map) {
        const int32_t count = std::min(call_.debug->nBreakpoints, MAX_BREAKPOINTS);
        SetBreakPoint(map, &files_.Slots(), nullptr, false);  // without those of an earlier session
        for (int32_t i = 0; i < count; ++i) SetBreakPoint(map, &files_.Slots(), &call_.debug->breakpoints[i], true);
    }

    /// A loaded map looks for those of earlier runs once, and again after a run that may have kept some.
    bool MayFindWorkFiles() {
        if (!call_.prepared) return true;
        const std::atomic_ref known(call_.prepared->qwNoWorkFiles);
        // The lowest bit is set so that a hash is never 0, which stands for a map without work
        // files of its own: a hash of 6 becomes 7. With 0 the search is made every time.
        const uint64_t names = map_.HasOwnWorkFiles() ? std::hash<std::string>()(map_.keptWorkFiles) | 1 : 0;
        if (names != 0 && known == names) return false;
        known = names;  // before it is so: a run that keeps some meanwhile has the last word
        return true;
    }

    /// Those that this run or an earlier one kept; of targets none are kept. Its own are gone by now.
    void RemoveWorkFiles() {
        for (size_t i = 0; i < map_.cards.size(); ++i) {
            // Both lists have the same order, so one index serves the card and its flags. Work
            // files marked for reuse stay for later runs.
            if (map_.cardInfo[i].byFlag & CARD_REUSE_WORK_FILE) continue;
            if (map_.cards[i].input || !map_.HasOwnWorkFiles())
                RemoveExactly(WorkFileName(map_.keptWorkFiles, map_.cards[i]));
        }
    }

    /// The code, the data of output cards, the audit log: whatever the caller wants back in memory.
    void Answer(const Outcome& outcome) {
        // The code comes first in the echo. A map that returns no code still gives it on failure,
        // unless the audit log is wanted in memory.
        if (!map_.AuditInMemory() && !(outcome.succeeded && map_.returnsNoCode)) {
            call_.echo += std::to_string(outcome.code);
            call_.echoCharset.Add(kCharsetAscii);
        }
        for (const RunCard& card : map_.cards) {
            if (card.input || !card.memory || card.memory->isSkipped || !outcome.succeeded) continue;
            const std::string_view data = card.memory->Data();
            if (card.memory->isNumber) {
                // Leading zeros and whatever follows the digits are lost: "007" gives "7 " and
                // "12abc" gives "12 ". The copy is needed because strtoll wants a terminated text,
                // which a view does not promise.
                call_.echo += std::to_string(std::strtoll(std::string(data).c_str(), nullptr, 10)) + " ";
                call_.echoCharset.Add(kCharsetAscii);
            } else {
                card.memory->place = AddToEcho(data, card.memory->isSized);
                call_.echoCharset.Add(map_.InfoOf(card).byCharset);
                call_.echoHoldsBytes |= map_.InfoOf(card).bHoldsBytes != 0;
            }
        }
        // Unlike the data of cards, the audit log is also given back after a failure.
        const std::string audit = audit_.TakeText();
        if (audit.empty()) return;
        map_.auditPlace = AddToEcho(audit, map_.options.bMemoryActionSized);
        call_.echoCharset.Add(kConverterUtf8);
    }
    // Returns offset and length rather than a pointer, since the echo may move as it grows. The
    // place leaves out the size in front: "abc" sized in an empty echo gives "3 abc" and the place
    // 2, 3.
    EchoPlace AddToEcho(std::string_view data, bool isSized) {
        if (isSized) {
            call_.echo += std::to_string(data.size()) + " ";
            call_.echoCharset.Add(kCharsetAscii);
        }
        call_.echo += data;
        return {call_.echo.size() - data.size(), data.size()};
    }

    RunCall& call_;
    MapRun& map_;
    RunFiles files_;
    // Has to stand after files_, which it is built from: members are made in this order and
    // destroyed in the reverse one.
    AuditLog audit_{files_};
    bool isToldToHost_ = false;
};

}  // namespace

int32_t RunOneMap(RunCall& call, MapRun& map) {
    return Runner(call, map).Run();
}

/// WEFT_THREADS says how many threads work on one large card; without it all processors do.
static uint8_t ThreadsOfRun() {
    // Read once per process, so later changes of the variable have no effect. "300" becomes 255,
    // while "-2" and "abc" become 0.
    static const auto threads = static_cast<uint8_t>(
        std::clamp(std::atoi(GetVariable("WEFT_THREADS").value_or("").c_str()), 0, int{UINT8_MAX}));
    return threads;
}

// The result points into the map, so its card list and file names must neither change nor go away
// while the settings are in use.
MapLoadSettings LoadSettingsOf(const MapRun& map) {
    const EXEOPTS& options = map.options;
    // The low 16 bits are for the trace of input, the high ones for that of rules: 0x00020001
    // gives 1 and 2.
    const auto inputTrace = static_cast<uint16_t>(options.dwTraceFlags);
    const auto rulesTrace = static_cast<uint16_t>(options.dwTraceFlags >> 16);
    MapLoadSettings settings{};
    settings.lpCardInfo = const_cast<CARDINFO*>(map.cardInfo.data());
    settings.nCards = static_cast<int32_t>(map.cardInfo.size());
    settings.lpszWorkPrefix = map.WorksInMemory() ? "" : map.workFiles.c_str();
    settings.lpszTraceFile = map.traceFile.c_str();
    settings.lpszHfnFile = map.handleInFile.c_str();
    settings.dwTraceFrom = inputTrace == TRACE_RANGE ? options.dwTraceInStart : 0;
    settings.dwTraceTo = inputTrace == TRACE_RANGE ? options.dwTraceInEnd : 0;
    // Widened before the shift, from kilobytes to bytes: 64 becomes 65,536.
    settings.dwPageSize = uint32_t{options.wPageSizeInK} << 10;
    settings.wPageCount = options.wPageCount;
    // CallEngine puts the real handle here if the data log asks for audit.
    settings.hAudit = ENV_NO_HANDLE;
    settings.wTraceInputCard = inputTrace == TRACE_ONE_CARD ? options.wTraceICardNo : 0;
    settings.wTraceRulesCard = rulesTrace == TRACE_ONE_CARD ? options.wTraceOCardNo : 0;
    settings.wStopOnError = static_cast<int16_t>(map.stopAtCard);
    settings.wCenturyLookup = options.wDateResolution;
    settings.bTraceFlags =
        static_cast<uint8_t>((options.bTraceIn ? TRACE_INPUT : 0) | (options.bTraceOut ? TRACE_RULES : 0) |
                             (options.bCardSummary ? TRACE_SUMMARY : 0));
    settings.bValidationFlags = static_cast<uint8_t>((options.nRestrictions == 1 ? IGNORE_RESTRICTION_ERRORS : 0) |
                                                     (options.bOmitSize ? IGNORE_SIZE_ERRORS : 0) |
                                                     (options.bOmitPresentation ? IGNORE_PRESENTATION_ERRORS : 0) |
                                                     (options.nRestrictions == 2 ? SKIP_RESTRICTIONS : 0));
    settings.bAuditDataSized = (options.dwDataLog & DATA_AUDIT_EXACT_SIZES) != 0;
    settings.bCommandSwitch = map.unknownCharacters;
    settings.bKeepWorkFiles = !options.bDeleteWorkFiles;
    settings.bThreads = ThreadsOfRun();
    return settings;
}

// Returns false if the run should stop. The calling map is asked first, then the callback of the
// call, then the object; with none of them, only the pump is kept going.
bool ShowStatus(RunFiles& files, const char* text, MAPSTATUS& status) {
    constexpr uint32_t kRareCalls = 8192;
    const RunCall& call = *files.Call();
    if (call.depth != 0 && call.parent) {
        // Whoever watches the calling map goes on seeing that one's counters.
        MAPSTATUS shown = call.parent->Map()->status;
        static const std::string running = Text("MappingRunFunction");
        // Works on a copy of the counters of the caller, so that these stay unchanged; only the
        // interval goes back to the engine. Through several levels the first text that is not
        // empty is kept.
        const bool goesOn = ShowStatus(*call.parent, text && *text ? text : running.c_str(), shown);
        status.nCallInterval = shown.nCallInterval;
        return goesOn;
    }
    if (call.status) return call.status(call.statusUser ? call.statusUser : &files, text, &status) != 0;
    if (files.Map()->object) return files.Map()->object.GoesOn();
    status.nCallInterval = kRareCalls;
    return Pump();
}

// The status must be part of an OutsideStatus, as the cast relies on it. What is shown are the
// last counters of the map, not those passed in.
int32_t TellOutsideStatus(void*, const char* text, MAPSTATUS* status) {
    if (!status) return 1;
    RunFiles& files = *static_cast<OutsideStatus*>(status)->files;
    return ShowStatus(files, text, files.Map()->status);
}

int32_t TellStatus(void* user, const char* text, MAPSTATUS* status) {
    if (!user) return 1;
    RunFiles& files = RunFiles::Of(user);
    RunCall* call = files.Call();
    MapRun* map = files.Map();
    if (!map || !call) return 1;
    // Without counters of its own, the call shows the last ones kept.
    if (!status) return ShowStatus(files, text, map->status);
    map->status = *status;
    if (call->statusRecord) *call->statusRecord = *status;
    const bool input = status->bInput != 0;
    const uint32_t card = input ? status->nCurInputCard : status->nCurOutputCard;
    map->object.Follow(map->bursts.count + 1, input, card);
    if (call->depth == 0) TellPhase(*call, *map, input ? HOST_AT_INPUT : HOST_AT_OUTPUT, map->FindCard(input, card));
    // Passes the status of the engine and not the copy kept above, so that a changed call interval
    // gets back to the engine.
    return ShowStatus(files, text, *status);
}

}  // namespace weft::maprun
