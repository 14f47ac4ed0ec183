#include "adapters/file/known_files.h"

#include <utility>

namespace weft::fileadapter {

bool KnownFiles::IsNew(const std::string& name, const FileState& file, std::chrono::seconds settle) const {
    const auto known = files_.find(name);
    if (known == files_.end() || !known->second.state.IsSameFile(file)) return true;
    return file.modified > known->second.state.modified + std::chrono::nanoseconds(settle).count();
}

bool KnownFiles::NoteMiss(const std::string& name) {
    const auto known = files_.find(name);
    return known != files_.end() && !std::exchange(known->second.wasMissed, true);
}

void KnownFiles::ForgetUnless(const std::string& name, int64_t modified) {
    const auto known = files_.find(name);
    if (known != files_.end() && known->second.state.modified != modified) files_.erase(known);
}

void KnownFiles::ForgetIf(const std::function<bool(const std::string& name)>& isGone) {
    std::erase_if(files_, [&isGone](const auto& file) { return isGone(file.first); });
}

}  // namespace weft::fileadapter
