// The platforms that maps can be compiled for.

#pragma once

#include <cstdint>
#include <string_view>

#include "formats/charsets.h"
#include "formats/record_fields.h"

namespace weft::compiler {

struct Platform {
    CharsetCode western;   ///< what the native character set stands for
    CharsetCode japanese;  ///< ... in texts of Japanese
    ByteOrder order;
    std::string_view extension;
    std::string_view lineEnd;
};

inline constexpr uint32_t kAppliancePlatform = 26;

/// Numbers above the last one mean platform 0.
uint32_t PlatformNumber(uint32_t number);
const Platform& GetPlatform(uint32_t number);

}  // namespace weft::compiler
