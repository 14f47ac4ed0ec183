// What an adapter of the old form is given to send: the stream's data in one piece, in memory, or as a file seen as
// memory when they are much.
#pragma once

#include <cstdint>

#include "host/blocks.h"
#include "host/mapped_file.h"
#include "platform/streams.h"

namespace weft::resources {

class SentData {
  public:
    SentData() = default;
    /// Reads the stream from its beginning.
    explicit SentData(CQpiStream& stream);

    void* Data() const { return file_.Data() ? file_.Data() : block_.Data(); }
    uint32_t Size() const { return size_; }

  private:
    Block block_;
    MappedFile file_;
    uint32_t size_ = 0;
};

}  // namespace weft::resources
