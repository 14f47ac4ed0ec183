// Values as rows of bytes whose bits rules can test and set. Bit 1 is the highest of the last byte, bit 8 its lowest,
// bit 9 the highest of the byte before it.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/rules/value_forms.h"

namespace weft::engine {

/// Texts and items as they stand, but integers with the lowest byte first; computed ones have as many as they need.
std::string BytesOfValue(Run& run, const Value& value);
/// The same kind of value with other bytes.
Value ValueOfBytes(Run& run, const Value& original, std::string bytes);

struct BitPlace {
    size_t byte;
    uint8_t mask;
};
/// Null when the value has no such bit.
std::optional<BitPlace> FindBit(size_t size, int64_t number);

}  // namespace weft::engine
