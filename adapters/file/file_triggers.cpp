#include "adapters/file/file_triggers.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>
#include <utility>

#include "formats/triggers.h"
#include "host/clock.h"
#include "host/notices.h"
#include "host/paths.h"
#include "host/read_files.h"
#include "host/texts.h"
#include "host/wildcards.h"

namespace weft::fileadapter {
namespace {

constexpr std::string_view kUnfinished = ".tmp";

std::unique_ptr<FolderWatch> AskTheSystem() {
    try {
        return std::make_unique<FolderWatch>();
    } catch (const std::system_error&) {
        return nullptr;
    }
}

bool IsUnfinished(std::string_view name) {
    return name.size() > kUnfinished.size() && EqualFolded(name.substr(name.size() - kUnfinished.size()), kUnfinished);
}

/// Names go into commands and paths.
bool IsFit(std::string_view name) {
    constexpr unsigned char kFirstPrintable = 0x20, kDelete = 0x7F;
    return std::ranges::none_of(name, [](unsigned char c) { return c == '\\' || c < kFirstPrintable || c == kDelete; });
}

std::string Shown(std::string path) {
    std::ranges::replace_if(
        path, [](unsigned char c) { return c < ' '; }, '?');
    return path;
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
    closing_.clear();
    unsure_.clear();
    unfit_.clear();
    isPaused_ = stops_ = false;
}

/// What the watch, or each, knows of a file.
template <class Change>
void FileTriggers::ForEachKnown(const std::string& path, std::optional<uint32_t> number, Change change) {
    const PathParts parts = SplitPath(std::string_view(path));
    const std::string name(parts.Name());
    const std::lock_guard guard(lock_);
    for (Watch& watch : watches_)
        if (watch.folder == parts.folder && (!number || watch.number == *number)) change(watch.known, name);
}

void FileTriggers::Forget(const std::string& path, const FileState& file) {
    ForEachKnown(path, std::nullopt, [&](KnownFiles& known, const std::string& name) { known.Forget(name, file); });
}

void FileTriggers::BeginRun(uint32_t watch, const std::string& path) {
    ForEachKnown(path, watch, [](KnownFiles& known, const std::string& name) { known.BeginRun(name); });
}

bool FileTriggers::NoteOpened(uint32_t watch, const std::string& path, const FileState& file) {
    bool wasTold = false;
    ForEachKnown(path, watch,
                 [&](KnownFiles& known, const std::string& name) { wasTold |= known.NoteOpened(name, file); });
    return wasTold;
}

void FileTriggers::EndRun(uint32_t watch, const std::string& path, int64_t modified) {
    ForEachKnown(path, watch, [modified](KnownFiles& known, const std::string& name) { known.EndRun(name, modified); });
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
        if (steady_clock::now() < nextLook) continue;
        for (const auto& [folder, name] : std::exchange(closing_, {}))
            if (!stops_) LookAt(folder, name, true);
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
        } else {
            LookAt(folder->path, event.name, event.isClosed);
        }
    }
}

void FileTriggers::LookThrough(Folder& folder) {
    size_t count = settings_.listenCount;
    if (folder.isUrgent || folder.next >= folder.names.size()) {
        if (folder.isUrgent) count = 0;
        BeginPass(folder);
    }
    const size_t end = count ? std::min(folder.names.size(), folder.next + count) : folder.names.size();
    while (folder.next < end && !stops_) LookAt(folder.path, folder.names[folder.next++]);
}

void FileTriggers::BeginPass(Folder& folder) {
    folder.isUrgent = false;
    // Before the folder is read, so that nothing arrives in between.
    if (!folder.watched && system_) folder.watched = system_->Add(folder.path);
    if (std::exchange(folder.isNew, false))
        for (const LeftRead& file : FindLeftRead(folder.path))
            if (!GiveBack(file)) trace_.Print("Put back: %s%s", folder.path, file.name);
    folder.names = ListFolder(folder.path).value_or(std::vector<std::string>());
    folder.next = 0;

    const auto isGone = [&folder](const std::string& name) {
        return !std::ranges::binary_search(folder.names, name) && !GetFileInfoExactly(folder.path + name);
    };
    std::erase_if(unsure_, [](const auto& file) { return !GetFileInfoExactly(file.first); });
    std::erase_if(unfit_, [&](const auto& file) { return file.first == folder.path && isGone(file.second); });
    const std::lock_guard guard(lock_);
    for (Watch& watch : watches_) {
        if (watch.folder != folder.path) continue;
        watch.known.ForgetIf(isGone);
        watch.outputs.ForgetIf(isGone);
    }
}

