// The character set in which a document is written, as its first bytes and its declaration tell it:
// <?xml version="1.0" encoding="windows-1252"?>

#pragma once

#include <cstdint>
#include <string_view>

#include "formats/charsets.h"

namespace weft::engine {

/// So much of a document is enough.
inline constexpr uint32_t kLongestDeclaration = 256;

/// Of a document that begins so. UTF-8 where nothing else is said, or nothing that goes with these bytes.
CharsetCode CharsetOfDocument(std::string_view begin);

}  // namespace weft::engine
