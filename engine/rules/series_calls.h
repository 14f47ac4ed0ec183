// Functions that go through the objects of some of their operands.

#pragma once

#include <cstdint>

#include "formats/opcodes.h"

namespace weft::engine {

enum class SeriesUse : uint8_t {
    Finds,    ///< one object
    Selects,  ///< gives members itself
    Folds,    ///< wants every value of the operand, also when a function that selects is only a part of it
};

struct SeriesCall {
    Opcode code;
    uint8_t operands;  ///< a bit for each operand that lies in the series
    uint8_t source;    ///< the operand that names the series
    bool takesList;    ///< the source may be a function that selects: all its members are used
    SeriesUse use;
};

/// Null for all others.
const SeriesCall* FindSeriesCall(Opcode code);

}  // namespace weft::engine
