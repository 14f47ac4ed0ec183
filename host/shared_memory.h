// Memory that several processes of this machine use at the same time, found by name.
//
//     SharedMemory memory("weft-table", sizeof(Table), [](void* data) { new (data) Table; });
//     memory.As<Table>()->lock.Lock();
//
// It outlives its processes until it is removed or the machine is restarted. Only processes of the same user reach it.
// Anybody may take a name first: then the error is std::errc::permission_denied, and another name will do.
#pragma once

#include <pthread.h>

#include <cstddef>
#include <functional>
#include <string>
#include <system_error>

namespace weft {

class SharedMemory {
  public:
    SharedMemory() = default;
    /// Opens the memory of that name, which has this size at least, or makes it: `prepare` fills the zeros of the new
    /// one before anyone else can see it. An object that is false tells why in Error().
    SharedMemory(const std::string& name, size_t size, const std::function<void(void*)>& prepare = {});
    SharedMemory(SharedMemory&& other) noexcept;
    SharedMemory& operator=(SharedMemory&& other) noexcept;
    ~SharedMemory();

    /// Only opens it: false when there is none of this size or more.
    static SharedMemory Find(const std::string& name, size_t size = 1);
    /// The name is free again; whoever has the memory keeps it.
    static void Remove(const std::string& name);

    explicit operator bool() const { return data_ != nullptr; }
    std::error_code Error() const { return error_; }
    bool IsNew() const { return isNew_; }
    void* Data() const { return data_; }
    size_t Size() const { return size_; }
    template <class T>
    T* As() const {
        return static_cast<T*>(data_);
    }

  private:
    bool Map(int handle, size_t size);

    void* data_ = nullptr;
    size_t size_ = 0;
    bool isNew_ = false;
    std::error_code error_;
};

/// A lock in shared memory, made there by placement new. When its holder dies, the next one gets it and is told.
class SharedLock {
  public:
    SharedLock();
    SharedLock(const SharedLock&) = delete;

    enum class Guarded {
        Whole,
        MaybeHalfChanged,  ///< the holder before died: mend what the lock guards, then call Mended
        Lost               ///< somebody did not mend it; the lock is of no use any more, and not held
    };
    [[nodiscard]] Guarded Lock();
    void Mended();
    void Unlock();

  private:
    pthread_mutex_t lock_;
};

}  // namespace weft
