#include "adapters/file/known_files.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "host/clock.h"
#include "host/files.h"
#include "host/folder_watch.h"

namespace weft::fileadapter {
namespace {

/// Writing sets both times of a file, and so does `touch`. A sender who gives it another time changes no content.
bool IsOfItsChange(const FoundFile& file) {
    constexpr int64_t kAtOnce = kNanosecondsPerSecond / 10;
    return std::abs(file.Changed() - file.state.modified) < kAtOnce;
}

}  // namespace

int64_t FoundFile::Changed() const {
    return LastChange(Exactly(Path()));
}

/// Under its name, or under one that it has no more. Null also for a file that has the number of one that is gone,
/// where the system does not know when files were made.
KnownFiles::Known* KnownFiles::Find(const FoundFile& file) {
    const auto [first, end] = files_.equal_range(IdOf(file.state));
    auto place = std::find_if(first, end, [&](const auto& each) { return each.second.name == file.name; });
    if (place == end)
        place = std::find_if(first, end, [&](const auto& each) { return !HasName(file, each.second.name); });
    if (place == end) return nullptr;
    Known& known = place->second;
    const bool isSame = file.state.created != 0 || known.name == file.name ||
                        (known.state.size == file.state.size && known.state.modified == file.state.modified);
    return isSame ? &known : nullptr;
}

bool KnownFiles::HasName(const FoundFile& file, const std::string& name) {
    const std::optional<FileState> there = GetFileState(Exactly(file.folder + name));
    return there && there->IsSameFile(file.state);
}

bool KnownFiles::IsInUse(const Id& id, const Known& known) const {
    return std::ranges::any_of(
        runs_, [&](const auto& run) { return run.second.file ? run.second.file == id : run.first == known.name; });
}

bool KnownFiles::IsNew(const FoundFile& file, std::chrono::seconds settle) {
    const int64_t rest = std::chrono::nanoseconds(settle).count();
    const auto hasRested = [&](int64_t changed) { return NanosecondsSince1970() >= changed + rest; };
    Known* const known = Find(file);
    // Senders make a second name and take back the first one, to replace nothing.
    if (!known) return !files_.contains(IdOf(file.state)) || hasRested(file.Changed());
    // Its run may have it aside, and this be another name of it.
    if (IsInUse(IdOf(file.state), *known)) return false;
    if (known->name != file.name) {
        // The run for which it was told will not find it.
        if (!known->isRead) return true;
        known->name = file.name;
    }
    const auto isTouched = [&] { return file.state.modified > known->state.modified && IsOfItsChange(file); };
    if (!known->isWritten && !isTouched()) return false;
    const int64_t changed = file.Changed();
    return changed > known->changed + rest || hasRested(changed);
}

void KnownFiles::Tell(const FoundFile& file) {
    Known* known = Find(file);
    if (!known) known = &files_.emplace(IdOf(file.state), Known())->second;
    *known = {.name = file.name, .state = file.state, .changed = file.Changed(), .told = ++count_};
}

void KnownFiles::NoteWritten(const FoundFile& file) {
    if (!Find(file)) return;
    const auto [first, end] = files_.equal_range(IdOf(file.state));
    // The system tells it a little later: a run may have read all of it by now.
    for (auto each = first; each != end; ++each) each->second.isWritten |= each->second.changed != file.Changed();
}

bool KnownFiles::NoteMiss(const FoundFile& file) {
    Known* const known = Find(file);
    return known && !std::exchange(known->wasMissed, true);
}

void KnownFiles::Forget(const FoundFile& file) {
    const auto [first, end] = files_.equal_range(IdOf(file.state));
    for (auto each = first; each != end;) {
        const std::string& name = each->second.name;
        each = name == file.name || !HasName(file, name) ? files_.erase(each) : std::next(each);
    }
}

void KnownFiles::BeginRun(const std::string& name) {
    runs_.emplace(name, Reading{.begun = count_});
}

bool KnownFiles::NoteOpened(const FoundFile& file) {
    const auto [first, end] = runs_.equal_range(file.name);
    if (first == end) return false;
    auto run = std::find_if(first, end, [](const auto& each) { return !each.second.file; });
    if (run == end) --run;  // it opens the file once more
    run->second.file = IdOf(file.state);
    Known* known = Find(file);
    const bool isTold = known && known->told > run->second.begun;
    if (!known) {
        Tell(file);
        known = Find(file);
    }
    known->state = file.state;
    known->isRead = true;
    // What is written from now on counts.
    known->changed = file.Changed();
    known->isWritten = GetFileState(file.Path()) != file.state;
    return isTold;
}

void KnownFiles::EndRun(const std::string& name, bool isVoid) {
    const auto run = runs_.find(name);
    if (run == runs_.end()) return;
    if (run->second.file && isVoid) {
        const auto [first, end] = files_.equal_range(*run->second.file);
        for (auto each = first; each != end; ++each) each->second.isWritten = true;
    }
    runs_.erase(run);
}

/// Between two names, or while a run has it aside, a file seems to be gone.
void KnownFiles::ForgetIf(const std::function<bool(const std::string& name)>& isGone) {
    for (auto file = files_.begin(); file != files_.end();) {
        auto& [id, known] = *file;
        const bool isGoneNow = isGone(known.name) && !IsInUse(id, known);
        const bool wasGone = std::exchange(known.wasGone, isGoneNow);
        file = isGoneNow && wasGone ? files_.erase(file) : std::next(file);
    }
}

}  // namespace weft::fileadapter
