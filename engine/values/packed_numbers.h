// Numbers in the forms of host systems: packed, binary-coded and zoned digits, binary integers and floats; and other
// bases. Null results mean bytes or characters that are no such number.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/values/decimal.h"
#include "formats/record_fields.h"

namespace weft {

/// Two digits a byte; the last half byte is the sign.
std::optional<Decimal> ReadPacked(std::string_view bytes);
/// Two digits a byte, no sign; half bytes D and F fill up.
std::optional<Decimal> ReadBinaryCoded(std::string_view bytes);
/// The last character of a zoned number: a digit, "{", A to I, or for negative numbers "}", J to R.
struct ZonedDigit {
    uint8_t digit = 0;
    bool negative = false;
};
std::optional<ZonedDigit> ReadZonedDigit(char character, bool anyCase);
/// Plain text whose last character also carries the sign; small letters only where `anyCase`.
std::optional<Decimal> ReadZoned(std::string_view text, bool anyCase);

/// Which sign half bytes a packed number has: F unless asked for.
struct PackedSigns {
    bool plusC = false;
    bool minusD = false;
};
/// All digits as they stand, right-aligned in `width` bytes; 0 takes as many as are needed. False when they do not fit:
/// the field is filled with "#".
bool AppendPacked(const Decimal& value, size_t width, PackedSigns signs, std::string& out);
bool AppendBinaryCoded(const Decimal& value, size_t width, std::string& out);
/// All digits as they stand, without a point. The last carries the sign of negative or positive values where asked for.
void AppendZoned(const Decimal& value, bool markNegative, bool markPositive, std::string& out);

/// 1 to 8 bytes.
Decimal ReadBinaryInteger(std::string_view bytes, ByteOrder order, bool isSigned);
/// The low bytes of the number, rounded. Without `isSigned` only the magnitude is kept. False when the field is too
/// small for it.
bool AppendBinaryInteger(const Decimal& value, size_t width, ByteOrder order, bool isSigned, std::string& out);

/// 4, 8 or 10 bytes, the lowest first.
std::optional<double> ReadFloat(std::string_view bytes);
void AppendFloat(double value, size_t width, std::string& out);

/// Digits of binary-coded bytes, and back.
std::optional<std::string> BinaryCodedToText(std::string_view bytes);
std::optional<std::string> TextToBinaryCoded(std::string_view digits);
/// Packed digits with the sign behind them: "123-".
std::optional<std::string> PackedToText(std::string_view bytes);
/// At least one fraction digit and none before the point where it would be 0: "5.0", ".25".
std::string FloatToText(double value);

/// Digits 0 to 9 and A to Z; null for bases outside 2 to 36 and for fractions.
std::optional<std::string> WriteInBase(const Decimal& number, uint64_t base);
/// Also null when a character is no digit of the base.
std::optional<Decimal> ReadInBase(std::string_view text, uint64_t base);

}  // namespace weft
