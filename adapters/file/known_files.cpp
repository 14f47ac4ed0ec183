#include "adapters/file/known_files.h"

#include <algorithm>
#include <utility>

#include "host/clock.h"

namespace weft::fileadapter {

bool KnownFiles::IsNew(const std::string& name, const FileState& file, std::chrono::seconds settle) const {
    const auto known = files_.find(name);
    if (known == files_.end() || !known->second.state.IsSameFile(file)) return true;
    const int64_t told = known->second.state.modified, rest = std::chrono::nanoseconds(settle).count();
    if (file.modified <= told || file.modified > told + rest) return file.modified > told;
    return known->second.runs == 0 && NanosecondsSince1970() >= file.modified + rest;
}

void KnownFiles::Tell(const std::string& name, const FileState& file) {
    Known& known = files_[name];
    known.state = file;
    known.wasMissed = false;
}

bool KnownFiles::NoteMiss(const std::string& name) {
    const auto known = files_.find(name);
    return known != files_.end() && !std::exchange(known->second.wasMissed, true);
}

void KnownFiles::Forget(const std::string& name, const FileState& file) {
    const auto known = files_.find(name);
    if (known != files_.end() && known->second.state.IsSameFile(file)) files_.erase(known);
}

void KnownFiles::BeginRun(const std::string& name) {
    const auto place = files_.find(name);
    if (place == files_.end()) return;
    Known& known = place->second;
    ++known.runs;
    known.atBegin = known.state;
}

bool KnownFiles::NoteOpened(const std::string& name, const FileState& file) {
    const auto place = files_.find(name);
    if (place == files_.end()) return false;
    Known& known = place->second;
    if (file.IsSameFile(known.atBegin)) return false;
    if (known.state.IsSameFile(known.atBegin)) {
        known.state = file;
        return false;
    }
    return known.state.IsSameFile(file);
}

void KnownFiles::EndRun(const std::string& name, int64_t modified) {
    const auto known = files_.find(name);
    if (known == files_.end() || known->second.runs == 0) return;  // another file of the name
    --known->second.runs;
    known->second.state.modified = std::max(known->second.state.modified, modified);
}

void KnownFiles::ForgetIf(const std::function<bool(const std::string& name)>& isGone) {
    std::erase_if(files_, [&isGone](const auto& file) { return isGone(file.first); });
}

}  // namespace weft::fileadapter
