// Memory that one library allocates and another one frees.
//
// Inside a module use containers. A block is for what crosses a library border: results that the caller frees,
// data handed to exits and adapters. All libraries of a process share one table of live blocks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>
#include <span>
#include <utility>

#include "host/export.h"

extern "C" {
/// A zero-filled block, also for size 0; null when memory is short.
WEFT_EXPORT void* BlockAlloc(size_t size);
/// Resizes a block (null: allocates one) and fills a new part with zeros. Null when memory is short or the pointer
/// is no live block; the old block then stays as it was.
WEFT_EXPORT void* BlockRealloc(void* block, size_t size);
/// Frees a live block; null and pointers that are no live block are left alone.
WEFT_EXPORT void BlockFree(void* block);
/// The size a live block was asked for; 0 for any other pointer.
WEFT_EXPORT size_t BlockSize(const void* block);
}

namespace weft {

/// Owns a block until Release hands it to someone else.
class Block {
  public:
    Block() = default;
    explicit Block(size_t size) : data_(BlockAlloc(size)) {
        if (!data_) throw std::bad_alloc();
    }
    Block(Block&& other) noexcept : data_(std::exchange(other.data_, nullptr)) {}
    Block& operator=(Block&& other) noexcept {
        std::swap(data_, other.data_);
        return *this;
    }
    ~Block() { BlockFree(data_); }

    /// Takes over a block that another library allocated.
    static Block Adopt(void* block) {
        Block result;
        result.data_ = block;
        return result;
    }
    static Block CopyOf(const void* data, size_t size) {
        Block result(size);
        if (size) std::memcpy(result.data_, data, size);
        return result;
    }

    /// The caller frees the block from now on.
    [[nodiscard]] void* Release() { return std::exchange(data_, nullptr); }

    void* Data() const { return data_; }
    template <class T>
    T* As() const {
        return static_cast<T*>(data_);
    }
    size_t Size() const { return BlockSize(data_); }
    std::span<uint8_t> Bytes() const { return {static_cast<uint8_t*>(data_), Size()}; }
    explicit operator bool() const { return data_ != nullptr; }

  private:
    void* data_ = nullptr;
};

}  // namespace weft
