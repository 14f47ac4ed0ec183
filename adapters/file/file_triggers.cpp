#include "adapters/file/file_triggers.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>
#include <utility>

#include "formats/triggers.h"
#include "host/clock.h"
#include "host/doubtful_files.h"
#include "host/notices.h"
#include "host/paths.h"
#include "host/run_note.h"
#include "host/texts.h"
#include "host/wildcards.h"

namespace weft::fileadapter {
namespace {

std::unique_ptr<FolderWatch> AskTheSystem() {
    try {
        return std::make_unique<FolderWatch>();
    } catch (const std::system_error&) {
        return nullptr;
    }
}

/// Names go into commands and paths.
bool IsFit(std::string_view name) {
    constexpr unsigned char kFirstPrintable = 0x20, kDelete = 0x7F;
    return std::ranges::none_of(name, [](unsigned char c) { return c == '\\' || c < kFirstPrintable || c == kDelete; });
}

std::string FolderOf(const std::string& path) {
    return std::string(SplitPath(std::string_view(path)).folder);
}
std::string NameOf(const std::string& path) {
    return std::string(SplitPath(std::string_view(path)).Name());
}

bool MayBeRead(const FoundFile& file) {
    return File(Exactly(file.Path()), FileMode::Read).Error() != std::errc::permission_denied;
}

std::string Shown(std::string path) {
    std::ranges::replace_if(
        path, [](unsigned char c) { return c < ' '; }, '?');
    return path;
}

std::tuple<uint64_t, uint64_t, int64_t> IdOf(const FileState& file) {
    return {file.device, file.number, file.created};
}

/// Between the making of a file and its opening nobody seems to write it. A time that lies ahead was given to it later.
bool IsJustMade(const FileState& file) {
    return file.size == 0 && std::abs(NanosecondsSince1970() - file.modified) < kNanosecondsPerSecond;
}

}  // namespace

// ------------------------------------------------------------------------------------------------- for the callers

bool FileTriggers::Add(std::vector<Watch> watches, Callback callback) {
    if (stops_) End();
    {
        const std::lock_guard guard(lock_);
        std::vector<const Watch*> earlier;
        for (const Watch& watch : watches_) earlier.push_back(&watch);
        bool clashes = false;
        for (const Watch& watch : watches) {
            for (const Watch* other : earlier) {
                if (!MarksClash(watch, *other)) continue;
                clashes = true;
                trace_.Print("HI / LO init pending conflict: watch %d (%d / %d) and watch %d (%d / %d)", watch.number,
                             watch.high, watch.low, other->number, other->high, other->low);
            }
            earlier.push_back(&watch);
        }
        if (clashes) return false;
        std::ranges::move(watches, std::back_inserter(watches_));
        callback_ = callback;
        if (!thread_) system_ = AskTheSystem();
    }
    if (!thread_) {
        thread_ = Thread::Start([this] {
            Run();
            return 0u;
        });
    }
    isUrgent_ = true;
    Wake();
    return static_cast<bool>(thread_);
}

size_t FileTriggers::Count() const {
    const std::lock_guard guard(lock_);
    return watches_.size();
}

void FileTriggers::Remove(uint32_t number, uint16_t card) {
    {
        const std::lock_guard guard(lock_);
        std::erase_if(watches_, [&](const Watch& watch) { return watch.number == number && watch.card == card; });
        if (std::ranges::find(watches_, number, &Watch::number) == watches_.end()) pausedWatches_.erase(number);
    }
    isUrgent_ = true;
    Wake();
}

bool FileTriggers::Pause(std::optional<uint32_t> number) {
    trace_.Print(number ? "Pause watch %d" : "Pause", number.value_or(0));
    if (!number) {
        isPaused_ = true;
        return true;
    }
    const std::lock_guard guard(lock_);
    pausedWatches_.insert(*number);
    return std::ranges::any_of(watches_, [&](const Watch& watch) { return watch.number == *number; });
}

bool FileTriggers::Continue(std::optional<uint32_t> number) {
    trace_.Print(number ? "Continue watch %d" : "Continue", number.value_or(0));
    bool isThere = true;
    if (number) {
        const std::lock_guard guard(lock_);
        isThere = pausedWatches_.erase(*number) > 0 ||
                  std::ranges::any_of(watches_, [&](const Watch& watch) { return watch.number == *number; });
    } else {
        isPaused_ = false;
    }
    // What arrived meanwhile was passed over.
    isUrgent_ = true;
    Wake();
    return isThere;
}

void FileTriggers::Stop() {
    trace_.Print("Stop");
    stops_ = true;
    Wake();
}

void FileTriggers::End() {
    if (thread_) {
        stops_ = true;
        Wake();
        if (!thread_.Join()) return;  // called from the callback
    }
    const std::lock_guard guard(lock_);
    thread_ = Thread();
    system_.reset();
    watches_.clear();
    pausedWatches_.clear();
    folders_.clear();
    asked_.clear();
    placed_.clear();
    later_.clear();
    unsure_.clear();
    resting_.clear();
    lastAt_.clear();
    unfit_.clear();
    isPaused_ = stops_ = false;
}

/// All watches of the folder, or the one with this number.
template <class Change>
void FileTriggers::ForEachWatch(const std::string& folder, std::optional<uint32_t> number, Change change) {
    const std::lock_guard guard(lock_);
    for (Watch& watch : watches_)
        if (watch.folder == folder && (!number || watch.number == *number)) change(watch);
}

void FileTriggers::Forget(const std::string& path, const FileState& file) {
    const FoundFile found{FolderOf(path), NameOf(path), file};
    ForEachWatch(found.folder, std::nullopt, [&](Watch& watch) { watch.known.Forget(found); });
}

void FileTriggers::BeginRun(uint32_t number, const std::string& path) {
    ForEachWatch(FolderOf(path), number, [&](Watch& watch) { watch.known.BeginRun(NameOf(path)); });
}

bool FileTriggers::NoteOpened(uint32_t number, const std::string& path, const FileState& state) {
    bool wasTold = false;
    const FoundFile file{FolderOf(path), NameOf(path), state};
    ForEachWatch(file.folder, number, [&](Watch& watch) { wasTold |= watch.known.NoteOpened(file); });
    return wasTold;
}

void FileTriggers::EndRun(uint32_t number, const std::string& path, bool isVoid) {
    const Place place(FolderOf(path), NameOf(path));
    ForEachWatch(place.first, number, [&](Watch& watch) {
        watch.known.EndRun(place.second, isVoid);
        asked_.insert(place);
    });
    Wake();
}

void FileTriggers::NotePlaced(const std::string& path) {
    const std::optional<FileState> file = GetFileState(Exactly(path));
    if (!file) return;
    const Place place(FolderOf(path), NameOf(path));
    bool isWatched = false;
    ForEachWatch(place.first, std::nullopt, [&](const Watch& watch) {
        if (!watch.Match(place.second)) return;
        isWatched = true;
        placed_.insert(IdOf(*file));
        asked_.insert(place);
    });
    if (isWatched) Wake();
}

void FileTriggers::Wake() {
    const std::lock_guard guard(lock_);
    if (system_) system_->Wake();
    wake_.Set();
}

// ------------------------------------------------------------------------------------------------- the thread

void FileTriggers::Run() {
    using std::chrono::steady_clock;
    steady_clock::time_point nextLook = steady_clock::now();
    while (!stops_) {
        WaitWhilePaused();
        if (isUrgent_.exchange(false)) {
            const std::lock_guard guard(lock_);
            std::erase_if(folders_, [this](const Folder& folder) {
                return std::ranges::find(watches_, folder.path, &Watch::folder) == watches_.end();
            });
            for (const Watch& watch : watches_)
                if (std::ranges::find(folders_, watch.folder, &Folder::path) == folders_.end())
                    folders_.push_back({.path = watch.folder});
            for (Folder& folder : folders_) folder.isUrgent = true;
        }
        if (std::ranges::any_of(folders_, &Folder::isUrgent)) nextLook = steady_clock::now();
        const auto time = std::chrono::ceil<std::chrono::milliseconds>(nextLook - steady_clock::now());
        if (system_) {
            TakeEvents(system_->Wait(time));
        } else {
            wake_.WaitFor(time);
            wake_.Reset();
        }
        const bool isTime = steady_clock::now() >= nextLook;
        LookAgain(isTime);
        if (!isTime) continue;
        for (Folder& folder : folders_)
            if (!stops_) LookThrough(folder);
        nextLook = steady_clock::now() + settings_.sleep;
    }
}

void FileTriggers::TakeEvents(const std::vector<FolderEvent>& events) {
    for (const FolderEvent& event : events) {
        const auto folder = std::ranges::find(folders_, std::optional(event.folder), &Folder::watched);
        if (stops_ || folder == folders_.end()) continue;
        if (event.isGone) {
            folder->watched.reset();
        } else if (event.name.empty()) {
            folder->isUrgent = true;
        } else if (event.isFolder) {
            TellOnce({folder->path, event.name}, "Files in a folder that came to a watched one are not mapped");
        } else {
            if (event.isClosed) NoteClosed(folder->path, event.name, event.isWritten);
            LookAt(folder->path, event.name, event.isClosed ? Look::Closed : Look::Appeared);
        }
    }
}

void FileTriggers::NoteClosed(const std::string& folder, const std::string& name, bool isWritten) {
    const std::optional<FileState> state = GetFileState(Exactly(folder + name));
    if (!state) return;
    const FoundFile file{folder, name, *state};
    bool isNew = false;
    ForEachWatch(folder, std::nullopt, [&](Watch& watch) {
        if (isWritten) watch.known.NoteWritten(file);
        isNew |= watch.known.IsNew(file, std::chrono::seconds(0));
    });
    if (isNew) WholeSince(file, Clock::now());
}

/// After all that the system has told until now.
void FileTriggers::LookAgain(bool isTime) {
    std::set<Place> places;
    {
        const std::lock_guard guard(lock_);
        places.swap(asked_);
    }
    const Clock::time_point now = Clock::now();
    for (auto place = later_.begin(); isTime && place != later_.end();) {
        const bool isDue = place->second <= now;
        if (isDue) places.insert(place->first);
        place = isDue ? later_.erase(place) : std::next(place);
    }
    for (const auto& [folder, name] : places)
        if (!stops_) LookAt(folder, name, Look::Closed);
}

void FileTriggers::LookThrough(Folder& folder) {
    size_t count = settings_.listenCount;
    if (folder.isUrgent || folder.next >= folder.names.size()) {
        if (folder.isUrgent) count = 0;
        BeginPass(folder);
    }
    const size_t end = count ? std::min(folder.names.size(), folder.next + count) : folder.names.size();
    while (folder.next < end && !stops_) LookAt(folder.path, folder.names[folder.next++], Look::Passing);
}

void FileTriggers::BeginPass(Folder& folder) {
    folder.isUrgent = false;
    // Before the folder is read, so that nothing arrives in between.
    if (!folder.watched) {
        if (system_) folder.watched = system_->Add(folder.path);
        if (folder.watched || folder.isNew) folder.watchedSince = NanosecondsSince1970();
    }
    const bool isFirst = std::exchange(folder.isNew, false);
    if (isFirst) SettleLeftRuns(folder.path);
    folder.names = ListFolder(folder.path).value_or(std::vector<std::string>());
    if (isFirst) ForgetOldDoubts(folder.path, folder.names);
    folder.next = 0;

    const auto isGone = [&folder](const std::string& name) {
        return !std::ranges::binary_search(folder.names, name) && !GetFileInfoExactly(folder.path + name);
    };
    std::erase_if(unsure_, [](const auto& file) { return !GetFileInfoExactly(file.first); });
    constexpr std::chrono::hours kLongestRest(1);
    std::erase_if(resting_, [&](const auto& file) { return Clock::now() - file.second.since > kLongestRest; });
    std::erase_if(lastAt_, [this](const auto& last) { return !resting_.contains(last.second); });
    std::erase_if(unfit_, [&](const auto& file) { return file.first == folder.path && isGone(file.second); });
    const std::lock_guard guard(lock_);
    for (Watch& watch : watches_) {
        if (watch.folder != folder.path) continue;
        watch.known.ForgetIf(isGone);
        watch.outputs.ForgetIf(isGone);
    }
}

void FileTriggers::LookAt(const std::string& folder, const std::string& name, Look look) {
    if (name.starts_with('.') && !settings_.watchesHidden) return;
    const Place place(folder, name);
    FoundFile file{folder, name, {}};
    if (!IsFit(name)) return TellOnce(place, "A file stays, as its name cannot be used");
    std::optional<FileState> state = GetFileState(file.Path());
    if (!state || (look != Look::Closed && IsJustMade(*state))) return;
    file.state = *state;
    if (!IsWanted(file)) return;
    if (IsInDoubt(file.Path(), *state))
        return TellOnce(place,
                        "Part of what a run made of a file is stored, or may be: it waits until it is written or "
                        "touched");
    // Whoever may put files here may not read others by way of the map.
    if (IsLink(Exactly(file.Path()))) return TellOnce(place, "A link is passed over");
    // The system may be about to tell more of what was found in passing.
    if (look == Look::Passing) {
        later_.try_emplace(place, Clock::now());
        return;
    }
    if (!IsWhole(file)) {
        later_.try_emplace(place, Clock::now() + settings_.sleep);
        return;
    }
    if (!MayBeRead(file)) return TellOnce(place, "A file waits until it may be read");
    // It may have grown until its writer closed it.
    state = GetFileState(file.Path());
    if (!state) return;
    file.state = *state;
    Deliver(file);
}

void FileTriggers::TellOnce(const Place& place, const std::string& what) {
    if (unfit_.insert(place).second) Notify("weftmaker", what + ": " + Shown(place.first + place.second));
}

bool FileTriggers::IsWanted(const FoundFile& file) {
    const std::lock_guard guard(lock_);
    for (Watch& watch : watches_) {
        if (watch.folder != file.folder || pausedWatches_.contains(watch.number) || !watch.Match(file.name)) continue;
        if (watch.known.IsNew(file, settings_.settle)) return true;
        if (watch.known.NoteMiss(file))
            trace_.Print("MISS IT : %u : %s", static_cast<uint32_t>(file.state.modified), file.Path());
    }
    return false;
}

bool FileTriggers::IsWhole(const FoundFile& file) {
    const auto watched = std::ranges::find(folders_, file.folder, &Folder::path);
    const bool hasWriter =
        system_ && watched != folders_.end() && watched->watched && system_->HasWriter(*watched->watched, file.name);
    const std::string path = file.Path();
    if (const std::optional<bool> isBeingWritten = IsBeingWritten(path)) return !*isBeingWritten;
    const auto now = Clock::now();
    Stillness& still = unsure_.try_emplace(path, Stillness{file.state.size, file.state.modified, now}).first->second;
    const bool hasChanged = still.size != file.state.size || still.modified != file.state.modified;
    if (hasWriter || hasChanged) still = {file.state.size, file.state.modified, now};
    // Of a writer who began before, and rests, nobody has told.
    constexpr std::chrono::nanoseconds kLongRest = std::chrono::minutes(1);
    const int64_t changed = file.Changed();
    const bool isOld = watched != folders_.end() && changed < watched->watchedSince;
    if (isOld ? NanosecondsSince1970() - changed < kLongRest.count() : now - still.since < settings_.settle)
        return false;
    unsure_.erase(path);
    return true;
}

/// `found`: for a file that is new here. What is added later does not begin the time anew, nor does a file that takes
/// the place of one that still rests: of those that come in shorter steps none would ever be told.
FileTriggers::Clock::time_point FileTriggers::WholeSince(const FoundFile& file, Clock::time_point found) {
    const FileId id = IdOf(file.state);
    const Place place(file.folder, file.name);
    Resting& rests = resting_.try_emplace(id, Resting{found, place}).first->second;
    rests.place = place;
    rests.size = file.state.size;
    const FileId last = std::exchange(lastAt_.try_emplace(place, id).first->second, id);
    const auto before = last == id ? resting_.end() : resting_.find(last);
    if (before == resting_.end() || before->second.place != place) return rests.since;
    constexpr std::chrono::seconds kDelay(1);  // until it would have been told
    if (Clock::now() < before->second.since + settings_.settle + kDelay) {
        rests.since = std::min(rests.since, before->second.since);
        if (before->second.size != 0 && IsWanted(file))
            TellOnce(place, "A file was replaced or taken back before it had lain for the settle time");
    }
    resting_.erase(before);
    return rests.since;
}

void FileTriggers::Deliver(const FoundFile& file) {
    const FileId id = IdOf(file.state);
    const std::string path = file.Path();
    // Of a file that nobody has closed since the folder is watched, its last change tells it.
    const std::chrono::nanoseconds age(std::max<int64_t>(NanosecondsSince1970() - file.Changed(), 0));
    const Clock::time_point restsUntil = WholeSince(file, Clock::now() - age) + settings_.settle;
    bool isResting = false;
    std::vector<TriggerEvent> events;
    std::vector<std::string> wildcards;
    Callback callback = nullptr;
    {
        const std::lock_guard guard(lock_);
        callback = callback_;
        const bool hasRested = placed_.contains(id) || Clock::now() >= restsUntil;
        const bool isUnclear = file.state.size == 0 || file.name.starts_with('.');
        for (Watch& watch : watches_) {
            if (watch.folder != file.folder || pausedWatches_.contains(watch.number)) continue;
            const std::optional<std::string_view> wildcard = watch.Match(file.name);
            if (!wildcard || !watch.known.IsNew(file, settings_.settle)) continue;
            if (!hasRested && (watch.isTaken || isUnclear)) {
                isResting = true;
                continue;
            }
            watch.known.Tell(file);
            trace_.Print("MADE IT : %u : %s", static_cast<uint32_t>(file.state.modified), path);
            wildcards.push_back(watch.outputs.For(file.name, *wildcard));
            const auto length = static_cast<uint32_t>(wildcards.back().size());
            events.push_back({path.c_str(), nullptr, length, watch.number, watch.card});
        }
        if (!isResting) placed_.erase(id);
    }
    if (isResting) {
        later_.insert_or_assign({file.folder, file.name}, restsUntil);
    } else {
        resting_.erase(id);
    }
    WaitWhilePaused();
    if (events.empty() || stops_ || !callback) return;

    for (size_t i = 0; i < events.size(); ++i) events[i].lpWildcard = wildcards[i].c_str();
    EXITPARAM batch{.dwSize = EXITPARAM_SIZE, .dwToLen = static_cast<uint32_t>(events.size()), .lpv = events.data()};
    callback(&batch);
}

void FileTriggers::WaitWhilePaused() {
    constexpr std::chrono::milliseconds kStep(100);
    while (isPaused_ && !stops_) {
        wake_.WaitFor(kStep);
        wake_.Reset();
    }
}

}  // namespace weft::fileadapter
