/*
 * Maps a whole file privately into memory and unmaps it on destruction. The mapping does not need
 * the descriptor, so the File may go when the constructor returns. An empty file gives neither
 * data nor an error, since mmap refuses a length of zero.
 */
#include "host/mapped_file.h"

#include <sys/mman.h>

#include <cerrno>
#include <utility>

#include "host/files.h"

namespace weft {

MappedFile::MappedFile(const PathArg& path) {
    File file(path, FileMode::Read);
    error_ = file.Error();
    if (!file) return;
    const size_t size = file.Size().value_or(0);
    if (size == 0) return;
    void* data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_NORESERVE, file.Handle(), 0);
    if (data == MAP_FAILED) {
        error_ = std::error_code(errno, std::system_category());
        return;
    }
    data_ = data;
    size_ = size;
}

MappedFile::MappedFile(MappedFile&& other) noexcept {
    *this = std::move(other);
}

MappedFile& MappedFile::operator=(MappedFile&& other) noexcept {
    // The old mapping goes to `other`, whose destructor releases it, so no mapping has two owners.
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(error_, other.error_);
    return *this;
}

MappedFile::~MappedFile() {
    if (data_) munmap(data_, size_);
}

}  // namespace weft
