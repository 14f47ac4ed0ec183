// What rules work with: the type of an operand, and what a place in a rule takes.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "design/compiler/model/compilation.h"
#include "formats/opcodes.h"

namespace weft::mapcheck {

enum class OperandClass : uint8_t {
    Category = kClassCategory,
    Item = kClassItem,
    Group = kClassGroup,
    Nothing = 201,  ///< of a place: takes anything; of an operand: NONE
    Condition = 203,
    AnyObject = 205,
    Unrestricted = 206,
    Unknown = 255,
};

/// The type that an operand has, or that a place expects.
struct ObjectDescriptor {
    OperandClass kind = OperandClass::Unknown;
    int8_t itemFormat = -1;      ///< 0 character, 1 binary, -1 unknown
    uint8_t itemKind = kNoKind;  ///< ItemKind
    bool isPartitioned = false;
    bool isLenient = false;                      ///< takes any constant
    const compiler::SourceTree* tree = nullptr;  ///< of a group; null: of any tree
    TypeId type{};                               ///< in the compilation; none: no type of a tree

    static constexpr uint8_t kNoKind = 255;

    bool IsItem() const { return kind == OperandClass::Item; }
    bool IsGroup() const { return kind == OperandClass::Group; }
    bool TakesAnything() const {
        return kind == OperandClass::Nothing || kind == OperandClass::AnyObject || kind == OperandClass::Unrestricted;
    }
    /// The kind of an item, a syntax item being a text.
    uint8_t Kind() const { return itemKind == kItemSyntax ? uint8_t{kItemText} : itemKind; }
};

ObjectDescriptor ItemOf(ItemKind kind, int8_t format = 0);
/// Of a type of the compilation.
ObjectDescriptor DescribeType(const compiler::Compilation& compilation, TypeId type);
/// What a function gives, or null when that depends on its arguments or cannot be told.
ObjectDescriptor DescribeResult(int32_t valueKind);
ObjectDescriptor DescribeParameter(int32_t valueKind);

/// The type is the target, or one of its partitions, however deep.
bool IsSameOrPartition(const compiler::Compilation& compilation, TypeId type, TypeId target);
/// An object of the type may stand where `expected` is.
bool Fits(const compiler::Compilation& compilation, const ObjectDescriptor& object, const ObjectDescriptor& expected);

/// For people: "a number", "the group Order".
std::u16string Tell(const compiler::Compilation& compilation, const ObjectDescriptor& object);

}  // namespace weft::mapcheck
