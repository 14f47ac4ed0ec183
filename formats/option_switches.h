// The switches among a map's execution options, as map sources and compiled maps keep them: a bit each of four bytes.

#pragma once

#include <array>
#include <cstdint>

#include "formats/calls/exec_options.h"

namespace weft {

struct OptionSwitch {
    int32_t EXEOPTS::*option;
    uint8_t byte, bit;
};
inline constexpr OptionSwitch kOptionSwitches[] = {
#define OPTION_SWITCH(field, byte, bit, property) {&EXEOPTS::field, byte, bit},
#define OPTION_NUMBER(field, property)
#define OPTION_TEXT(field, property)
#include "formats/exec_options.def"
};

using SwitchBytes = std::array<uint8_t, 4>;

inline SwitchBytes PackSwitches(const EXEOPTS& options) {
    SwitchBytes bytes{};
    for (const OptionSwitch& place : kOptionSwitches)
        if (options.*place.option != 0) bytes[place.byte] |= place.bit;
    return bytes;
}

inline void UnpackSwitches(const SwitchBytes& bytes, EXEOPTS& options) {
    for (const OptionSwitch& place : kOptionSwitches) options.*place.option = (bytes[place.byte] & place.bit) != 0;
}

}  // namespace weft
