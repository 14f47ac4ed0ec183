// What an adapter of the old form is given to send: the stream's data in one piece, in memory, or as a file seen as
// memory when they are much. To read that file is faster.
#pragma once

#include <cstdint>
#include <string>

#include "host/blocks.h"
#include "host/files.h"
#include "host/mapped_file.h"
#include "platform/streams.h"

namespace weft::resources {

class SentData {
  public:
    SentData() = default;
    /// Reads the stream from its beginning.
    explicit SentData(CQpiStream& stream);

    void* Data() const { return seen_.Data() ? seen_.Data() : block_.Data(); }
    uint32_t Size() const { return size_; }
    /// A name that holds within this process; empty when there is no file.
    std::string FilePath() const { return file_ ? "/proc/self/fd/" + std::to_string(file_.Handle()) : std::string(); }

  private:
    Block block_;
    File file_;  ///< nobody else sees it
    MappedFile seen_;
    uint32_t size_ = 0;
};

}  // namespace weft::resources
