// Which operations of a rule debuggers show with a value of their own: objects, functions, called maps and lists, not
// numbers, texts and operators.
#pragma once

#include <cstdint>

namespace weft {

constexpr bool IsBreakable(uint16_t opcode) {
    constexpr struct {
        uint16_t first, last;
    } kBreakable[] = {{260, 261}, {264, 264}, {288, 288}, {294, 296}, {298, 301}, {303, 307}, {309, 309}, {311, 317},
                      {319, 325}, {327, 327}, {334, 334}, {337, 345}, {348, 349}, {352, 384}, {386, 432}, {436, 453}};
    for (const auto& range : kBreakable) {
        if (opcode >= range.first && opcode <= range.last) return true;
    }
    return false;
}

}  // namespace weft
