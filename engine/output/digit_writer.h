// Writes what was calculated with machine words (engine/rules/calculation.h) as the number of an item.

#pragma once

#include <cstdint>

#include "engine/rules/calculation.h"

namespace weft::engine {

struct OutputType;

class DigitWriter {
  public:
    DigitWriter() = default;
    explicit DigitWriter(const OutputType& target);

    /// Whether it can write what the target's type wants.
    bool IsUsable() const { return maxDigits_ != 0; }
    /// The end of what was written; null when the rule has to be asked, as the result has to be rounded, for example.
    char* Write(DigitNumber number, char* out) const;

  private:
    char* WriteShort(uint64_t value, int scale, int digits, char* out) const;
    char* WriteLong(uint64_t value, int scale, int digits, char* out) const;

    char point_ = 0;
    bool needsPoint_ = false;
    uint8_t minFraction_ = 0, maxFraction_ = 0, maxDigits_ = 0, maxWhole_ = 0;
};

}  // namespace weft::engine
