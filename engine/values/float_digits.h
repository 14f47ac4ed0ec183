// The decimal digits of a binary float, for whoever writes one.

#pragma once

#include <charconv>
#include <cmath>
#include <cstdint>

namespace weft {

/// A float rounded to 17 significant digits, the zeros at their end dropped.
struct FloatDigits {
    uint64_t digits = 0;
    int count = 0;
    int point = 0;  ///< digits before the decimal point; a negative number counts zeros behind it
};

/// `value` is finite and not zero; its sign does not matter.
inline FloatDigits DigitsOf(double value) {
    constexpr int kSignificant = 17;
    char text[32];
    const auto [end, error] =
        std::to_chars(text, text + sizeof text, std::fabs(value), std::chars_format::scientific, kSignificant - 1);
    FloatDigits result{static_cast<uint64_t>(text[0] - '0'), kSignificant};
    for (int at = 2; at <= kSignificant; ++at) result.digits = result.digits * 10 + (text[at] - '0');
    int exponent = 0;
    const char* sign = text + kSignificant + 2;  // behind "d.dd...de"
    std::from_chars(sign + 1, end, exponent);
    result.point = 1 + (*sign == '-' ? -exponent : exponent);
    for (; result.digits % 10 == 0; --result.count) result.digits /= 10;
    return result;
}

}  // namespace weft
