// Short-lived bytes of a run: texts that rules compute with. Taking some costs an addition; nothing is given back one
// by one. A Scope gives back at its end all that was taken since its beginning, so a run's memory does not grow with
// its data.
//
//     Arena::Scope scope(run.arena);
//     std::string_view text = run.arena.Keep(item);       // valid until the scope ends

#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string_view>
#include <type_traits>
#include <vector>

namespace weft::engine {

class Arena {
  public:
    char* Take(size_t size) {
        if (size > left_) NextBlock(size);
        char* taken = next_;
        next_ += size;
        left_ -= size;
        return taken;
    }

    /// Room for so many of a kind that needs no destructor.
    template <class Kind>
    Kind* TakeFor(size_t count) {
        static_assert(std::is_trivially_copyable_v<Kind>);
        char* const taken = Take(count * sizeof(Kind) + alignof(Kind));
        return reinterpret_cast<Kind*>(taken + -reinterpret_cast<uintptr_t>(taken) % alignof(Kind));
    }

    std::string_view Keep(std::string_view text) {
        if (text.empty()) return {};
        char* copy = Take(text.size());
        std::memcpy(copy, text.data(), text.size());
        return {copy, text.size()};
    }

    class Scope {
      public:
        explicit Scope(Arena& arena) : arena_(arena), block_(arena.block_), next_(arena.next_), left_(arena.left_) {}
        ~Scope() {
            arena_.block_ = block_;
            arena_.next_ = next_;
            arena_.left_ = left_;
        }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

      private:
        Arena& arena_;
        size_t block_;
        char* next_;
        size_t left_;
    };

  private:
    static constexpr size_t kBlockSize = 64 * 1024;

    struct Block {
        std::unique_ptr<char[]> bytes;
        size_t size = 0;
    };

    /// Blocks stay for the next scope; one that is too small for a request is replaced by a larger one.
    void NextBlock(size_t size) {
        const size_t wanted = size > kBlockSize ? size : kBlockSize;
        if (block_ == blocks_.size()) blocks_.emplace_back();
        Block& block = blocks_[block_++];
        if (block.size < wanted) block = {std::make_unique_for_overwrite<char[]>(wanted), wanted};
        next_ = block.bytes.get();
        left_ = block.size;
    }

    std::vector<Block> blocks_;
    size_t block_ = 0;  // blocks in use
    char* next_ = nullptr;
    size_t left_ = 0;
};

}  // namespace weft::engine
