// Item programs: in which order an output card's objects are built, how often each occurs, which rule fills it and
// which syntax stands around it. The compiler writes them, the engine walks them.
//
// A program is a row of instructions: a code, then its operands. The last part of a compiled map holds the programs one
// behind the other: a card's program, closed by End, then those of types that it calls.
//
// Types are numbers in the type table. Pool ids are stored less 1; here they always are the ids that every other record
// has, so that nobody has to count.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "host/bytes.h"

namespace weft {

enum class ItemCode : uint8_t {
    End = 0,
    Required = 1,       ///< what follows must be there
    Optional = 2,       ///< ... may be missing
    ExplicitInfix = 3,  ///< components follow whose explicit delimiters stand between them
    ChoiceEnd = 4,
    ChoiceStart = 5,     ///< of the partitions that rules fill
    Nothing = 6,         ///< an optional object that no rule fills
    Group = 7,           ///< the next rule fills a group
    OptionalFollow = 8,  ///< the required occurrences are over, more of the same object may follow
    SelfBounded = 9,     ///< the end of the group just closed can be seen without its delimiter
    // 10 to 17 write a literal. The same with a value that an item gives is kVariableSyntax higher.
    DelimiterBefore = 10,  ///< before an occurrence: implicit and required, or explicit and optional
    RequiredInitiator = 11,
    RequiredTerminator = 12,
    ExplicitDelimiter = 13,  ///< before a required occurrence, or after any
    Terminator = 14,         ///< of an optional object or of an item; also an implicit delimiter after an occurrence
    GroupTerminator = 15,
    DelimiterOfOptional = 16,  ///< implicit, before an occurrence that may be missing
    Initiator = 17,            ///< of an optional object
    VariableDelimiterBefore = 18,
    VariableRequiredInitiator = 19,
    VariableRequiredTerminator = 20,
    VariableExplicitDelimiter = 21,
    VariableTerminator = 22,
    VariableGroupTerminator = 23,
    VariableDelimiterOfOptional = 24,
    VariableInitiator = 25,
    RepeatWhilePresent = 26,  ///< end of a repetition without a limit
    ComponentsStart = 27,
    ComponentsEnd = 28,
    CallType = 29,          ///< one occurrence, built by the type's own program
    Value = 30,             ///< the value of a type without components
    Repeat = 31,            ///< end of a counted repetition
    RepeatShared = 32,      ///< ... whose component shares the delimiter of its group
    NestedDelimiters = 33,  ///< so many delimiters stand for the missing components of a nested group
    NestedVariableDelimiters = 34,
    Rule = 35,  ///< an object that a rule fills
    RepeatWhilePresentFar = 36,
    AlternativeEnd = 37,  ///< goes on behind the choice
    NestedDelimitersMany = 38,
    SyntaxDefault = 39,  ///< the item has this value from the next literal on, which readers find there
    NestedVariableDelimitersMany = 40,
    RepeatFar = 41,
    RepeatSharedFar = 42,
    RepeatStart = 43,    ///< of a counted repetition
    ImplicitInfix = 44,  ///< as ExplicitInfix, for implicit delimiters
};

/// From a literal syntax code to the one whose value an item gives.
inline constexpr uint8_t kVariableSyntax = 8;

constexpr ItemCode VariableSyntax(ItemCode literal) {
    return static_cast<ItemCode>(static_cast<uint8_t>(literal) + kVariableSyntax);
}

enum class ItemOperand : uint8_t {
    None,
    Type,
    Literal,  ///< id in Pool::Literals
    Rule,     ///< id in Pool::Rules
    Count,
    Back,   ///< bytes from the code back to where the repetition goes on
    Ahead,  ///< bytes from the code to where the program goes on
};

struct ItemCodeInfo {
    std::string_view name;
    ItemOperand first = ItemOperand::None;
    uint8_t firstSize = 0;
    ItemOperand second = ItemOperand::None;
    uint8_t secondSize = 0;

    constexpr size_t Length() const { return 1 + firstSize + secondSize; }
};

inline constexpr std::array<ItemCodeInfo, 45> kItemCodes = [] {
    using enum ItemOperand;
    return std::array<ItemCodeInfo, 45>{{
        {"End"},
        {"Required"},
        {"Optional"},
        {"ExplicitInfix"},
        {"ChoiceEnd"},
        {"ChoiceStart"},
        {"Nothing"},
        {"Group"},
        {"OptionalFollow"},
        {"SelfBounded"},
        {"DelimiterBefore", Literal, 2},
        {"RequiredInitiator", Literal, 2},
        {"RequiredTerminator", Literal, 2},
        {"ExplicitDelimiter", Literal, 2},
        {"Terminator", Literal, 2},
        {"GroupTerminator", Literal, 2},
        {"DelimiterOfOptional", Literal, 2},
        {"Initiator", Literal, 2},
        {"VariableDelimiterBefore", Type, 2},
        {"VariableRequiredInitiator", Type, 2},
        {"VariableRequiredTerminator", Type, 2},
        {"VariableExplicitDelimiter", Type, 2},
        {"VariableTerminator", Type, 2},
        {"VariableGroupTerminator", Type, 2},
        {"VariableDelimiterOfOptional", Type, 2},
        {"VariableInitiator", Type, 2},
        {"RepeatWhilePresent", Back, 2},
        {"ComponentsStart", Type, 2},
        {"ComponentsEnd", Type, 2},
        {"CallType", Type, 2},
        {"Value", Type, 2},
        {"Repeat", Back, 2},
        {"RepeatShared", Back, 2},
        {"NestedDelimiters", Literal, 2, Count, 1},
        {"NestedVariableDelimiters", Type, 2, Count, 1},
        {"Rule", Type, 2, Rule, 2},
        {"RepeatWhilePresentFar", Back, 4},
        {"AlternativeEnd", Ahead, 4},
        {"NestedDelimitersMany", Literal, 2, Count, 2},
        {"SyntaxDefault", Type, 2, Literal, 2},
        {"NestedVariableDelimitersMany", Type, 2, Count, 2},
        {"RepeatFar", Back, 4},
        {"RepeatSharedFar", Back, 4},
        {"RepeatStart", Count, 4},
        {"ImplicitInfix"},
    }};
}();

/// Null for a byte that begins no instruction.
constexpr const ItemCodeInfo* FindItemCode(uint8_t code) {
    return code < kItemCodes.size() ? &kItemCodes[code] : nullptr;
}

struct ItemInstruction {
    ItemCode code = ItemCode::End;
    uint32_t first = 0;
    uint16_t second = 0;

    constexpr const ItemCodeInfo& Info() const { return kItemCodes[static_cast<uint8_t>(code)]; }
    constexpr size_t Length() const { return Info().Length(); }
};

/// The instruction at `at`; null when there is none or when it is cut off.
std::optional<ItemInstruction> ReadItemInstruction(ByteView programs, size_t at);

/// Programs are built in little-endian order; ReverseItemPrograms makes finished ones big-endian.
void AppendItemInstruction(std::vector<uint8_t>& program, const ItemInstruction& item);

/// The end of a repetition whose body begins at `body`. `code` is the short form; a distance above 65535 takes the long
/// one.
void AppendRepeat(std::vector<uint8_t>& program, ItemCode code, size_t body);

/// Turns every operand from little-endian to big-endian. False, and nothing changed, when the bytes are no programs.
bool ReverseItemPrograms(std::span<uint8_t> programs);

}  // namespace weft