void FileTriggers::LookAt(const std::string& folder, const std::string& name, bool isClosed) {
    if (IsUnfinished(name) || (name.starts_with('.') && !settings_.watchesHidden)) return;
    const std::string path = folder + name;
    if (!IsFit(name)) {
        if (unfit_.emplace(folder, name).second)
            Notify("launcherapp", "A file stays, as its name cannot be used: " + Shown(path));
        return;
    }
    std::optional<FileState> file = GetFileState(path);
    if (!file || (!isClosed && IsJustMade(*file)) || !IsWanted(folder, name, *file)) return;
    // Whoever may put files here may not read others by way of the map.
    if (IsLink(Exactly(path))) {
        if (unfit_.emplace(folder, name).second) Notify("launcherapp", "A link is passed over: " + path);
        return;
    }
    if (!IsWhole(folder, name, *file)) {
        // The system tells of the end a little before it lets go of the file; one that must stand still is watched.
        if (isClosed || unsure_.contains(path)) closing_.emplace(folder, name);
        return;
    }
    // It may have grown until its writer closed it.
    file = GetFileState(path);
    if (file) Deliver(folder, name, *file);
}

bool FileTriggers::IsWanted(const std::string& folder, const std::string& name, const FileState& file) {
    const std::lock_guard guard(lock_);
    for (Watch& watch : watches_) {
        if (watch.folder != folder || pausedWatches_.contains(watch.number)) continue;
        if (!MatchWildcards(watch.pattern, name)) continue;
        if (watch.known.IsNew(name, file, settings_.settle)) return true;
        if (watch.known.NoteMiss(name))
            trace_.Print("MISS IT : %u : %s", static_cast<uint32_t>(file.modified), folder + name);
    }
    return false;
}

bool FileTriggers::IsWhole(const std::string& folder, const std::string& name, const FileState& file) {
    const auto watched = std::ranges::find(folders_, folder, &Folder::path);
    const bool hasWriter =
        system_ && watched != folders_.end() && watched->watched && system_->HasWriter(*watched->watched, name);
    const std::string path = folder + name;
    if (const std::optional<bool> isBeingWritten = IsBeingWritten(path)) return !*isBeingWritten;
    const auto now = std::chrono::steady_clock::now();
    Stillness& still = unsure_.try_emplace(path, Stillness{file.size, file.modified, now}).first->second;
    const bool hasChanged = still.size != file.size || still.modified != file.modified;
    if (hasWriter || hasChanged) still = {file.size, file.modified, now};
    if (now - still.since < settings_.settle) return false;
    unsure_.erase(path);
    return true;
}

void FileTriggers::Deliver(const std::string& folder, const std::string& name, const FileState& file) {
    const std::string path = folder + name;
    std::vector<TriggerEvent> events;
    std::vector<std::string> wildcards;
    Callback callback = nullptr;
    {
        const std::lock_guard guard(lock_);
        callback = callback_;
        for (Watch& watch : watches_) {
            if (watch.folder != folder || pausedWatches_.contains(watch.number)) continue;
            const std::optional<std::string_view> wildcard = MatchWildcards(watch.pattern, name);
            if (!wildcard || !watch.known.IsNew(name, file, settings_.settle)) continue;
            watch.known.Tell(name, file);
            trace_.Print("MADE IT : %u : %s", static_cast<uint32_t>(file.modified), path);
            wildcards.push_back(watch.outputs.For(name, *wildcard));
            const auto length = static_cast<uint32_t>(wildcards.back().size());
            events.push_back({path.c_str(), nullptr, length, watch.number, watch.card});
        }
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
