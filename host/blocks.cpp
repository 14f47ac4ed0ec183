#include "host/blocks.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "host/cache_line.h"
#include "host/immortal.h"

namespace {

/// The live blocks whose addresses fall into one part, with their sizes. Threads that use different ones share nothing.
class alignas(weft::kCacheLine) Shard {
  public:
    void Add(const void* block, size_t size) {
        std::lock_guard guard(lock_);
        sizes_.insert_or_assign(Key(block), size);
    }
    bool Remove(const void* block) {
        std::lock_guard guard(lock_);
        return sizes_.erase(Key(block)) == 1;
    }
    std::optional<size_t> SizeOf(const void* block) {
        std::lock_guard guard(lock_);
        auto found = sizes_.find(Key(block));
        return found == sizes_.end() ? std::nullopt : std::optional(found->second);
    }

  private:
    /// Inverted, so that the table does not hide a lost block from a leak checker.
    static uintptr_t Key(const void* block) { return ~reinterpret_cast<uintptr_t>(block); }

    std::mutex lock_;
    std::unordered_map<uintptr_t, size_t> sizes_;
};

Shard& ShardOf(const void* block) {
    constexpr int kShardBits = 6;
    // Threads have heaps of their own, which are alike but for the highest bits of their addresses.
    constexpr uint64_t kSpreadsAllBits = 0x9E3779B97F4A7C15;
    static weft::Immortal<std::array<Shard, size_t{1} << kShardBits>> shards;
    return (*shards)[reinterpret_cast<uintptr_t>(block) * kSpreadsAllBits >> (64 - kShardBits)];
}

size_t AtLeastOne(size_t size) {
    return size ? size : 1;
}

void* Register(void* block, size_t size) {
    if (!block) return nullptr;
    try {
        ShardOf(block).Add(block, size);
        return block;
    } catch (const std::bad_alloc&) {
        std::free(block);
        return nullptr;
    }
}

}  // namespace

void* BlockAlloc(size_t size) {
    return Register(std::calloc(AtLeastOne(size), 1), size);
}

void* BlockRealloc(void* block, size_t size) {
    if (!block) return BlockAlloc(size);
    std::optional<size_t> oldSize = ShardOf(block).SizeOf(block);
    if (!oldSize) return nullptr;
    void* resized = BlockAlloc(size);
    if (!resized) return nullptr;
    std::memcpy(resized, block, std::min(size, *oldSize));
    BlockFree(block);
    return resized;
}

void BlockFree(void* block) {
    if (block && ShardOf(block).Remove(block)) std::free(block);
}

size_t BlockSize(const void* block) {
    return ShardOf(block).SizeOf(block).value_or(0);
}
