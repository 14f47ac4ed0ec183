// The usual forms of numbers and dates, recognised without reading the value. A shape only ever says yes to what the
// full readers accept too; whoever gets a no asks them.

#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "engine/values/date_text.h"
#include "engine/values/number_text.h"

namespace weft::engine {

/// "-12.50": digits with an optional minus before them and a point between them.
class NumberShape {
  public:
    NumberShape() = default;
    NumberShape(const NumberStyle& style, const DigitLimits& digits);

    bool Fits(std::string_view text) const;

  private:
    bool isUsable_ = false;
    bool hasMinus_ = false;
    char point_ = 0;  // 0: whole numbers
    DigitLimits digits_;
};

/// "20240131", "31.01.2024": a whole date of fixed width.
class DateShape {
  public:
    DateShape() = default;
    explicit DateShape(const DateFormat& format);

    bool Fits(std::string_view text) const;

  private:
    static constexpr size_t kMost = 16;

    size_t size_ = 0;                 // 0: not usable
    std::array<char, kMost> form_{};  // literal bytes, or 0 for a digit
    uint8_t year_ = 0, month_ = 0, day_ = 0;
};

}  // namespace weft::engine
