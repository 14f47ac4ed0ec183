// What "+" does, for whoever needs its operands apart.
#pragma once

#include "engine/rules/call.h"

namespace weft::engine {

enum class Sum : uint8_t {
    Left,  ///< the other operand has no value
    Right,
    Number,
    Text,  ///< one joined to the other
};
Sum KindOfSum(Call& call, const Value& left, const Value& right);
Value AddNumbers(Run& run, const Value& left, const Value& right);

}  // namespace weft::engine
