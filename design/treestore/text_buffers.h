// Buffers for the texts of the store's records, long enough for any text that a record can tell the length of.

#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "design/treestore/treestore.h"

namespace weft {

/// Buffers for the texts of one record of the store. Each begins empty.
class TextBuffers {
  public:
    static constexpr int32_t kBytes = 0x7FFE;  ///< what the records' 16-bit lengths can tell

    char16_t* Next() {
        buffers_.push_back(std::make_unique_for_overwrite<char16_t[]>(kBytes / sizeof(char16_t) + 1));
        buffers_.back()[0] = buffers_.back()[kBytes / sizeof(char16_t)] = u'\0';
        return buffers_.back().get();
    }

    /// To the record of a delimiter or another such text.
    void LendTo(StructControlCharEx& record) {
        record.byInput = Next();
        record.byOutput = Next();
        record.nInputLen = record.nOutputLen = kBytes;
    }

  private:
    std::vector<std::unique_ptr<char16_t[]>> buffers_;
};

}  // namespace weft
