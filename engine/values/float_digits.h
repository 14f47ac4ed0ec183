// The decimal digits of a binary float, for whoever writes one.

#pragma once

#include <charconv>
#include <cmath>
#include <cstdint>

namespace weft {

/// The fewest digits that give the float back.
struct FloatDigits {
    uint64_t digits = 0;
    int count = 0;
    int point = 0;  ///< digits before the decimal point; a negative number counts zeros behind it
};

/// `value` is finite and not zero; its sign does not matter.
inline FloatDigits DigitsOf(double value) {
    char text[32];
    const auto [end, error] =
        std::to_chars(text, text + sizeof text, std::fabs(value), std::chars_format::scientific);  // "1.25e-05"
    FloatDigits result;
    const char* at = text;
    for (; *at != 'e'; ++at) {
        if (*at == '.') continue;
        result.digits = result.digits * 10 + static_cast<uint64_t>(*at - '0');
        ++result.count;
    }
    const char* const sign = at + 1;
    int exponent = 0;
    std::from_chars(sign + 1, end, exponent);
    result.point = 1 + (*sign == '-' ? -exponent : exponent);
    return result;
}

}  // namespace weft
