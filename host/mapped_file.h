// A file's content as memory: the system reads what is looked at, and takes the memory back when others need it.
#pragma once

#include <cstddef>
#include <system_error>

#include "host/paths.h"

namespace weft {

/// What is written into the memory does not reach the file. The file may be removed meanwhile, but not cut.
class MappedFile {
  public:
    MappedFile() = default;
    /// When it cannot be read, the object is empty and Error() tells why.
    explicit MappedFile(const PathArg& path);
    MappedFile(MappedFile&& other) noexcept;
    MappedFile& operator=(MappedFile&& other) noexcept;
    ~MappedFile();

    void* Data() const { return data_; }
    size_t Size() const { return size_; }
    std::error_code Error() const { return error_; }

  private:
    void* data_ = nullptr;
    size_t size_ = 0;
    std::error_code error_;
};

}  // namespace weft
