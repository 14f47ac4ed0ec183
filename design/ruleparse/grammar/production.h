// What the parser does with each production of the grammar.

#pragma once

#include <cstdint>

namespace weft::ruleparse {

/// What the parser does when it has read the whole right side of a production.
enum class Action : uint8_t {
    Take,          ///< the value of operand 1
    Node,          ///< a tree node: `argument` is its opcode
    Call,          ///< a tree node whose opcode is the function that symbol 1 names
    Equal,         ///< a node too, but a comparison with NONE becomes ABSENT
    Differ,        ///< ... and here PRESENT
    NegateNumber,  ///< puts "-" in front of the number
    IndexName,     ///< puts "[operand 2]" behind the name
    SeriesItem,
    JoinSeries,
    CheckCall,  ///< a call of an external function: do the written parameters fit?
    MapOnly,    ///< operand 1, in map rules only
    Open,       ///< a bracket; `argument` is its code
    Close,
    MapRule,  ///< the whole text, as are the next three
    Condition,
    NoRule,
    BadRule,
    Error,             ///< records error `argument`
    MapError,          ///< the same, in map rules only
    MissingParameter,  ///< records that parameter `argument` of function `operands[0]` is missing; 0 for any function
    MissingOptional,   ///< the same for a parameter that may be left out
};

/// Operands are symbols of the right side, 1 to 9, or ready-made leaves.
enum Operand : uint8_t { kNoOperand = 0, kLeafNone = 10, kLeafZero, kLeafOne, kLeafDollar };

struct Production {
    static constexpr int kMaxOperands = 4;
    Action action;
    uint16_t argument;
    uint8_t operands[kMaxOperands];
};

}  // namespace weft::ruleparse
