// Which operations of a rule debuggers show with a value of their own: objects, functions, called maps and lists, not
// numbers, texts and operators.
#pragma once

#include "formats/opcodes.h"

namespace weft {

constexpr bool IsBreakable(uint16_t number) {
    const OpcodeInfo* info = FindOpcode(number);
    if (!info) return false;
    switch (info->code) {
        case Opcode::TypeName:
        case Opcode::Type:
        case Opcode::MapName:
        case Opcode::LiteralSeries:
            return true;
        case Opcode::CTextOp:  // these three are asked by number from outside, where they count as a part of their rule
        case Opcode::CPackage:
        case Opcode::CSeriesToText:
            return false;
        default:
            return info->isKeyword && info->family != OpcodeFamily::Token && info->family != OpcodeFamily::Literal &&
                   info->family != OpcodeFamily::Reference;
    }
}

}  // namespace weft
