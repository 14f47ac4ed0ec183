// Which of several possibilities was taken at a key. Data with a fault are read again when the first attempt was
// given up; without this memory each level of nested types would try all possibilities anew, and double the work.

#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

namespace weft::engine {

class Decisions {
  public:
    struct Key {
        const void* about = nullptr;   ///< the type or component that had to decide
        const void* around = nullptr;  ///< the literals in force there
        uint32_t at = 0;
        uint32_t limit = 0;
        int mode = 0;  ///< attempts of one kind decide for that kind only

        bool operator==(const Key&) const = default;
    };

    std::optional<uint32_t> Find(const Key& key) const {
        if (entries_.empty() || key.at > farthest_) return std::nullopt;
        const Entry& entry = entries_[Slot(key)];
        return entry.key == key ? std::optional(entry.taken) : std::nullopt;
    }
    /// May push out an older decision: it is only made again then.
    void Remember(const Key& key, uint32_t taken) {
        if (entries_.empty()) entries_.resize(kSize);
        farthest_ = std::max(farthest_, key.at);
        entries_[Slot(key)] = {key, taken};
    }

  private:
    static constexpr size_t kSize = 4096;  // a few for each of 255 levels

    struct Entry {
        Key key;
        uint32_t taken = 0;
    };

    static size_t Slot(const Key& key) {
        constexpr uint64_t kSpread = 0x9E3779B97F4A7C15;
        uint64_t hash = 0;
        for (const uint64_t part : {reinterpret_cast<uint64_t>(key.about), reinterpret_cast<uint64_t>(key.around),
                                    uint64_t{key.at} << 2 | static_cast<uint64_t>(key.mode)}) {
            hash = (hash ^ part) * kSpread;
            hash ^= hash >> 32;
        }
        return static_cast<size_t>(hash % kSize);
    }

    std::vector<Entry> entries_;
    uint32_t farthest_ = 0;  // most questions are about places where nothing was decided yet
};

}  // namespace weft::engine
