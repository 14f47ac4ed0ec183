/*
 * Turns numbers into field bytes or text and back. The digit readers split bytes with ForHalves or
 * walk the characters, check them, and hand plain digit values to Decimal. The packed and
 * binary-coded writers go the other way: DigitValues gives the digits, AppendField decides whether
 * they fit, and AppendHalves joins them in pairs. These writers append to the caller's string and
 * still fill a field that is too narrow, so callers must look at the returned flag. No state is
 * kept between calls.
 */
#include "engine/values/packed_numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <vector>

#include "engine/values/float_digits.h"
#include "host/bytes.h"
#include "host/texts.h"

namespace weft {
namespace {

constexpr uint8_t kPlusC = 0x0C, kMinusD = 0x0D, kUnsignedF = 0x0F;
constexpr uint64_t kLeastBase = 2, kMostBase = 36;

/// Calls `use` with each half byte from the highest on until it answers false.
template <class Use>
bool ForHalves(std::string_view bytes, Use use) {
    for (const char c : bytes) {
        const auto byte = static_cast<uint8_t>(c);
        if (!use(byte >> 4) || !use(byte & 0x0F)) return false;
    }
    return true;
}

/// Two a byte; an odd count leaves a zero in front.
void AppendHalves(std::string_view halves, size_t width, std::string& out) {
    const size_t bytes = (halves.size() + 1) / 2;
    // The width must be at least the bytes needed, or this unsigned subtraction wraps round.
    // AppendField and TextToBinaryCoded see to that before they call.
    out.append(width - bytes, '\0');
    size_t at = halves.size() % 2;
    if (at == 1) out += halves[0];
    for (; at < halves.size(); at += 2) out += static_cast<char>(halves[at] << 4 | halves[at + 1]);
}

/// The number's digits as values 0 to 9, with room for a sign.
std::string DigitValues(const Decimal& value) {
    char digits[Decimal::kMaxDigits];
    std::string halves(digits, value.WriteDigits(digits));
    for (char& c : halves) c = static_cast<char>(c - '0');
    return halves;
}

// Takes half bytes, not characters, so AppendPacked has to add its sign before the call for it to
// count towards the width. An overflowed value gives "#" even where its digits would fit; with
// width 0 there are then as many "#" as its digits would need bytes.
bool AppendField(std::string_view halves, bool overflow, size_t width, std::string& out) {
    const size_t needed = (halves.size() + 1) / 2;
    if (width == 0) width = needed;
    if (overflow || needed > width) {
        out.append(width, '#');
        return false;
    }
    AppendHalves(halves, width, out);
    return true;
}

/// The double that people mean by a float: 11.7, not 11.699999809265137.
double Widened(float value) {
    // Writes the shortest text that reads back as the same float, then reads that text as a
    // double. The result counts only if it narrows to the very same float; NaN fails this
    // comparison and is returned as it came.
    char text[24];
    const auto [end, error] = std::to_chars(text, text + sizeof text, value);
    double wide = value;
    std::from_chars(text, end, wide);
    return static_cast<float>(wide) == value ? wide : value;
}

Decimal FromHalves(const std::vector<uint8_t>& digits, bool negative = false) {
    return Decimal::FromDigits(digits, 0, negative);
}

}  // namespace

std::optional<Decimal> ReadPacked(std::string_view bytes) {
    if (bytes.empty()) return std::nullopt;
    std::vector<uint8_t> digits;
    digits.reserve(2 * bytes.size());
    ForHalves(bytes, [&](uint8_t half) {
        digits.push_back(half);
        return true;
    });
    // The last half byte never counts as a digit: 0x12 0x3D gives the digits 1, 2, 3 and the sign
    // D, so -123. A value of 0 to 9 in its place is accepted too and means a positive number, but
    // A, B and E are refused. The empty case has returned above, so back() has something to read.
    const uint8_t sign = digits.back();
    digits.pop_back();
    const bool hasOnlyDigits = std::all_of(digits.begin(), digits.end(), [](uint8_t digit) { return digit <= 9; });
    const bool isSign = sign <= 9 || sign == kPlusC || sign == kMinusD || sign == kUnsignedF;
    if (!hasOnlyDigits || !isSign) return std::nullopt;
    return FromHalves(digits, sign == kMinusD);
}

std::optional<Decimal> ReadBinaryCoded(std::string_view bytes) {
    std::vector<uint8_t> digits;
    digits.reserve(2 * bytes.size());
    // Fillers are skipped wherever they stand, so 0xF1 0x23 reads as 123. Other half bytes above 9
    // stop the walk and make the whole field null.
    const bool good = ForHalves(bytes, [&](uint8_t half) {
        if (half <= 9) digits.push_back(half);
        return half <= 9 || half == kMinusD || half == kUnsignedF;
    });
    if (!good) return std::nullopt;
    return FromHalves(digits);
}

std::optional<ZonedDigit> ReadZonedDigit(char character, bool anyCase) {
    if (character >= '0' && character <= '9') return ZonedDigit{static_cast<uint8_t>(character - '0'), false};
    if (character == '{') return ZonedDigit{0, false};
    if (character == '}') return ZonedDigit{0, true};
    // Raised only after the digits and braces are dealt with, which have no case. Without
    // `anyCase` small letters reach the end and give null.
    if (anyCase) character = UpperAscii(character);
    if (character >= 'A' && character <= 'I') return ZonedDigit{static_cast<uint8_t>(character - 'A' + 1), false};
    if (character >= 'J' && character <= 'R') return ZonedDigit{static_cast<uint8_t>(character - 'J' + 1), true};
    return std::nullopt;
}

std::optional<Decimal> ReadZoned(std::string_view text, bool anyCase) {
    if (text.empty()) return std::nullopt;
    // The last character is judged first, since it alone may be something other than a digit.
    // "12L" is -123, because J, K, L stand for 1, 2, 3 with a minus; "12}" is -120.
    const std::optional<ZonedDigit> last = ReadZonedDigit(text.back(), anyCase);
    if (!last) return std::nullopt;
    std::vector<uint8_t> digits;
    digits.reserve(text.size());
    for (const char c : text.substr(0, text.size() - 1)) {
        if (c < '0' || c > '9') return std::nullopt;
        digits.push_back(c - '0');
    }
    digits.push_back(last->digit);
    return FromHalves(digits, last->negative);
}

bool AppendPacked(const Decimal& value, size_t width, PackedSigns signs, std::string& out) {
    std::string halves = DigitValues(value);
    // Without `minusD` a negative value gets F and reads back as positive. With it, -123 becomes
    // 0x12 0x3D; 1234 with F has five half bytes and so becomes 0x01 0x23 0x4F.
    const uint8_t sign =
        value.IsNegative() ? (signs.minusD ? kMinusD : kUnsignedF) : (signs.plusC ? kPlusC : kUnsignedF);
    halves += static_cast<char>(sign);
    return AppendField(halves, value.IsOverflow(), width, out);
}

bool AppendBinaryCoded(const Decimal& value, size_t width, std::string& out) {
    return AppendField(DigitValues(value), value.IsOverflow(), width, out);
}

void AppendZoned(const Decimal& value, bool markNegative, bool markPositive, std::string& out) {
    char digits[Decimal::kMaxDigits];
    const int count = value.WriteDigits(digits);
    // Changed in place, so the sign takes no extra character: -120 becomes "12}" and -123 becomes
    // "12L". Zero needs its own case because the letters start at 1.
    char& last = digits[count - 1];
    if (value.IsNegative() && markNegative) {
        last = last == '0' ? '}' : static_cast<char>('J' + last - '1');
    } else if (!value.IsNegative() && markPositive) {
        last = last == '0' ? '{' : static_cast<char>('A' + last - '1');
    }
    out.append(digits, count);
}

Decimal ReadBinaryInteger(std::string_view bytes, ByteOrder order, bool isSigned) {
    // Of a longer field only the first eight bytes are read, whatever the byte order. An empty one
    // gives the default Decimal, and must leave here because the shift below would otherwise be by
    // 64.
    const size_t width = std::min(bytes.size(), sizeof(uint64_t));
    if (width == 0) return {};
    uint64_t value = 0;
    for (size_t at = 0; at < width; ++at) {
        const size_t from = order == ByteOrder::Big ? at : width - 1 - at;
        value = value << 8 | static_cast<uint8_t>(bytes[from]);
    }
    // Moves the field's top bit to bit 63 and back down as a signed value, which copies it into
    // the unused bits. A single byte 0xFF is shifted by 56 and comes back as -1.
    const int unused = static_cast<int>(64 - 8 * width);
    if (isSigned) return Decimal::FromInteger(static_cast<int64_t>(value << unused) >> unused);
    return Decimal::FromUnsigned(value);
}

bool AppendBinaryInteger(const Decimal& value, size_t width, ByteOrder order, bool isSigned, std::string& out) {
    const auto [magnitude, exact] = value.RoundedMagnitude();
    const bool negative = isSigned && value.IsNegative();
    // Negating the unsigned magnitude gives two's complement: -2 in two bytes is 0xFFFE. Bytes
    // beyond the eighth repeat the sign as 0xFF or 0.
    const uint64_t bits = negative ? -magnitude : magnitude;
    for (size_t at = 0; at < width; ++at) {
        const size_t byte = order == ByteOrder::Big ? width - 1 - at : at;
        out += static_cast<char>(byte < sizeof bits ? bits >> (8 * byte) : negative ? 0xFF : 0);
    }
    // The bytes are already appended at this point, so a false answer does not mean that `out` is
    // unchanged.
    if (!exact || value.IsOverflow()) return false;
    // Must come before the shift below, which is undefined for 64 bits or more.
    if (width >= sizeof bits) return true;
    const uint64_t room = uint64_t{1} << (8 * width);
    // The negative side reaches one further: in one byte `room` is 256, so a magnitude of 128
    // still fits as -128.
    return negative ? magnitude <= room / 2 : magnitude < room;
}

std::optional<double> ReadFloat(std::string_view bytes) {
    constexpr size_t kExtended = 10;
    const char* data = bytes.data();
    if (bytes.size() == sizeof(float)) return Widened(std::bit_cast<float>(LoadLe32(data)));
    if (bytes.size() == sizeof(double)) return std::bit_cast<double>(LoadLe64(data));
    if (bytes.size() != kExtended) return std::nullopt;
    constexpr int kBias = 16383, kMantissaBits = 63, kExponent = 0x7FFF;
    const uint64_t mantissa = LoadLe64(data);
    const uint16_t head = LoadLe16(data + sizeof mantissa);
    const int exponent = head & kExponent;
    double value = static_cast<double>(mantissa);
    // The ten-byte form stores its leading 1 bit, so 1.0 is the mantissa 2^63 with exponent 16383,
    // and ldexp takes 2^63 down by 63 to 1. Where the exponent is all ones, the shift drops that
    // leading bit: nothing left means infinity, anything else NaN.
    value =
        exponent == kExponent ? (mantissa << 1 ? NAN : INFINITY) : std::ldexp(value, exponent - kBias - kMantissaBits);
    return head > kExponent ? -value : value;
}

// Each width other than 4 and 8 produces the ten-byte form.
void AppendFloat(double value, size_t width, std::string& out) {
    if (width == sizeof(float)) return AppendLe(out, std::bit_cast<uint32_t>(static_cast<float>(value)));
    if (width == sizeof(double)) return AppendLe(out, std::bit_cast<uint64_t>(value));
    // One less than the bias in ReadFloat, because frexp gives a fraction from 0.5 up to 1, not
    // from 1 up to 2. For 1.0 it gives 0.5 and exponent 1, so the mantissa is 2^63 and the head
    // 16383.
    constexpr int kBias = 16382, kExponent = 0x7FFF;
    int exponent = 0;
    const double fraction = std::frexp(std::fabs(value), &exponent);
    uint64_t mantissa = 0;
    int head = 0;
    if (!std::isfinite(value)) {
        mantissa = uint64_t{1} << 63 | (std::isnan(value) ? uint64_t{1} << 62 : 0);
        head = kExponent;
    } else if (fraction != 0) {
        mantissa = static_cast<uint64_t>(std::ldexp(fraction, 64));
        head = exponent + kBias;
    }
    AppendLe(out, mantissa);
    // signbit rather than a comparison with 0, so that negative zero keeps its sign.
    AppendLe(out, static_cast<uint16_t>(head | (std::signbit(value) ? 0x8000 : 0)));
}

std::optional<std::string> BinaryCodedToText(std::string_view bytes) {
    std::string text;
    const bool good = ForHalves(bytes, [&](uint8_t half) {
        if (half <= 9) text += static_cast<char>('0' + half);
        return half <= 9 || half == kMinusD || half == kUnsignedF;
    });
    if (!good) return std::nullopt;
    return text;
}

std::optional<std::string> TextToBinaryCoded(std::string_view digits) {
    std::string halves;
    // The filler goes in front, where the readers skip it: "123" becomes 0xF1 0x23. It also makes
    // the count even, so AppendHalves adds no zero that would read back as a digit.
    if (digits.size() % 2 != 0) halves += static_cast<char>(kUnsignedF);
    for (const char c : digits) {
        if (c < '0' || c > '9') return std::nullopt;
        halves += static_cast<char>(c - '0');
    }
    std::string bytes;
    AppendHalves(halves, halves.size() / 2, bytes);
    return bytes;
}

std::optional<std::string> PackedToText(std::string_view bytes) {
    const std::optional<Decimal> value = ReadPacked(bytes);
    if (!value) return std::nullopt;
    // The sign is taken off a copy because ToText would put it in front, while here it belongs
    // behind the digits.
    Decimal magnitude = *value;
    magnitude.ClearSign();
    std::string text = magnitude.ToText();
    if (value->IsNegative()) text += '-';
    return text;
}

std::string FloatToText(double value) {
    if (!std::isfinite(value)) return std::string(10, '#');
    std::string text = value < 0 ? "-" : "";
    if (value == 0) return ".0";
    const FloatDigits digits = DigitsOf(value);
    const std::string significant = std::to_string(digits.digits);
    // `point` is the place of the decimal point counted from the first significant digit. The
    // digits 25 give ".0025" for -2, ".25" for 0, "2.5" for 1 and "250.0" for 3.
    if (digits.point <= 0) return text + "." + std::string(-digits.point, '0') + significant;
    const auto point = static_cast<size_t>(digits.point);
    text += significant.substr(0, point);
    if (point >= significant.size()) return text + std::string(point - significant.size(), '0') + ".0";
    return text + "." + significant.substr(point);
}

std::optional<std::string> WriteInBase(const Decimal& number, uint64_t base) {
    if (base < kLeastBase || base > kMostBase || number.IsOverflow()) return std::nullopt;
    Decimal rest = number;
    rest.Round(0);
    std::string digits = DigitValues(rest);
    // Built from the lowest digit up, so the sign is added last and the whole is reversed at the
    // end. For 255 in base 16 the first pass leaves the quotient 15 and the remainder F, the
    // second leaves nothing and F again. Zero still takes one pass, because `text` is empty, and
    // gives "0".
    std::string text;
    // Divides the decimal digits by the base until nothing is left; each remainder is the next digit.
    for (std::string_view left = digits; !left.empty() || text.empty();) {
        uint64_t remainder = 0;
        for (char& digit : digits) {
            remainder = remainder * 10 + static_cast<uint8_t>(digit);
            // The remainder carried in is below the base, so the quotient is at most 9 and stays a
            // single decimal digit.
            digit = static_cast<char>(remainder / base);
            remainder %= base;
        }
        text += static_cast<char>(remainder < 10 ? '0' + remainder : 'A' + remainder - 10);
        // Drops the leading zeros of the quotient. When all digits are zero the search finds
        // nothing, and min turns that into the full length, which empties the string and ends the
        // loop.
        digits.erase(0, std::min(digits.find_first_not_of('\0'), digits.size()));
        left = digits;
    }
    if (rest.IsNegative()) text += '-';
    std::reverse(text.begin(), text.end());
    return text;
}

std::optional<Decimal> ReadInBase(std::string_view text, uint64_t base) {
    if (base < kLeastBase || base > kMostBase) return std::nullopt;
    const bool negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    if (text.empty()) return std::nullopt;
    const Decimal factor = Decimal::FromUnsigned(base);
    Decimal value;
    for (const char c : text) {
        const char upper = UpperAscii(c);
        // A character that is neither digit nor letter becomes 36, which no permitted base
        // exceeds, so the one test below refuses it as well.
        const uint64_t digit = upper >= '0' && upper <= '9'   ? upper - '0'
                               : upper >= 'A' && upper <= 'Z' ? upper - 'A' + 10
                                                              : kMostBase;
        if (digit >= base) return std::nullopt;
        // "1F" in base 16 goes from 1 to 1 * 16 + 15 = 31. The sign waits until the end, so that
        // the digits are always added to a positive value.
        value = Add(Multiply(value, factor), Decimal::FromUnsigned(digit));
    }
    value.SetNegative(negative);
    return value;
}

}  // namespace weft
