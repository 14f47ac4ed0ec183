// Digits, eight at a time, as a machine word holds them: the first one in its lowest byte.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace weft {

inline constexpr uint64_t kEveryByte = 0x0101010101010101, kZeroDigits = '0' * kEveryByte;
/// 1, 10, 100 and so on.
inline constexpr auto kWordPowers = [] {
    std::array<uint64_t, 20> powers{};
    uint64_t power = 1;
    for (uint64_t& slot : powers) {
        slot = power;
        power *= 10;
    }
    return powers;
}();

inline uint64_t EightBytes(const char* text) {
    uint64_t word;
    std::memcpy(&word, text, sizeof word);
    return word;
}

/// The number that the last `count` bytes mean, at least one. False when they are no digits; those before them are
/// null.
inline bool ReadWord(uint64_t word, size_t count, uint64_t& value) {
    word ^= kZeroDigits << (64 - 8 * count);
    if ((word | (word + 0x0606060606060606)) & 0xF0F0F0F0F0F0F0F0) return false;
    word = word * 10 + (word >> 8);
    value =
        ((word & 0x000000FF000000FF) * 0x000F424000000064 + ((word >> 16) & 0x000000FF000000FF) * 0x0000271000000001) >>
        32;
    return true;
}

/// Eight digits with zeros in front.
inline uint64_t EightDigits(uint64_t value) {
    const uint64_t fours = value / 10000 | (value % 10000) << 32;
    const uint64_t hundreds = ((fours * 10486) >> 20) & 0x0000007F0000007F;
    const uint64_t twos = hundreds | (fours - hundreds * 100) << 16;
    const uint64_t tens = ((twos * 103) >> 10) & 0x000F000F000F000F;
    return (tens | (twos - tens * 10) << 8) + kZeroDigits;
}

inline int CountDigits(uint64_t value) {
    const int guess = (64 - __builtin_clzll(value | 1)) * 1233 >> 12;
    return guess + (value >= kWordPowers[guess]);
}

}  // namespace weft
