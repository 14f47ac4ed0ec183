// The opcodes of rule code: one table for the parser, the type-tree store, the compiler and the engine.
//
// A rule is a sequence of records in prefix order: an operation, then the records of its operands. The number of
// operands is fixed for every opcode, so any part of a rule can be stepped over without knowing what it does.

#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>

namespace weft {

enum class Opcode : uint16_t {
#define OPCODE(name, number, printable, operands, family, reach, result, keyword) name = number,
#include "formats/opcodes.def"
#undef OPCODE
};

inline constexpr uint16_t kFirstOpcode = 255;
inline constexpr uint16_t kLastOpcode = 458;

/// What an opcode has to do with, which is also where its work is found.
enum class OpcodeFamily : uint8_t {
    Token,      ///< known to the parser only
    Literal,    ///< a value written in the rule
    Reference,  ///< an object, or a step of the path to one
    Operator,
    Condition,  ///< true or false; a value only through IF, WHEN and their like
    Control,    ///< evaluates some of its operands only
    MapCall,
    External,  ///< leaves the engine
    Series,
    Object,  ///< asks about an object or the run
    Text,
    Number,
    Date,
    Encoding,  ///< packed and zoned numbers, other bases, hexadecimal and the like
};

/// How far an operation looks for its result. The engine takes short ways where it knows that nothing else matters, so
/// a new function begins with `Run`, which is always right.
enum class Reach : uint8_t {
    Values,   ///< the values of its operands
    Clock,    ///< these and the time
    Objects,  ///< how its operands lie in their records
    Series,   ///< all members of a series
    Run,      ///< the rest of the card, what the run did before, the world outside
};

/// Kinds of function results and parameters, numbered as function signatures give them to callers.
enum class ValueKind : uint8_t {
    Unknown = 0,
    Any = 1,
    OptionalCondition = 2,
    Condition = 3,
    Date = 4,
    Object = 5,
    OptionalNumber = 7,
    Number = 8,
    SameAsArgument = 9,
    Branch = 10,  ///< whatever the chosen operand is
    Text = 11,
    Time = 12,
    Stream = 14,
    OptionalText = 15,
};

struct OpcodeInfo {
    Opcode code;
    std::string_view name;  ///< as traces and dumps print it
    uint8_t operands;
    OpcodeFamily family;
    Reach reach;
    ValueKind result;
    bool isKeyword;

    /// The word that people write in a rule; empty when there is none.
    constexpr std::string_view Keyword() const {
        if (!isKeyword) return {};
        for (std::string_view suffix : {"_OP", "_TOK"}) {
            if (name.ends_with(suffix)) return name.substr(0, name.size() - suffix.size());
        }
        return name;
    }
};

inline constexpr OpcodeInfo kOpcodes[] = {
#define OPCODE(name, number, printable, operands, family, reach, result, keyword) \
    {Opcode::name, printable, operands, OpcodeFamily::family, Reach::reach, ValueKind::result, keyword},
#include "formats/opcodes.def"
#undef OPCODE
};

/// Null for a number that is no opcode.
constexpr const OpcodeInfo* FindOpcode(uint16_t number) {
    return number < kFirstOpcode || number > kLastOpcode ? nullptr : &kOpcodes[number - kFirstOpcode];
}

/// Expressions that follow the record; 0 for a number that is no opcode.
constexpr unsigned OperandCount(uint16_t number) {
    const OpcodeInfo* info = FindOpcode(number);
    return info ? info->operands : 0;
}

namespace detail {
constexpr bool OpcodesStandInOrder() {
    for (size_t i = 0; i < std::size(kOpcodes); ++i) {
        if (static_cast<size_t>(kOpcodes[i].code) != kFirstOpcode + i) return false;
    }
    return std::size(kOpcodes) == kLastOpcode - kFirstOpcode + 1;
}
static_assert(OpcodesStandInOrder());
}  // namespace detail

}  // namespace weft
