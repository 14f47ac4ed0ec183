// Rows that wait until somebody wants them: in memory, and in temporary files when they are many.

#pragma once

#include <deque>

#include "adapters/db/framework/driver.h"
#include "platform/streams.h"

namespace weft::db {

class KeptRows {
  public:
    KeptRows() = default;
    KeptRows(const KeptRows&) = delete;
    ~KeptRows();

    bool Add(const Row& row);
    /// The next one, from the first on, into a row with its columns. False behind the last one; nothing is added then.
    bool Take(Row& row);

  private:
    struct Part {
        QPIOBJ* stream = nullptr;
        int size = 0;
    };
    bool Write(const void* data, size_t size);
    bool Read(void* data, size_t size);

    std::deque<Part> parts_;  ///< a stream holds 2 GiB
    int read_ = 0;
};

}  // namespace weft::db
