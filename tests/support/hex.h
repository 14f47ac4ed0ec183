// Bytes as people write them down: "01 0A ff".

#pragma once

#include <cctype>
#include <cstdint>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace weft::test {

using Bytes = std::vector<uint8_t>;

/// Blanks between the digits do not count.
inline Bytes Hex(std::string_view text) {
    Bytes bytes;
    int high = -1;
    for (char c : text) {
        if (std::isspace(static_cast<unsigned char>(c))) continue;
        const size_t digit = std::string_view("0123456789ABCDEF").find(static_cast<char>(std::toupper(c)));
        if (digit == std::string_view::npos) throw std::invalid_argument("no hexadecimal digit");
        if (high < 0) {
            high = static_cast<int>(digit);
        } else {
            bytes.push_back(static_cast<uint8_t>(high << 4 | static_cast<int>(digit)));
            high = -1;
        }
    }
    if (high >= 0) throw std::invalid_argument("half a byte");
    return bytes;
}

/// Empty when there are fewer.
inline Bytes Slice(const Bytes& bytes, size_t at, size_t size) {
    return at + size <= bytes.size()
               ? Bytes(bytes.begin() + static_cast<long>(at), bytes.begin() + static_cast<long>(at + size))
               : Bytes();
}

}  // namespace weft::test
