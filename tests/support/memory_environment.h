// A caller of the engine whose files lie in memory.
//
//     MemoryEnvironment files;
//     files["orders.txt"] = "A1,miller\n";
//     ... run a map with files.Slots() ...
//     EXPECT_EQ(files["invoices.txt"], "...");

#pragma once

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "formats/calls/map_environment.h"

namespace weft::test {

// A handle is the index of an entry in open_ plus one, so the first open file has handle 1. The
// callbacks find their object through the user pointer.
class MemoryEnvironment {
  public:
    MemoryEnvironment() {
        slots_.openForReading = [](void* user, const char* name, int32_t, int32_t) {
            return Self(user).Open(name, false);
        };
        slots_.openForWriting = [](void* user, const char* name, int32_t, int32_t) {
            return Self(user).Open(name, true);
        };
        slots_.seek = [](void* user, int32_t handle, uint32_t offset, int32_t origin) {
            // Only a nonzero origin makes the 32 bits signed: 0xFFFFFFF6 then moves by -10, while
            // with origin 0 it stays 4294967286, so a large offset is not taken for a negative
            // one.
            return static_cast<uint32_t>(
                Self(user).Seek(handle, origin ? static_cast<int32_t>(offset) : int64_t{offset}, origin));
        };
        slots_.seek64 = [](void* user, int32_t handle, int64_t offset, int32_t origin) {
            return Self(user).Seek(handle, offset, origin);
        };
        slots_.read = [](void* user, int32_t handle, void* buffer, uint32_t size) {
            return Self(user).Read(handle, buffer, size);
        };
        slots_.write = [](void* user, int32_t handle, const void* data, uint32_t size) {
            return Self(user).Write(handle, data, size);
        };
        slots_.close = [](void* user, int32_t handle, int32_t) {
            std::vector<OpenFile>& open = Self(user).open_;
            // An entry closed between open ones stays, because erasing it would shift the handles
            // after it. With 1, 2 and 3 open, closing 2 drops nothing; closing 3 then drops both,
            // and the next file gets handle 2.
            open[handle - 1].closed = true;
            while (!open.empty() && open.back().closed) open.pop_back();
            return 0;
        };
        slots_.rename = [](void*, const char*, const char*, int32_t) { return 0; };
        slots_.remove = [](void* user, const char* name, int32_t) {
            Self(user).files_.erase(name);
            return 0;
        };
        slots_.cardDone = [](void* user, int32_t card, uint32_t bytes, uint32_t moreFollows, uint16_t) {
            // The card number picks an entry just as a handle does, so the files must have been
            // opened in card order. When nothing more follows, the count is 0 and the start stays
            // where it is.
            Self(user).open_[card - 1].used = moreFollows ? bytes : 0;
            return 1;
        };
        slots_.burstDone = [](void* user, uint16_t, uint16_t) {
            // Taking each count and leaving 0 keeps a second call from moving the start again:
            // start 100 and used 40 give 140 once.
            for (OpenFile& file : Self(user).open_) file.start += std::exchange(file.used, 0);
            return uint16_t{0};
        };
        slots_.user = this;
    }
    // slots_.user holds the address of this object, so a copy would call back into the one it was
    // copied from.
    MemoryEnvironment(const MemoryEnvironment&) = delete;
    MemoryEnvironment& operator=(const MemoryEnvironment&) = delete;

    MapEnvironment& Slots() { return slots_; }
    std::string& operator[](const std::string& name) { return files_[name]; }
    bool Has(const std::string& name) const { return files_.contains(name); }

    /// Writes fail once this many bytes have been written in all.
    size_t room = SIZE_MAX;

  private:
    struct OpenFile {
        std::string name;
        size_t position = 0;
        size_t start = 0;  // of the current burst
        size_t used = 0;   // in it
        bool closed = false;
    };

    static MemoryEnvironment& Self(void* user) { return *static_cast<MemoryEnvironment*>(user); }

    int32_t Open(const char* name, bool create) {
        if (!create && !files_.contains(name)) return ENV_NO_HANDLE;
        if (create) files_[name].clear();
        open_.push_back({name});
        return static_cast<int32_t>(open_.size());
    }
    int64_t Seek(int32_t handle, int64_t offset, int32_t origin) {
        OpenFile& file = open_[handle - 1];
        const auto start = static_cast<int64_t>(file.start);
        const int64_t from = origin == ENV_SEEK_START ? start
                             : origin == ENV_SEEK_END ? static_cast<int64_t>(files_[file.name].size())
                                                      : static_cast<int64_t>(file.position);
        // The position counts from the start of the file, the result from the start of the burst.
        // With start 100, position 130 and offset 5 from the current place, the position becomes
        // 135 and the result is 35.
        file.position = static_cast<size_t>(from + offset);
        return from + offset - start;
    }
    int64_t Read(int32_t handle, void* buffer, size_t size) {
        OpenFile& file = open_[handle - 1];
        const std::string& bytes = files_[file.name];
        const size_t got = file.position < bytes.size() ? std::min(size, bytes.size() - file.position) : 0;
        std::memcpy(buffer, bytes.data() + (got ? file.position : 0), got);
        file.position += got;
        return static_cast<int64_t>(got);
    }
    int64_t Write(int32_t handle, const void* data, size_t size) {
        // A write beyond the room fails as a whole and uses up nothing: with room 10, a write of 6
        // leaves 4, one of 5 returns -1, and one of 4 still succeeds. SIZE_MAX means no limit and
        // is not reduced.
        if (size > room) return -1;
        room -= room == SIZE_MAX ? 0 : size;
        OpenFile& file = open_[handle - 1];
        std::string& bytes = files_[file.name];
        // If a seek went past the end, the gap is filled with zero bytes.
        if (bytes.size() < file.position + size) bytes.resize(file.position + size);
        std::memcpy(bytes.data() + file.position, data, size);
        file.position += size;
        return static_cast<int64_t>(size);
    }

    MapEnvironment slots_{};
    std::map<std::string, std::string> files_;
    std::vector<OpenFile> open_;
};

}  // namespace weft::test
