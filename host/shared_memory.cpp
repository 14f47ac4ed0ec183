#include "host/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "host/descriptor.h"

namespace weft {
namespace {

constexpr char kFolder[] = "/dev/shm/";
constexpr mode_t kOwnerOnly = 0600;

std::string PathOf(const std::string& name) {
    return kFolder + name;
}

}  // namespace

SharedMemory::SharedMemory(const std::string& name, size_t size, const std::function<void(void*)>& prepare) {
    const std::string path = PathOf(name);
    for (;;) {
        *this = Find(name, size);
        if (*this || error_ != std::errc::no_such_file_or_directory) return;
        // It gets its name only when it is ready.
        const Descriptor file(open(kFolder, O_TMPFILE | O_RDWR | O_CLOEXEC, kOwnerOnly));
        // Room that is not there would end the process when the memory is used.
        const int failure = !file.IsOpen() ? errno : posix_fallocate(file.Number(), 0, off_t(size));
        error_ = {failure, std::system_category()};
        if (failure || !Map(file.Number(), size)) return;
        if (prepare) prepare(data_);
        const std::string unnamed = "/proc/self/fd/" + std::to_string(file.Number());
        isNew_ = linkat(AT_FDCWD, unnamed.c_str(), AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0;
        if (isNew_) return;
        const std::error_code error(errno, std::system_category());
        *this = SharedMemory();
        error_ = error;
        if (error != std::errc::file_exists) return;
    }
}

SharedMemory::SharedMemory(SharedMemory&& other) noexcept {
    *this = std::move(other);
}

SharedMemory& SharedMemory::operator=(SharedMemory&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(isNew_, other.isNew_);
    std::swap(error_, other.error_);
    return *this;
}

SharedMemory::~SharedMemory() {
    if (data_) munmap(data_, size_);
}

SharedMemory SharedMemory::Find(const std::string& name, size_t size) {
    SharedMemory memory;
    const std::string path = PathOf(name);
    const Descriptor file(open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
    if (file.IsOpen()) {
        memory.Map(file.Number(), size);
        return memory;
    }
    memory.error_ = {errno, std::system_category()};
    struct stat status;
    const bool isTaken = lstat(path.c_str(), &status) == 0 && (!S_ISREG(status.st_mode) || status.st_uid != geteuid());
    if (isTaken) memory.error_ = make_error_code(std::errc::permission_denied);
    return memory;
}

void SharedMemory::Remove(const std::string& name) {
    unlink(PathOf(name).c_str());
}

/// Of memory that others made or can reach, nothing is believed.
bool SharedMemory::Map(int handle, size_t size) {
    constexpr mode_t kPermissions = 0777;
    struct stat status = {};
    const bool isOwn = fstat(handle, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
                       (status.st_mode & kPermissions) == kOwnerOnly;
    if (!isOwn || static_cast<size_t>(status.st_size) < size) {
        error_ = make_error_code(std::errc::permission_denied);
        return false;
    }
    void* data = mmap(nullptr, static_cast<size_t>(status.st_size), PROT_READ | PROT_WRITE, MAP_SHARED, handle, 0);
    if (data == MAP_FAILED) {
        error_ = {errno, std::system_category()};
        return false;
    }
    data_ = data;
    size_ = static_cast<size_t>(status.st_size);
    return true;
}

SharedLock::SharedLock() {
    pthread_mutexattr_t kind;
    pthread_mutexattr_init(&kind);
    pthread_mutexattr_setpshared(&kind, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&kind, PTHREAD_MUTEX_ROBUST);
    pthread_mutex_init(&lock_, &kind);
    pthread_mutexattr_destroy(&kind);
}

SharedLock::Guarded SharedLock::Lock() {
    const int result = pthread_mutex_lock(&lock_);
    if (result == EOWNERDEAD) return Guarded::MaybeHalfChanged;
    return result == 0 ? Guarded::Whole : Guarded::Lost;
}

void SharedLock::Mended() {
    pthread_mutex_consistent(&lock_);
}

void SharedLock::Unlock() {
    pthread_mutex_unlock(&lock_);
}

}  // namespace weft
