/*
 * Carries out one attempt of a run that was triggered. Run calls the map with a table of
 * callbacks, and the map comes back through them: Begins waits for the files and opens the
 * journal, Opens and Ends follow what happens to the inputs. After the map, Run decides whether
 * there is another attempt and reports. What has to survive an attempt, such as inputs, counts and
 * backups, is in the WaitingRun, which Run hands back for the next one. What runs of one watch
 * share is touched under the watch's lock.
 */
#include "launcher/run.h"

#include <algorithm>
#include <cstdlib>
#include <random>
#include <utility>

#include "formats/adapters.h"
#include "formats/run_codes.h"
#include "host/clock.h"
#include "host/paths.h"
#include "host/texts.h"
#include "host/threads.h"
#include "host/wildcards.h"
#include "launcher/card_settings.h"
#include "launcher/handovers.h"
#include "launcher/resource_entries.h"
#include "launcher/statistics.h"
#include "launcher/summary_log.h"
#include "launcher/trace.h"
#include "launcher/wildcards.h"
#include "resources/resourcehub.h"

namespace weft::launcher {
namespace {

// Cut to 32 bits, it starts again from 0 after about 49.7 days; differences in uint32_t stay right
// across that.
uint32_t Tick() {
    return static_cast<uint32_t>(SteadyNanoseconds() / kNanosecondsPerMillisecond);
}

/// Nice values for the priorities 1 to 5.
int NiceValue(uint16_t priority) {
    // The priority is the index: 1 gives 10, the most yielding, and 5 gives -10. The first value
    // is for priority 0, and 6 or more gives 0 as well.
    constexpr int kValues[] = {0, 10, 5, 0, -5, -10};
    return priority < std::size(kValues) ? kValues[priority] : 0;
}

/// Of chance length, so that those who met do not meet again; longer each time.
std::chrono::milliseconds PauseAfterConflict(uint32_t count) {
    // Just the upper end doubles: count 1 gives 20 to 200 ms, count 5 gives 20 to 3200 ms.
    // IsRepeatedSoon keeps the count from going beyond 5.
    constexpr int kShortest = 20, kLongestFirst = 100;
    thread_local std::minstd_rand chance(std::random_device{}());
    return std::chrono::milliseconds(std::uniform_int_distribution(kShortest, kLongestFirst << count)(chance));
}

}  // namespace

TriggeredRun::TriggeredRun(const RunServices& services, Watch& watch, std::unique_ptr<WaitingRun> waiting,
                           int32_t instance)
    : services_(services), watch_(watch), waiting_(std::move(waiting)), journal_(services.files, instance) {
    // The number and the trace settings are read under the lock, as other runs of this watch begin
    // on other threads. The settings are a copy, so a change counts for later runs. An attempt
    // that is not the first has taken its inputs already.
    record_.watch = &watch;
    record_.instance = instance;
    const std::lock_guard guard(watch.lock);
    record_.numberInWatch = ++watch.runsBegun;
    adapterTrace_ = watch.adapterTrace;
    hasInputs_ = waiting_->attempts + waiting_->conflicts != 0;
}

TriggeredRun::~TriggeredRun() {
    // A run can end while it waits or tries; this tells the control that it has left that state.
    Be(Activity::Works);
    if (!waiting_) return;  // the next attempt has them
    EndWaits();
    for (size_t i = 0; i < waiting_->inputs.size(); ++i) {
        const WaitingInput& input = waiting_->inputs[i];
        services_.entries.RemovePending(input.entry);  // of a run that never began
        // Done when no attempt follows, for until then WaitForNextAttempt may need the event
        // again. File inputs have no event to forget.
        if (!IsFileAdapter(watch_.Definition().cards[i].adapter)) RMForgetEvent(input.text.c_str());
    }
}

std::unique_ptr<WaitingRun> TriggeredRun::Run() {
    const WatchDefinition& definition = watch_.Definition();
    if (const int nice = NiceValue(definition.priority); nice != 0) SetNiceness(nice);
    // A first value, for runs that fail before the map begins; Begins sets the clock again once
    // the files are there.
    StartClock();
    TraceRun(record_.instance, LauncherEvent::RunBegins, definition.map);
    TraceRun(record_.instance, LauncherEvent::MapBegins, definition.map);
    const uint16_t code = CallMap();
    // Begins has usually done this. A run that failed before that point takes its inputs here, so
    // that they do not stay with the watch.
    TakeInputs();
    faultReport_.reset();
    // Measured before WaitForNextAttempt, or the pause would count as time of the run.
    record_.elapsed = SteadyNanoseconds() - begin_;
    record_.endTick = Tick();
    RemoveEarlierBackups();
    // The report comes after the pause, because a stop or a vanished file during it can still turn
    // a repeated failure into a final one.
    const bool isTriedAgain = !isGivenUp_ && WaitForNextAttempt();
    if (!isGivenUp_) Report(code, isTriedAgain);
    TraceRun(record_.instance, LauncherEvent::RunHasEnded, definition.map);
    TraceRun(record_.instance, LauncherEvent::MapHasEnded, definition.map);
    // The caller gets the inputs for the next attempt; with null, the destructor lets go of them.
    return isTriedAgain ? std::move(waiting_) : nullptr;
}

// The exchange makes each change known once, with the state before it; a call that changes nothing
// costs no notice.
void TriggeredRun::Be(Activity activity) {
    if (const Activity before = activity_.exchange(activity); before != activity)
        services_.control.Changes(record_, before, activity);
}

// A run that has waited passes through Tries, as it does when the map reports the end of a wait by
// `waited`.
void TriggeredRun::GoOn() {
    if (activity_ == Activity::Waits) Be(Activity::Tries);
    Be(Activity::Works);
}

// A time of zero leaves the activity as it is, and an empty reason is told to nobody. A run counts
// once as waiting, over all its attempts. Each reason is told once while runs of the watch wait:
// two runs with the same reason make the count 2 but give one line.
void TriggeredRun::Waits(std::chrono::seconds time, const std::string& why) {
    if (time.count() != 0) Be(Activity::Waits);
    if (why.empty()) return;  // as usual
    {
        const std::lock_guard guard(watch_.lock);
        Watch::Waits& waits = watch_.waits;
        if (!std::exchange(waiting_->hasWaited, true) && waits.runs++ == 0) waits.since = SecondsSince1970();
        if (!waits.told.insert(why).second) return;
    }
    services_.summary.RunWaits(record_, time, why);
}

// The last run that waited clears the whole record, reasons included, so the same trouble is told
// anew next time. The summary is called after the lock is released.
void TriggeredRun::EndWaits() {
    if (!waiting_->hasWaited) return;
    int64_t since = 0;
    {
        const std::lock_guard guard(watch_.lock);
        if (--watch_.waits.runs != 0) return;
        since = std::exchange(watch_.waits, {}).since;
    }
    services_.summary.HasWaited(watch_, SecondsSince1970() - since);
}

/// Nobody shall enter again by hand what a later attempt has stored.
void TriggeredRun::RemoveEarlierBackups() {
    // A failure without backups of its own keeps the earlier ones, which are then still the
    // latest. Otherwise the new list replaces the old, and a file named in both stays, as this
    // attempt has written it.
    if (!record_.succeeded && record_.backups.empty()) return;
    for (const std::string& backup : std::exchange(waiting_->backups, record_.backups))
        if (std::ranges::find(record_.backups, backup) == record_.backups.end()) RemoveExactly(backup);
}

/// Then it counts like any other failure.
bool TriggeredRun::IsRepeatedSoon() const {
    // Conflicts 0 to 4 give a quick repeat, so there are at most five. LeaveInputs and
    // WaitForNextAttempt both ask before the count goes up and so get the same answer.
    constexpr uint32_t kMostConflicts = 5;
    return record_.hadConflict && waiting_->conflicts < kMostConflicts;
}

/// Runs of one map that met each other would do so again and again: from then on one of them works at a time.
bool TriggeredRun::TakeTurn() {
    // The watch has a weak pointer and the run the owning one, so the turn is free as soon as the
    // run drops it or is destroyed. The int means nothing; its lifetime is the turn.
    const std::lock_guard guard(watch_.lock);
    if (!watch_.turnAfterConflicts.expired()) return false;
    waiting_->turn = std::make_shared<int>();
    watch_.turnAfterConflicts = waiting_->turn;
    return true;
}

/// What arrived is still there, and the run has changed nothing.
bool TriggeredRun::WaitForNextAttempt() {
    // Given back before the pause, so that others can work meanwhile. If it were kept, TakeTurn
    // below would find this run's own turn and wait for itself.
    waiting_->turn.reset();
    const bool isSoon = IsRepeatedSoon();
    // `attempts` counts repeats so far: with 2 allowed, the first run and the first repeat pass
    // this test and the second repeat does not.
    if (record_.isVoid || (!isSoon && waiting_->attempts >= record_.attempts)) return false;
    bool isLeft = true;
    // One missing file is enough to end it. A run without arrived files, begun by a message or a
    // time, passes.
    ForEachArrivedFile([&](size_t, const std::string& path) { isLeft &= FileExists(Exactly(path)); });
    if (!isLeft) return false;
    for (size_t i = 0; i < waiting_->inputs.size(); ++i)
        if (!IsFileAdapter(watch_.Definition().cards[i].adapter)) RMRepeatEvent(waiting_->inputs[i].text.c_str());
    // Quick repeats have their own count, so that conflicts do not use up the attempts that the
    // run was given.
    ++(isSoon ? waiting_->conflicts : waiting_->attempts);
    std::chrono::milliseconds left = isSoon ? std::chrono::seconds(0) : record_.pause;
    if (record_.hadConflict) left += PauseAfterConflict(waiting_->conflicts);
    // A quick repeat waits without a word in the summary; a regular one gives its reason.
    if (isSoon) Be(Activity::Waits);
    if (!isSoon) Waits(record_.pause, record_.trouble);
    constexpr std::chrono::milliseconds kStep(100);
    // Waits in short steps, so that a stop is noticed soon: 250 ms become 100, 100 and 50.
    for (; left.count() > 0; left -= kStep)
        if (!services_.control.GoesOn(*waiting_) || !services_.control.Wait(*waiting_, std::min(left, kStep)))
            return false;
    // After a conflict the run also needs the turn, for which it looks every 10 ms. The turn then
    // goes to the next attempt within the WaitingRun.
    while (record_.hadConflict && !TakeTurn())
        if (!services_.control.GoesOn(*waiting_) || !services_.control.Wait(*waiting_, kStep / 10)) return false;
    Be(Activity::Tries);
    return services_.control.GoesOn(*waiting_);
}

/// What arrives under their names from now on is for another run.
void TriggeredRun::TakeInputs() {
    // Several paths lead here, and the watch must hear of it once; later calls do nothing.
    if (std::exchange(hasInputs_, true)) return;
    const std::lock_guard guard(watch_.lock);
    watch_.waiting->Begins(*waiting_);
}

void TriggeredRun::StartClock() {
    // The wall clock says when the run began; the steady one measures it, so that setting the
    // clock does not change the duration.
    record_.started = SecondsSince1970();
    record_.startTick = Tick();
    begin_ = SteadyNanoseconds();
}

// Without a name of its own the trace lies beside the map: x.map gives x.trc in the same folder. A
// relative name counts from the map's folder.
std::string TriggeredRun::AdapterTraceFile() const {
    if (adapterTrace_.mode != AdapterTrace::File) return {};
    const PathParts<std::string_view> map = SplitPath(std::string_view(watch_.Definition().map));
    if (adapterTrace_.file.empty()) return std::string(map.folder) + std::string(map.base) + ".trc";
    std::string file = adapterTrace_.file;
    // A name that cannot be filled becomes empty, for which CallMap refuses the run.
    if (waiting_->wildcard) file = FillPath(file, *waiting_->wildcard).value_or("");
    return file.empty() ? file : AbsolutePath(file, map.folder);
}

TriggeredRun& TriggeredRun::Self(void* user) {
    return *static_cast<TriggeredRun*>(user);
}

// The callbacks are plain functions without captures and find the run by `user`. This object must
// therefore stay where it is until RunHostedMap returns.
RunHost TriggeredRun::Host() {
    constexpr int32_t kAppend = 2;
    RunHost host{};
    host.user = this;
    host.nInstance = record_.instance;
    host.begins = [](void* user, const RunStart* start) { return Self(user).Begins(*start); };
    host.ends = [](void* user, const RunEnd* end) { Self(user).Ends(*end); };
    host.opens = [](void* user, uint16_t card, const FileState* file) { Self(user).Opens(card, *file); };
    host.goesOn = [](void* user) { return int32_t{Self(user).services_.control.GoesOn(*Self(user).waiting_)}; };
    host.waits = [](void* user, int32_t seconds, const char* why) {
        Self(user).Waits(std::chrono::seconds(seconds), why);
    };
    host.waited = [](void* user) { Self(user).Be(Activity::Tries); };
    // The journal is of the outermost map: cards of those that it runs have the same numbers.
    host.placing = [](void* user, int32_t, uint16_t card, int32_t state) {
        TriggeredRun& run = Self(user);
        // One entry means that the outermost map is at work; each called map adds another.
        if (run.entered_.size() != 1) return;
        // Cards count from 1 here and from 0 in the vectors; 0 is no card and must not be
        // subtracted from. Room is made before the journal notes the placing.
        if (card != 0 && state == JOURNAL_BEING_PLACED)
            run.services_.handovers.MakeRoom(run.watch_, card - size_t{1},
                                             std::string(TextView(run.record_.cards[card - size_t{1}].szFileName)));
        run.journal_.Place(card, state);
    };
    host.placed = [](void* user, const char* path) { Self(user).services_.files.IsPlaced(path); };
    host.rejects = [](void* user) {
        if (Self(user).entered_.size() == 1) Self(user).journal_.Reject();
    };
    host.remove = [](void* user, const char* path, const FileState* read) {
        return Self(user).services_.files.Remove(path, *read).value();
    };
    host.takes = [](void* user, uint16_t card, const char* path) {
        const std::vector<WatchedCard>& cards = Self(user).watch_.Definition().cards;
        return int32_t{card <= cards.size() && MatchWildcards(cards[card - 1].text, path).has_value()};
    };
    host.sends = [](void* user, int32_t action) { Self(user).journal_.Send(static_cast<uint16_t>(action)); };
    host.exitFailed = [](void* user, int32_t kind, int32_t code, const char* name) {
        const RunRecord& run = Self(user).record_;
        Self(user).services_.statistics.FunctionFailed({run.watch->Index(), run.instance, kind, code, TextView(name)});
    };
    host.at = [](void* user, int32_t phase, uint16_t card, const char* name) {
        TriggeredRun& run = Self(user);
        run.Be(Activity::Works);
        if (phase == HOST_AT_END) {
            if (run.faultReport_ && run.entered_.size() == 1) run.faultReport_->CleansUp();
            return;
        }
        // While a called map works, `card_` stays at the outer card that called it, and card 0
        // changes nothing. So statistics and fault report name a card of the outermost map.
        if (card != 0 && run.entered_.size() == 1) run.card_ = card;
        run.services_.statistics.RunIsAt(run.record_.instance, phase, run.card_, TextView(name));
        if (run.faultReport_) run.faultReport_->IsAt(run.card_);
    };
    host.calls = [](void* user, int32_t callType, const char* callee) {
        if (Self(user).faultReport_) Self(user).faultReport_->Calls(callType, callee);
    };
    host.trace = &TraceLine;
    // Points into a member, which CallMap has to set before it calls Host and must not change
    // while the map runs.
    host.lpszAdapterTrace = adapterTraceFile_.empty() ? nullptr : adapterTraceFile_.c_str();
    host.nAdapterTrace = adapterTrace_.mode;
    host.nAdapterTraceAction = kAppend;
    host.bTextsAreFinal = 1;
    host.bKeepsJournal = services_.files.KeepsJournal();
    return host;
}

uint16_t TriggeredRun::CallMap() {
    // Has to live until the map returns, which gets pointers to its options and cards.
    const RunSettings settings(watch_.Definition(), watch_.Cards(), *waiting_);
    adapterTraceFile_ = AdapterTraceFile();
    if (!adapterTraceFile_.empty()) TraceRun(record_.instance, LauncherEvent::RunTracesAdapters, adapterTraceFile_);
    const bool hasTraceFile = adapterTrace_.mode != AdapterTrace::File || !adapterTraceFile_.empty();
    if (!settings.Ready() || !hasTraceFile) {
        TraceRun(record_.instance, LauncherEvent::RunLacksNames);
        if (waiting_->wildcard)
            record_.trouble = *waiting_->wildcard + ": this part of a name cannot stand in those of all cards";
        return kMapCardOverrideBad;
    }
    if (watch_.FindsNewMap())
        services_.summary.Add(watch_.Definition().map + " was built anew, which counts from the next start on");
    // Declared outside the call, so that what it may hold lasts until the map has returned. The
    // error starts as lack of memory, for the case that no map comes and no other reason is set.
    LoadedMap own;
    uint16_t error = kMapRunNoMemory;
    RunCallerRecord* map = watch_.Map(own, error);
    if (!map && error == kMapCardOverrideBad)
        record_.trouble = "The map was replaced by one that has other cards than the system file";
    if (!map) return error;
    const RunHost host = Host();
    constexpr uint16_t kMessageSize = 256;
    char message[kMessageSize] = {};
    const uint16_t code = RunHostedMap(map, nullptr, &host, &settings.Options(), settings.Cards().data(),
                                       static_cast<uint16_t>(settings.Cards().size()), message, kMessageSize);
    record_.message = message;
    return code;
}

template <class Visitor>
void TriggeredRun::ForEachArrivedFile(Visitor&& visit) const {
    // Inputs and cards share their index, counted from 0. Visits just those that trigger and are
    // files, so messages and further cards never reach the visitor.
    const std::vector<WatchedCard>& cards = watch_.Definition().cards;
    for (size_t i = 0; i < waiting_->inputs.size(); ++i)
        if (cards[i].triggers && IsFileAdapter(cards[i].adapter)) visit(i, waiting_->inputs[i].text);
}

std::vector<std::string> TriggeredRun::SourcesToDelete() const {
    std::vector<std::string> sources;
    ForEachArrivedFile([&](size_t card, const std::string& path) {
        if (watch_.Definition().cards[card].afterSuccess == AfterSuccess::Delete) sources.push_back(path);
    });
    return sources;
}

int32_t TriggeredRun::EnterFiles(const RunStart& start) {
    // The outermost map brings one place per card, with kRefused where nothing is pending. A
    // called map brings an empty list, as the inputs are not its own.
    std::vector<int32_t> pending;
    if (start.nDepth == 0) {
        pending.resize(static_cast<size_t>(start.nCards), ResourceEntries::kRefused);
        for (size_t i = 0; i < waiting_->inputs.size(); ++i) pending[i] = waiting_->inputs[i].entry;
    }
    const WatchDefinition& definition = watch_.Definition();
    TraceAt(start.nDepth, LauncherEvent::RunAsksForFiles, LauncherEvent::CalledMapAsksForFiles);
    const int32_t entry =
        services_.entries.Enter(watch_.Index(), definition.priority, start, pending, [this] { Be(Activity::Waits); });
    GoOn();
    // Kept even when refused, so that Ends has an element to take off; Leave passes over kRefused.
    entered_.push_back({start.lpszMap, entry});
    if (entry == ResourceEntries::kRefused) {
        // When the program stops, closing the table refuses those that wait. That is no refusal
        // worth a line.
        if (services_.control.MayBegin(*waiting_))
            TraceAt(start.nDepth, LauncherEvent::RunIsRefused, LauncherEvent::CalledMapIsRefused);
        return kMapResourceMgrFail;
    }
    TraceAt(start.nDepth, LauncherEvent::RunHasFiles, LauncherEvent::CalledMapHasFiles);
    // The run's entry has taken these over. Without this the destructor would remove them a second
    // time, and a next attempt would offer them again.
    if (start.nDepth == 0)
        for (WaitingInput& input : waiting_->inputs) input.entry = ResourceEntries::kRefused;
    return kMapCompleted;
}

int32_t TriggeredRun::Begins(const RunStart& start) {
    if (start.nDepth != 0) {
        if (faultReport_) faultReport_->Enters(start);
        return EnterFiles(start);
    }
    // Copied, as Report and TellVoid read them after the map has returned.
    record_.cards.assign(start.lpCards, start.lpCards + start.nCards);
    std::vector<uint16_t> kinds;
    for (const WatchedCard& card : watch_.Definition().cards) kinds.push_back(static_cast<uint16_t>(card.afterSuccess));
    for (int32_t i = 0; i < start.nFiles; ++i)
        if (start.lpFiles[i].wCard == 0) record_.auditFile = start.lpFiles[i].lpszPath;

    // The files come first, since this may wait for long; what follows checks whether the run is
    // still wanted after that.
    const int32_t refused = EnterFiles(start);
    // Comes before the refusal is returned: a run that a stop has kept from beginning is given up,
    // so it is neither tried again nor reported.
    if (!services_.control.MayBegin(*waiting_)) {
        isGivenUp_ = true;
        return kMapUserAborted;
    }
    if (refused != kMapCompleted) return refused;
    if (IsTaken() || IsDoneElsewhere()) return kMapUserAborted;
    StartClock();  // what it waited for others does not count
    const bool lacksJournal = !journal_.Begin(SourcesToDelete(), start, kinds);
    if (lacksJournal) TraceRun(record_.instance, LauncherEvent::RunHasNoJournal);
    // Tells of a failure and, with false, of a journal that is open. Where there is no failure and
    // none is open, nothing is said.
    if (lacksJournal || journal_.IsOpen()) services_.summary.JournalFails(lacksJournal);
    hasBegun_ = true;
    faultReport_.emplace(record_, services_.summary.Place());
    services_.statistics.RunBegins(record_);
    ForEachArrivedFile([this](size_t, const std::string& path) { services_.files.RunBegins(watch_.Index(), path); });
    TakeInputs();
    return kMapCompleted;
}

/// The run before may have opened the file for which this one was begun.
bool TriggeredRun::IsTaken() {
    const std::lock_guard guard(watch_.lock);
    // Asked and noted in one step under the lock. In vain, both flags are set, so Run neither
    // takes the inputs nor reports; otherwise TakeInputs still has its work to do.
    isGivenUp_ = hasInputs_ = watch_.waiting->BeginsInVain(*waiting_);
    return isGivenUp_;
}

/// All that arrived may be gone: another Launcher is done with it, or its sender took it back or renamed it.
bool TriggeredRun::IsDoneElsewhere() {
    const auto isGone = [this] {
        size_t count = 0, left = 0;
        ForEachArrivedFile([&](size_t, const std::string& path) {
            ++count;
            left += FileExists(Exactly(path));
        });
        return count != 0 && left == 0;
    };
    // Looks twice, because a file of the same name may come before TakeInputs and still belong to
    // this run. If the second look finds one, the run goes on with it; what comes later gets a run
    // of its own.
    if (!isGone()) return false;
    TakeInputs();
    return isGivenUp_ = isGone();  // unless the next one of its name has come
}

void TriggeredRun::Opens(uint16_t card, const FileState& file) {
    ForEachArrivedFile([&](size_t input, const std::string& path) {
        // The visitor counts from 0, the map from 1.
        if (input + 1 != card) return;
        journal_.Open(path, file);
        if (!services_.files.RunOpens(watch_.Index(), path, file)) return;
        const std::lock_guard guard(watch_.lock);
        // Takes the file out of what waits in the watch, so that a run begun for it finds in
        // IsTaken that it comes in vain.
        watch_.waiting->Take(static_cast<uint16_t>(input), path);
    });
}

void TriggeredRun::Ends(const RunEnd& end) {
    // Journal and inputs are settled while the run still holds its files; Leave below may let the
    // next run at them.
    if (end.nDepth == 0) {
        journal_.End();
        LeaveInputs(end);
    }
    const bool isCalled = end.nDepth != 0;
    if (isCalled)
        TraceOutcome(
            {LauncherEvent::CalledMapFails, LauncherEvent::CalledMapHasWarning, LauncherEvent::CalledMapIsDone},
            entered_.back().map, end.nCode, end.bSucceeded != 0, end.lpszTrouble);
    TraceAt(end.nDepth, LauncherEvent::RunLeavesFiles, LauncherEvent::CalledMapLeavesFiles);
    services_.entries.Leave(entered_.back().entry);
    TraceAt(end.nDepth, LauncherEvent::RunHasLeftFiles, LauncherEvent::CalledMapHasLeftFiles);
    entered_.pop_back();
    if (isCalled) {
        if (faultReport_) faultReport_->Leaves();
        return;
    }
    hasEnded_ = true;
    record_.code = end.nCode;
    record_.succeeded = end.bSucceeded != 0;
    record_.trouble = TextView(end.lpszTrouble);
    record_.ends.assign(end.lpCards, end.lpCards + end.nCards);
    for (RunEndCard& card : record_.ends)
        if (const std::string backup = std::exchange(card.lpszBackup, nullptr); !backup.empty())
            record_.backups.push_back(backup);
}

/// Files of a run that is void arrive once more when they are closed. Where none did, or something was fetched that
/// nobody gives again, this run tries again.
void TriggeredRun::LeaveInputs(const RunEnd& end) {
    const auto isWritten = [&end](size_t card) { return end.nCards != 0 && end.lpCards[card].bWritten != 0; };
    bool hasFiles = false, hasWritten = false;
    ForEachArrivedFile([&](size_t card, const std::string&) {
        hasFiles = true;
        hasWritten |= isWritten(card);
    });
    record_.isVoid = end.nVoid != 0 && hasFiles && !waiting_->HasFetched();
    record_.attempts = static_cast<uint32_t>(end.nAttempts);
    record_.pause = std::chrono::seconds(end.nInterval);
    // Raises the limit just above the count, so that another attempt is certain to be allowed,
    // after one second.
    if (end.nVoid != 0 && !record_.isVoid) {
        record_.attempts = waiting_->attempts + 1;
        record_.pause = std::chrono::seconds(1);
    }
    hasSent_ = end.nVoid > 1;
    record_.hadConflict = end.bHadConflict != 0;
    // Counts void runs in a row; any other outcome starts again from 0.
    waiting_->voids = record_.isVoid ? waiting_->voids + 1 : 0;
    // The same test as in WaitForNextAttempt, made before it; a change to one needs the other.
    const bool isOver = record_.isVoid || (!IsRepeatedSoon() && waiting_->attempts >= record_.attempts);
    // Before they may arrive again.
    if (end.bSucceeded == 0 && isOver) services_.control.Leaves(watch_, *waiting_);
    ForEachArrivedFile([&](size_t card, const std::string& path) {
        // The last value says whether the file shall arrive again. Of two files with one written,
        // that one does; with none written, both do.
        services_.files.RunEnds(watch_.Index(), path, record_.isVoid && (isWritten(card) || !hasWritten));
    });
}

void TriggeredRun::TellVoid() const {
    constexpr uint32_t kWorthAWord = 3;
    if (hasSent_) services_.summary.Add(watch_.Definition().component + " will run again. " + record_.trouble);
    // Equality, not at least: it is told at the third void run in a row and not again at the
    // fourth.
    if (waiting_->voids != kWorthAWord) return;
    std::string text = watch_.Definition().component + " waits, as this is written each time that it runs:";
    for (size_t i = 0; i < record_.ends.size(); ++i)
        if (record_.ends[i].bWritten) text.append(" ").append(TextView(record_.cards[i].szFileName));
    services_.summary.Add(text);
}

void TriggeredRun::TraceAt(int32_t depth, LauncherEvent ofRun, LauncherEvent ofCalledMap) const {
    TraceRun(record_.instance, depth == 0 ? ofRun : ofCalledMap);
}

void TriggeredRun::TraceOutcome(const OutcomeLines& lines, const std::string& map, int32_t code, bool succeeded,
                                const std::string& trouble) const {
    // Success with a return code or some trouble counts as a warning: code 8 gives "x.map - return
    // code 8" and the trouble after a colon. Line breaks become spaces, so that it stays one line
    // of the trace.
    if (succeeded && code == 0 && trouble.empty()) return TraceRun(record_.instance, lines.success, map);
    std::string text = map + " - return code " + std::to_string(code);
    if (!trouble.empty()) text += ": " + trouble;
    std::ranges::replace(text, '\n', ' ');
    TraceRun(record_.instance, succeeded ? lines.warning : lines.failure, text);
}

/// Though it was to be deleted after the run, which has read it.
bool TriggeredRun::HasStayed(size_t card, const std::string& path) const {
    if (watch_.Definition().cards[card].afterSuccess != AfterSuccess::Delete || card >= record_.ends.size())
        return false;
    const std::optional<FileState> file = GetFileState(path);
    // A file with another time has come under this name since and is not the one that was read.
    return file && file->modified == record_.ends[card].nModified;
}

void TriggeredRun::Report(uint16_t code, bool isTriedAgain) {
    // Ends was never called, for instance because the names did not fit or no map was loaded, so
    // the code of the call itself stands for the outcome.
    if (!hasEnded_) {
        record_.code = static_cast<int16_t>(code);
        record_.succeeded = code == kMapCompleted;
    }
    // A run that came to nothing is told like any other.
    if (!hasBegun_) services_.statistics.RunBegins(record_);
    services_.statistics.RunEnds(record_, isTriedAgain || record_.isVoid);
    const LauncherEvent failure = record_.isVoid ? LauncherEvent::MapHasWarning : LauncherEvent::MapFails;
    TraceOutcome({failure, LauncherEvent::MapHasWarning, LauncherEvent::MapIsDone}, watch_.Definition().map,
                 record_.code, record_.succeeded, record_.trouble);
    if (record_.isVoid) TellVoid();
    // Files left over and the summary are for final outcomes; a repeated or void run will have
    // another.
    if (isTriedAgain || record_.isVoid) return;
    ForEachArrivedFile([this](size_t card, const std::string& path) {
        // After success, what should have been deleted but is still there counts as left; after a
        // failure, each arrived file that still exists does.
        if (!(record_.succeeded ? HasStayed(card, path) : FileExists(Exactly(path)))) return;
        record_.left.push_back(path);
        services_.handovers.Stays(path);
    });
    services_.summary.RunEnds(record_);
}

}  // namespace weft::launcher
