// The usual form of numbers, recognised without reading the value. A shape only ever says yes to what the full reader
// accepts too; whoever gets a no asks it.

#pragma once

#include <cstdint>
#include <string_view>

#include "engine/values/number_text.h"

namespace weft::engine {

/// "-12.50": digits with an optional minus before them and a point between them.
class NumberShape {
  public:
    NumberShape() = default;
    NumberShape(const NumberStyle& style, const DigitLimits& digits);

    bool Fits(std::string_view text) const;

    // For those who count the digits themselves.
    bool IsUsable() const { return isUsable_; }
    char Point() const { return point_; }
    const DigitLimits& Digits() const { return digits_; }

  private:
    bool isUsable_ = false;
    bool hasMinus_ = false;
    bool needsPoint_ = false;
    char point_ = 0;  // 0: whole numbers
    DigitLimits digits_;
};

}  // namespace weft::engine
