/*
 * Lets a file be used at any offset through function slots that work from a current position.
 * ReadAt and WriteAt go through MoveTo, which seeks only when position_ differs from the wanted
 * offset; a failed transfer sets position_ to kUnknown, so that the next access seeks again.
 */
#include "engine/base/environment.h"

#include <algorithm>
#include <utility>

namespace weft::engine {

int64_t EnvironmentFile::Seek(int64_t offset, int32_t origin) {
    MapEnvironment& slots = environment_->Slots();
    // A failed long seek turns the long slot off for the rest of this file's life, and the same
    // move is tried with the short one, which reaches offsets up to UINT32_MAX.
    if (slots.seek64 && wide_) {
        const int64_t position = slots.seek64(slots.user, handle_, offset, origin);
        if (position >= 0) return position;
        wide_ = false;
    }
    if (offset > UINT32_MAX) return -1;
    const uint32_t position = slots.seek(slots.user, handle_, static_cast<uint32_t>(offset), origin);
    return position == UINT32_MAX ? -1 : int64_t{position};
}

bool EnvironmentFile::MoveTo(uint64_t offset) {
    if (position_ == offset) return true;
    if (Seek(static_cast<int64_t>(offset), ENV_SEEK_START) < 0) return false;
    position_ = offset;
    return true;
}

int64_t EnvironmentFile::ReadAt(uint64_t offset, void* buffer, uint32_t size) {
    if (!MoveTo(offset)) return -1;
    MapEnvironment& slots = environment_->Slots();
    uint32_t got = 0;
    while (got < size) {
        const int64_t read = slots.read(slots.user, handle_, static_cast<char*>(buffer) + got, size - got);
        if (read < 0 || read > size - got) {
            position_ = kUnknown;
            return -1;
        }
        if (read == 0) break;
        got += static_cast<uint32_t>(read);
    }
    position_ = offset + got;
    return got;
}

int64_t EnvironmentFile::ReadAside(uint64_t offset, void* buffer, uint32_t size) const {
    const MapEnvironment& slots = environment_->Slots();
    return slots.readAside ? slots.readAside(slots.user, handle_, static_cast<int64_t>(offset), buffer, size) : -1;
}

bool EnvironmentFile::WriteAt(uint64_t offset, std::string_view bytes) {
    constexpr size_t kMostAtOnce = 1u << 30;
    if (!MoveTo(offset)) return false;
    MapEnvironment& slots = environment_->Slots();
    while (!bytes.empty()) {
        // The slot takes a 32-bit count, so longer data go out in pieces of at most 1 GiB.
        const auto size = static_cast<uint32_t>(std::min(bytes.size(), kMostAtOnce));
        if (slots.write(slots.user, handle_, bytes.data(), size) != size) {
            position_ = kUnknown;
            return false;
        }
        position_ += size;
        bytes.remove_prefix(size);
    }
    return true;
}

uint64_t EnvironmentFile::Size() {
    const int64_t size = Seek(0, ENV_SEEK_END);
    // The file now stands at its end, so a write that appends there needs no further seek.
    position_ = size < 0 ? kUnknown : static_cast<uint64_t>(size);
    return size < 0 ? 0 : static_cast<uint64_t>(size);
}

bool EnvironmentFile::Close() {
    // Giving up the handle first makes a second call do nothing and return true.
    const int32_t handle = std::exchange(handle_, ENV_NO_HANDLE);
    return handle == ENV_NO_HANDLE || environment_->Close(handle);
}

}  // namespace weft::engine
