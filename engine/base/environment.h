// The caller's functions behind names and types of the engine, and files that know where they stand.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "formats/calls/map_environment.h"

namespace weft::engine {

class Environment {
  public:
    explicit Environment(MapEnvironment& slots) : slots_(&slots) {}

    /// A handle, or ENV_NO_HANDLE. Kinds: ENV_KIND_... or a card's adapter id.
    int32_t OpenForReading(const std::string& name, int32_t kind, int32_t option = ENV_OPEN_SHARED) {
        return slots_->openForReading(slots_->user, name.c_str(), kind, option);
    }
    int32_t OpenForWriting(const std::string& name, int32_t kind, int32_t option = ENV_OPEN_SHARED) {
        return slots_->openForWriting(slots_->user, name.c_str(), kind, option);
    }
    /// Where the file stands; false unless every byte was written.
    bool Write(int32_t handle, std::string_view bytes) {
        const auto size = static_cast<uint32_t>(bytes.size());
        return slots_->write(slots_->user, handle, bytes.data(), size) == size;
    }
    bool Close(int32_t handle) { return slots_->close(slots_->user, handle, 0) != -1; }
    void Remove(const std::string& name, int32_t kind) {
        if (slots_->remove) slots_->remove(slots_->user, name.c_str(), kind);
    }

    MapEnvironment& Slots() const { return *slots_; }

  private:
    MapEnvironment* slots_;
};

/// An open file of the environment. Reads and writes at any place; moves only when it does not stand there already.
class EnvironmentFile {
  public:
    EnvironmentFile() = default;
    EnvironmentFile(Environment& environment, int32_t handle) : environment_(&environment), handle_(handle) {}

    int32_t Handle() const { return handle_; }
    bool IsOpen() const { return handle_ != ENV_NO_HANDLE; }

    /// Bytes read, fewer than asked only at the end; -1 on failure.
    int64_t ReadAt(uint64_t offset, void* buffer, uint32_t size);
    /// The same on any thread, while others use the file. -1 also when the caller cannot do that.
    int64_t ReadAside(uint64_t offset, void* buffer, uint32_t size) const;
    /// False unless every byte was written.
    bool WriteAt(uint64_t offset, std::string_view bytes);
    uint64_t Size();
    /// Positions mean something else from now on: a burst has ended.
    void ForgetPosition() { position_ = kUnknown; }
    /// False when the caller reports a failure.
    bool Close();

  private:
    static constexpr uint64_t kUnknown = ~uint64_t{0};

    bool MoveTo(uint64_t offset);
    /// The new position, or -1.
    int64_t Seek(int64_t offset, int32_t origin);

    Environment* environment_ = nullptr;
    int32_t handle_ = ENV_NO_HANDLE;
    uint64_t position_ = 0;
    bool wide_ = true;  // the caller may offer long positions for some kinds of files only
};

}  // namespace weft::engine
