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

/// Null also for a file that has the number of one that is gone, where the system does not know when files were made.
KnownFiles::Known* KnownFiles::Find(const FoundFile& file) {
    const auto place = files_.find(IdOf(file.state));
    if (place == files_.end()) return nullptr;
    Known& known = place->second;
    const bool isSame = file.state.created != 0 || known.name == file.name ||
                        (known.state.size == file.state.size && known.state.modified == file.state.modified);
    return isSame ? &known : nullptr;
}

bool KnownFiles::IsInUse(const Id& id, const Known& known) const {
    return std::ranges::any_of(
        runs_, [&](const auto& run) { return run.second.file ? run.second.file == id : run.first == known.name; });
}

bool KnownFiles::IsNew(const FoundFile& file, std::chrono::seconds settle) {
    Known* const known = Find(file);
    if (!known) return true;
    const bool isInUse = IsInUse(IdOf(file.state), *known);
    if (known->name != file.name && !GetFileInfoExactly(file.folder + known->name)) {
        // The run for which it was told will not find it.
        if (!known->isRead && !isInUse) return true;
        known->name = file.name;
    }
    const auto isTouched = [&] { return file.state.modified > known->state.modified && IsOfItsChange(file); };
    if (isInUse || (!known->isWritten && !isTouched())) return false;
    const int64_t rest = std::chrono::nanoseconds(settle).count(), changed = file.Changed();
    return changed > known->changed + rest || NanosecondsSince1970() >= changed + rest;
}

void KnownFiles::Tell(const FoundFile& file) {
    files_[IdOf(file.state)] = {.name = file.name, .state = file.state, .changed = file.Changed(), .told = ++count_};
}

void KnownFiles::NoteWritten(const FoundFile& file) {
    Known* const known = Find(file);
    // The system tells it a little later: a run may have read all of it by now.
    if (known && known->changed != file.Changed()) known->isWritten = true;
}

bool KnownFiles::NoteMiss(const FoundFile& file) {
    Known* const known = Find(file);
    return known && !std::exchange(known->wasMissed, true);
}

void KnownFiles::Forget(const FileState& file) {
    files_.erase(IdOf(file));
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
    const auto file = run->second.file ? files_.find(*run->second.file) : files_.end();
    if (file != files_.end()) file->second.isWritten |= isVoid;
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
