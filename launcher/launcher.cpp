/*
 * Takes the launcher from its start to its end: loads settings and watches, locks what another
 * launcher could be using, starts server, triggers and dispatcher, and serves requests until one
 * asks it to stop. What arrives goes from triggers_ to dispatcher_; requests are queued by Ask and
 * worked off by the thread that is in Run. hasFailed_ is shared by these steps: it shortens the
 * end and decides the result of Run. Stop takes the parts down in a fixed order, also after a
 * start that failed halfway.
 */
#include "launcher/launcher.h"

#include <algorithm>
#include <cstdlib>
#include <set>

#include "formats/adapters.h"
#include "formats/watched_cards.h"
#include "host/child_process.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/lock_holders.h"
#include "host/notices.h"
#include "host/process.h"
#include "host/product.h"
#include "host/settings.h"
#include "host/texts.h"
#include "host/threads.h"
#include "java/calls/java_machine.h"
#include "launcher/trace.h"
#include "platform/platform.h"

namespace weft::launcher {
namespace {

// Interrupts do not wake NextRequest, so it looks for them this often.
constexpr auto kSignalCheck = std::chrono::milliseconds(100);

}  // namespace

Launcher::Launcher(const Settings& settings)
    : settings_(settings),
      summary_(settings.summaries),
      entries_(statistics_),
      triggers_(
          watches_, statistics_,
          [this](Watch& watch, const TriggerEvent& event) {
              // dispatcher_ is initialized after triggers_, so this may not be called before the
              // constructor is done.
              ArrivedInput input{event.wCard, event.lpszData};
              if (event.lpWildcard && event.dwWildcardLength != 0)
                  input.wildcard = std::string_view(event.lpWildcard, event.dwWildcardLength);
              dispatcher_.Arrived(watch, input);
          },
          [this](const std::string& why, bool isOver) {
              Tell(LauncherEvent::MapWaitsInVain, (isOver ? "Over: a" : "A") + (" map waits in vain. " + why));
          }),
      services_{settings, files_, entries_, handovers_, statistics_, summary_, dispatcher_},
      dispatcher_(services_, watches_, triggers_,
                  [this](std::error_code error) {
                      statistics_.StateIs(State::Failed, error.value());
                      Notify("launcherapp", "A map cannot be started: " + error.message());
                      // Set before the request, so that Stop finds it and closes the dispatcher at
                      // once.
                      hasFailed_ = true;
                      Ask(Request::Stop);
                  }),
      sources_(Sources()) {
    // What libraries tell of files that stay is for the log, too.
    SetNoticeHook([this](std::string_view caption, std::string_view text) {
        // Tell adds its texts to the summary itself; they would stand there twice.
        if (caption != "launcherapp") summary_.Add(text);
        WriteNotice(caption, text);
    });
}

StatusSources Launcher::Sources() {
    // The count has 32 bits and begins again at 0 after about 49.7 days, so ticks are to be
    // compared by their difference.
    const auto tick = [] { return static_cast<uint32_t>(SteadyNanoseconds() / kNanosecondsPerMillisecond); };
    return {.settings = settings_,
            .watches = watches_,
            .statistics = statistics_,
            .complete =
                [this](StatusWords& words) {
                    constexpr size_t kMemory = 19, kProcessor = 20;
                    // The meter is asked only when the settings want it; otherwise both words come
                    // from an empty sample.
                    const ProcessMeter::Sample sample =
                        settings_.countsProcess ? meter_.Take() : ProcessMeter::Sample{};
                    words[kMemory] = sample.memory;
                    words[kProcessor] = sample.processor;
                    if (triggers_.Table()) RMGetStats(triggers_.Table(), words.data());
                    entries_.Count(words);
                },
            .details =
                [this](uint32_t kind, uint32_t uptime) {
                    if (kind == static_cast<uint32_t>(StatusRequest::WaitingForResources))
                        return entries_.Details(uptime);
                    int32_t length = 0;
                    void* block = triggers_.Table() ? RMGetDetails(triggers_.Table(), static_cast<uint16_t>(kind),
                                                                   static_cast<int32_t>(uptime), &length)
                                                    : nullptr;
                    // Copied before RMFreeDetails takes the block back. Without a table or a block
                    // the answer is empty.
                    std::string details(static_cast<const char*>(block), block ? static_cast<size_t>(length) : 0);
                    RMFreeDetails(block);
                    return details;
                },
            .ask = [this](Request request) { Ask(request); },
            .tick = tick};
}

Launcher::~Launcher() {
    // The hooks are global and the one for notices refers to this object, so they may not outlive
    // it.
    SetPumpHook(nullptr);
    SetNoticeHook(nullptr);
}

void Launcher::OpenTrace() {
    const IniFile ini = IniFile::Load(settings_.file).value_or(IniFile());
    // Each start empties it, unless another Launcher writes to it.
    taken_.push_back(OpenPastReaders(settings_.traceFile, FileMode::Create, FileLock::Exclusive));
    // The file stays in taken_, so its lock lasts as long as the launcher and keeps others from
    // emptying the trace.
    const std::error_code error = taken_.back().Error();
    TraceLevels levels;
    for (size_t i = 0; i < levels.size(); ++i) levels[i] = ReadTraceLevels(ini, kTraceComponents[i]);
    // A trace that cannot be written is told only when the settings name its file or some level
    // differs from the default.
    const bool isWanted = settings_.namesTraceFile || levels != TraceLevels();
    if (!TheTrace().Open(settings_.traceFile, FileMode::Append) && isWanted)
        Notify("launcherapp", "The trace cannot be written: " + settings_.traceFile + ": " + error.message());
    TheTrace().SetLevels(levels);
    Trace(LauncherEvent::Starts, kProductVersion, ProcessId());
    Trace(LauncherEvent::HasSettings, settings_.mostRuns, settings_.triggerTime, settings_.pendingLow,
          settings_.pendingHigh, settings_.mostRunsOfWatch, settings_.growsWithWatches);
    Trace(LauncherEvent::HasSettingsFile, settings_.file);
}

// Missing settings or unreadable names end the load at once, since all that follows depends on
// them. LoadWatches gathers its errors instead, and the load fails if there are any.
bool Launcher::Load() {
    if (!settings_.hasFile) {
        Trace(LauncherEvent::LacksSettingsFile);
        errors_.push_back({StartError::Kind::NoSettings, settings_.file});
        return false;
    }
    if (!settings_.resourceNames.empty()) {
        names_ = ResourceNames::Load(settings_.resourceNames);
        if (!names_) {
            // Paths would keep the names, and folders be watched that nobody has.
            Trace(LauncherEvent::CannotReadNames, settings_.resourceNames);
            errors_.push_back({StartError::Kind::NoNames, settings_.resourceNames});
            return false;
        }
    }
    qpiSetVRXINI(settings_.file.c_str());  // for every library of the process
    // Options that Java refuses end the process: now, rather than while maps run.
    if (settings_.hasJavaOptions) EnterJava();
    if (!settings_.networkName.empty()) SetVariable("_CLUSTER_NETWORK_NAME_", settings_.networkName);
    InitPAPI(settings_.resourceNames.c_str());
    // Stop takes this table down again, but not while a map or an adapter still goes on.
    if (settings_.cachedMaps) {
        GetRunMapHandleFunction get = nullptr;
        DecUsageRunMapTableFunction giveBack = nullptr;
        InitializeRunMapTable(*settings_.cachedMaps, &get, &giveBack);
    }
    watches_ = LoadWatches(settings_, names_.get(), errors_);
    statistics_.Watches(watches_.size());
    summary_.Configuration(watches_);
    return errors_.empty();
}

bool Launcher::TakeSystems() {
    std::set<std::pair<uint64_t, uint64_t>> taken;
    const auto take = [&](const std::string& path, FileMode mode) {
        const FileInfo info = GetFileInfo(path).value_or(FileInfo());
        // Watches may share a system file, even under different paths. Device and number show
        // that, and the file is then locked once, so that the launcher does not meet its own lock.
        // With number 0 nothing is known of the file, and it is tried anyway.
        if (info.number != 0 && !taken.emplace(info.device, info.number).second) return;
        File file(path, mode, FileLock::Exclusive);
        // A refused lock ends the start unless IsLockedByStrangers holds for the file. Other
        // failures to open it are not reported here.
        if (file.Error() == std::errc::operation_would_block && !IsLockedByStrangers(path))
            errors_.push_back({StartError::Kind::InUse, path});
        // The lock lasts as long as the file stays in taken_.
        taken_.push_back(std::move(file));
    };
    for (const std::unique_ptr<Watch>& watch : watches_) take(watch->SystemFile(), FileMode::Read);
    if (!settings_.journalFolder.empty()) take(JoinPath(settings_.journalFolder, "launcher.lock"), FileMode::Append);
    return errors_.empty();
}

bool Launcher::Start() {
    // Load comes first, as the watches name the system files that are to be locked.
    if (!Load() || !TakeSystems()) return false;
    // Before anything is touched that another Launcher may be at work on.
    server_ = std::make_unique<StatusServer>(sources_);
    if (!server_->Listen(errors_)) return false;
    if (!entries_.Open(settings_)) {
        errors_.push_back({StartError::Kind::Adapter, "tally, whose table needs room in /dev/shm"});
        return false;
    }
    const std::string identifier = FormatTemplate("_%d%d_", ProcessId(), SecondsSince1970());
    // Without triggers and without a journal the adapter is not loaded, and FileAdapter::Remove
    // then deletes files itself.
    const bool hasTriggers = std::ranges::any_of(watches_, [](const auto& watch) { return watch->HasTriggers(); });
    if ((hasTriggers || !settings_.journalFolder.empty()) && !files_.Open(settings_, identifier)) {
        Trace(LauncherEvent::CannotWatchFiles, files_.Error());
        errors_.push_back({StartError::Kind::Adapter, "fileadapter: " + files_.Error()});
        return false;
    }
    handovers_.Find(watches_);
    dispatcher_.Prepare();
    for (const std::unique_ptr<Watch>& watch : watches_) {
        const std::string& name = watch->Definition().component;
        // What this loop finds is told as a warning; the start goes on.
        if (const std::string target = watch->TargetThatTriggers(); !target.empty())
            Tell(LauncherEvent::WatchStartsItself, name + " starts itself again whenever it writes " + target);
        if (const std::string unknown = watch->NameWithoutValue(); !unknown.empty())
            Tell(LauncherEvent::HasUnknownName,
                 name + ": no value is known for " + unknown + ", so it is used as it stands");
        if (const std::string folder = watch->MissingFolder(); !folder.empty())
            Notify("launcherapp", name + " waits for files in a folder that does not exist: " + folder);
    }
    // Comes last, as inputs may arrive from here on and the handovers and the dispatcher must be
    // ready for them.
    if (triggers_.Start(settings_, errors_)) return true;
    TellConflicts();
    return false;
}

/// The file adapter knows watches by their numbers, and names those of one folder with different marks in its trace.
void Launcher::TellConflicts() {
    // Each pair is compared once: with three watches 0 and 1, 0 and 2, 1 and 2. This relies on
    // Index being the place in watches_.
    StartErrors clashes;
    for (const std::unique_ptr<Watch>& watch : watches_)
        for (uint32_t i = 0; i < watch->Index(); ++i)
            if (const std::string why = WhyWatchesClash(watches_[i]->Definition(), watch->Definition()); !why.empty())
                clashes.push_back({StartError::Kind::Clash, why});
    // Clashes replace the errors that triggers_ has reported; without any, those stay.
    if (!clashes.empty()) errors_ = std::move(clashes);
    constexpr std::string_view kConflict = "HI / LO";
    const std::string trace =
        settings_.adapterTrace.empty() ? "" : ReadTextFile(settings_.adapterTrace).value_or(std::string());
    // Adds each line from the mark to its end. When the last line has no end, find_first_of gives
    // npos, and substr stops where the text does.
    for (size_t at = trace.find(kConflict); at != trace.npos; at = trace.find(kConflict, at + 1))
        summary_.Add(std::string_view(trace).substr(at, trace.find_first_of("\r\n", at) - at));
}

bool Launcher::Run() {
    OpenTrace();
    WatchInterrupts();
    KeepChildrenApart();
    // Maps go on while this answers true; Stop replaces it to cancel them.
    SetPumpHook([] { return true; });
    if (Start()) {
        summary_.Started(watches_);
        sources_.startTick = sources_.tick();
        statistics_.Observe(server_.get());
        server_->Start();
        dispatcher_.Start();
        statistics_.StateIs(State::Running);
        Serve();
    } else {
        // Stop follows here as well, since some parts may have been opened before the failure.
        hasFailed_ = true;
        summary_.NotStarted(errors_);
        for (const StartError& error : errors_) Notify("launcherapp", TextOf(error));
    }
    Stop();
    // Read after Stop, which still sets it when messages are lost.
    return !hasFailed_;
}

// Only queues the request, so that the asking thread does not wait for a pause or for the end.
void Launcher::Ask(Request request) {
    const std::lock_guard guard(lock_);
    requests_.push_back(request);
    asked_.notify_all();
}

std::optional<Request> Launcher::NextRequest() {
    std::unique_lock guard(lock_);
    asked_.wait_for(guard, kSignalCheck, [this] { return !requests_.empty(); });
    // Queued requests go before an interrupt, which counts as a request to stop. Null means that
    // nothing came in time, and the caller asks again.
    if (requests_.empty()) return Interrupted() ? std::optional(Request::Stop) : std::nullopt;
    const Request request = requests_.front();
    requests_.pop_front();
    return request;
}

void Launcher::Serve() {
    for (;;) {
        // A pause is complete once nothing runs any more; other requests are heard meanwhile.
        if (statistics_.CurrentState() == State::Pausing && dispatcher_.Running() == 0) {
            Trace(LauncherEvent::IsPaused);
            statistics_.StateIs(State::Paused);
        }
        const std::optional<Request> request = NextRequest();
        if (!request) continue;
        if (*request == Request::Stop) return;
        if (*request == Request::Pause) Pause();
        if (*request == Request::Continue) Continue();
    }
}

void Launcher::Pause() {
    // A request that does not fit the state is ignored, so asking twice changes nothing.
    if (statistics_.CurrentState() != State::Running) return;
    Trace(LauncherEvent::BeginsPause);
    statistics_.StateIs(State::Pausing);
    // Inputs are held before runs are. Continue goes the other way round, so that the dispatcher
    // is ready again when new inputs come.
    triggers_.Hold(HoldReason::Pause, true);
    dispatcher_.Pause();
}

void Launcher::Continue() {
    const State state = statistics_.CurrentState();
    // A pause that still waits for runs can be taken back, too.
    if (state != State::Paused && state != State::Pausing) return;
    dispatcher_.Continue();
    triggers_.Hold(HoldReason::Pause, false);
    Trace(LauncherEvent::GoesOn);
    statistics_.StateIs(State::Running);
}

/// What has arrived and will come again with the next start.
void Launcher::TellWaiting() const {
    // Saves the walk through all watches and their locks when nothing would be written.
    if (!IsTraced(LauncherEvent::RunStaysIncomplete)) return;
    for (const std::unique_ptr<Watch>& watch : watches_) {
        const std::lock_guard guard(watch->lock);
        if (!watch->waiting) continue;
        watch->waiting->ForEach([&watch](const WaitingRun& run) {
            Trace(LauncherEvent::RunStaysIncomplete, watch->Index(), run.IsComplete());
            for (size_t i = 0; i < run.inputs.size(); ++i)
                Trace(LauncherEvent::InputOfIncompleteRun, i + 1, !run.inputs[i].isMissing,
                      GetAdptMaskedCmd(run.inputs[i].text));
        });
    }
}

/// Maps that did not end when they were cancelled.
void Launcher::TellRunning() {
    for (const std::unique_ptr<Watch>& watch : watches_) {
        const std::lock_guard guard(watch->lock);
        if (watch->running == 0) continue;
        Tell(LauncherEvent::MapFails, "The map does not end: " + watch->Definition().map);
    }
}

void Launcher::TellDropped(int32_t messages) {
    if (messages == 0) return;
    // Makes Run return false even when nothing else has failed.
    hasFailed_ = true;
    Tell(LauncherEvent::MapFails, "Messages that were fetched and not mapped are lost: " + std::to_string(messages));
}

void Launcher::Tell(LauncherEvent event, const std::string& text) {
    Trace(event, text);
    summary_.Add(text);
    Notify("launcherapp", text);
}

/// False when somebody asks again to stop, or no run ends for long.
bool Launcher::FinishRuns() {
    using Clock = std::chrono::steady_clock;
    // Stop has closed the dispatcher already, so this waits for runs under way, and just once.
    if (hasFailed_) return dispatcher_.WaitForRuns(settings_.timeToFinish);
    WatchInterrupts();  // for another one
    dispatcher_.Finish();
    std::optional<size_t> left;
    for (Clock::time_point end;;) {
        // Asked before the count: the other way round, a message fetched in between could be
        // missed, and the loop would end with a run still to start.
        const bool isFetched = triggers_.Finish();
        const size_t now = dispatcher_.Unfinished();
        if (isFetched && now == 0) return true;
        // The time begins anew whenever the count changes. With 30 seconds, runs that end after
        // 20, 40 and 60 seconds are all waited for; one that hangs then ends the wait at 90.
        if (left != now) end = Clock::now() + settings_.timeToFinish;
        left = now;
        // NextRequest also paces the loop, with up to 100 ms a round. Requests other than Stop are
        // taken from the queue and dropped.
        if (Clock::now() >= end || NextRequest() == Request::Stop) return false;
    }
}

/// Messages that are lost; null when an adapter goes on with its listen, whatever it is told.
std::optional<int32_t> Launcher::StopTriggers(std::chrono::milliseconds patience) {
    struct Ending {
        Event isDone;
        int32_t dropped = 0;
    };
    // Shared with the thread, which may outlast this call when the patience is over.
    const auto ending = std::make_shared<Ending>();
    Thread thread = Thread::Start([this, ending] {
        ending->dropped = triggers_.Stop();
        // Set after the number is written, so that whoever has waited reads the final one.
        ending->isDone.Set();
        return 0u;
    });
    // When no thread can be started, the stop is done here, and the patience has no effect.
    if (!thread) return triggers_.Stop();
    if (!ending->isDone.WaitFor(patience)) return std::nullopt;
    thread.Join();
    return ending->dropped;
}

void Launcher::Stop() {
    constexpr std::chrono::seconds kAtOnce(3);  // for an adapter that waits for its peer
    Trace(LauncherEvent::Stops);
    if (!hasFailed_) statistics_.StateIs(State::Stopping);
    // Held first, so that FinishRuns has to deal only with what was fetched already.
    triggers_.Hold(HoldReason::Stop, true);
    // After a failure, what was fetched does not start any more.
    if (hasFailed_) dispatcher_.Close();
    const bool hasFinished = FinishRuns();
    if (!hasFinished) {
        Trace(LauncherEvent::CancelsMaps, dispatcher_.Running());
        // From now on, maps that ask the hook are told to end.
        SetPumpHook([] { return false; });
    }
    dispatcher_.Close();
    TellWaiting();
    entries_.Close();
    // After a cancel the runs get the same time once more to come to their end.
    const bool areRunsDone = dispatcher_.WaitForRuns(settings_.timeToFinish);
    statistics_.StateIs(State::Stopped);
    // It asks the resource manager, so it ends first.
    statistics_.Observe(nullptr);
    server_.reset();
    std::optional<int32_t> dropped;
    // Triggers are stopped only when no run is under way. Otherwise dropped stays null, as it does
    // when a listen does not end, and RMCountMessages gives the number of lost messages instead.
    if (areRunsDone) {
        dropped = StopTriggers(hasFinished ? settings_.timeToFinish : kAtOnce);
        if (!dropped) Tell(LauncherEvent::MapFails, "An adapter does not end its listen");
    }
    TellDropped(dropped ? *dropped : RMCountMessages());
    // Only when runs and triggers have ended may the tables they use be taken down.
    if (dropped) {
        if (settings_.cachedMaps) DestroyRunMapTable();
        ExitPAPI();
    } else {
        TellRunning();
    }
    summary_.Exits(statistics_.Now());
    Trace(LauncherEvent::HasEnded);
    Trace(LauncherEvent::Ends);
    // Closed by hand, because _Exit runs neither destructors nor exit handlers; it ends the
    // process with status 1.
    TheTrace().Close();
    // Maps and adapters that go on use what a usual end takes down.
    if (!dropped) std::_Exit(1);
}

}  // namespace weft::launcher
